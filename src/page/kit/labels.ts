// The coded fields of matches, units and battles in words.
export * from './labels/adapters.ts';
export * from './labels/issues.ts';
export * from './labels/matches.ts';
export * from './labels/sides.ts';
export * from './labels/skills.ts';
export * from './labels/states.ts';
export * from './labels/stats.ts';
export * from './labels/units.ts';
