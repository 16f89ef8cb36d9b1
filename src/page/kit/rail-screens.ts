// The screens of the rail, by section.

/** The screens of the Cosmo Gate section. */
export const COSMO_SCREENS = ['cosmo-bosses', 'cosmo-attempts'] as const;

export const GROUPS = [
  { group: 'ranked', screens: ['history', 'stats', 'rating', 'opponents', 'share'] },
  { group: 'cosmo', screens: COSMO_SCREENS },
  { group: 'app', screens: ['capture', 'diagnostics', 'settings'] },
] as const;

export type RailScreen = (typeof GROUPS)[number]['screens'][number];
