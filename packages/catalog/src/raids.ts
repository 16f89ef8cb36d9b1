// The raid lookup: which season, step and boss a raid battle belongs to. A catalog may come without it.
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { errorMessage, isPlainObject } from '@orvane/base';
import { catalogDataDir } from './files.ts';

const RAIDS_FILE = 'raids.json';
const RAIDS_FORMAT = 'orvane-catalog/raids/1';

interface RaidSeason {
  id: number;
  /** Such as "galaxy". */
  series: string | null;
  number: number | null;
  interval: number;
  raidGroups: number[];
}

interface RaidGroup {
  id: number;
  season: number | null;
  steps: {
    step: number;
    battleId: number;
    limitTurn: number;
    exLadder: number | null;
    bossTemplateId: number;
  }[];
}

interface ExLadderLevel {
  level: number;
  scaleFactorAttack: number;
  scaleFactorHp: number;
  scaleFactorDefence: number;
  difficultyValue: number;
  effects: number[];
}

/** Tables by decimal id. Reading checks that they are there, not what they hold. */
export interface RaidLookup {
  format: typeof RAIDS_FORMAT;
  build?: string;
  patchDate?: string;
  seasons: Readonly<Record<string, RaidSeason | undefined>>;
  raidGroups: Readonly<Record<string, RaidGroup | undefined>>;
  exLadders: Readonly<Record<string, ExLadderLevel[] | undefined>>;
}

export function readRaids(text: string): RaidLookup {
  const value: unknown = JSON.parse(text);
  if (!isPlainObject(value) || value.format !== RAIDS_FORMAT) {
    throw new Error(`not a raid lookup in ${RAIDS_FORMAT}`);
  }
  for (const key of ['seasons', 'raidGroups', 'exLadders']) {
    if (!isPlainObject(value[key])) throw new Error(`the raid lookup has no "${key}" object`);
  }
  return value as unknown as RaidLookup;
}

/** Null when the folder has no raid lookup. */
export function loadRaids(dataDir: string = catalogDataDir()): RaidLookup | null {
  const path = join(dataDir, RAIDS_FILE);
  if (!existsSync(path)) return null;
  try {
    return readRaids(readFileSync(path, 'utf8'));
  } catch (error) {
    throw new Error(`@orvane/catalog: cannot read ${path}: ${errorMessage(error)}`, { cause: error });
  }
}
