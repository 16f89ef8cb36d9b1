// A store of boss attempts that never happened, in a folder of its own, so that the Cosmo Gate screens have content.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { RaidLookup } from '@orvane/catalog';
import { CosmoStore } from '@orvane/cosmo';
import { type BattleAction, type BattleLogRecord, PVE_DEF_CONSTANT, type PveSide } from '@orvane/engine';
import type { CatalogView } from '../catalog/view-types.ts';
import { type FightUnit, generateFixtureBattleLog } from '../fixture/fight.ts';
import { fightSeedOf } from '../fixture/match-fight.ts';
import { Rng } from '../fixture/rng.ts';
import { seedAttempts } from './fixture-attempts.ts';
import { type LocalOnlyLog, NO_LOCAL_LOG } from './log.ts';
import { CosmoSource } from './source.ts';

const DEFAULT_SEED = 20261026;
const BOSS_TOUGHNESS = 20;
/** No player stands behind it: any key does, as long as every open has the same. */
const IDENTITY_KEY = new Uint8Array(32).fill(0x5a);

export interface CosmoFixtureOptions {
  seed?: number;
  /** What the attempts are dated back from. */
  now?: Date;
  log?: LocalOnlyLog;
  /** The catalog in use at the moment of the call. */
  catalog?: () => CatalogView | null;
  raids?: RaidLookup | null;
}

export interface CosmoFixture {
  source: CosmoSource;
  directory: string;
  /** Closes the source and removes the folder. */
  dispose(): void;
}

export function openCosmoFixture(options: CosmoFixtureOptions = {}): CosmoFixture {
  const { seed = DEFAULT_SEED, now = new Date(), log = NO_LOCAL_LOG, raids = null } = options;
  const { catalog = () => null } = options;
  const directory = mkdtempSync(join(tmpdir(), 'orvane-cosmo-fixture-'));
  const open = () =>
    CosmoStore.open({
      dataDir: directory,
      identityKey: IDENTITY_KEY,
      defaults: { sectionEnabled: true, recording: true },
    });
  let store: CosmoStore | null = null;
  try {
    const opened = open();
    store = opened;
    opened.inOneWrite(() => seedAttempts(opened, new Rng(seed), now.getTime()));
  } catch (error) {
    store?.close();
    removeFolder(directory);
    throw error;
  }
  const source = new CosmoSource({
    opened: { store, failure: null },
    log,
    dataDir: directory,
    reopen: () => ({ store: open(), failure: null }),
    drift: () => false,
    catalog,
    raids,
    fixtureLog: (battleUid) => fixtureFight(source, catalog(), battleUid),
  });
  return {
    source,
    directory,
    dispose() {
      source.close();
      removeFolder(directory);
    },
  };
}

function removeFolder(directory: string): void {
  rmSync(directory, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
}

// ---- The fights, which no frames were kept of. ----

/** Null for an attempt that was not seen whole, or whose boss is not known. */
function fixtureFight(
  source: Pick<CosmoSource, 'attempt'>,
  view: CatalogView | null,
  battleUid: string,
): BattleLogRecord | null {
  const attempt = source.attempt(battleUid);
  if (attempt?.status !== 'complete') return null;
  const unitsOf = (wanted: PveSide): FightUnit[] =>
    attempt.units.flatMap(({ side, templateId, boss }) => {
      if (side !== wanted || templateId === null) return [];
      const known = view?.unit(templateId);
      const unit = { templateId, skills: known?.skills ?? [], role: known?.class ?? null };
      return [boss ? { ...unit, toughness: BOSS_TOUGHNESS } : unit];
    });
  const [self, opponent] = [unitsOf('A'), unitsOf('B')];
  if (self.length === 0 || opponent.length === 0) return null;
  const { outcome, turns } = attempt;
  const winner = outcome === 'cleared' ? 'self' : outcome === 'wiped' ? 'opponent' : null;
  const log = generateFixtureBattleLog({
    seed: fightSeedOf(battleUid),
    selfTeam: 'Ateam',
    self,
    opponent,
    winner,
    surrendered: false,
    breakSkills: { opponent: { skillId: 0, level: 0 } },
  });
  return {
    ...log,
    mode: 'pve',
    defConstant: PVE_DEF_CONSTANT,
    actions: winner === null && turns !== null ? firstTurns(log.actions, turns) : log.actions,
  };
}

/** All actions up to the turn after the given number of turns. */
function firstTurns(actions: readonly BattleAction[], turns: number): BattleAction[] {
  const starts = actions.flatMap(({ kind }, place) => (kind === 'turn' ? [place] : []));
  return actions.slice(0, starts[turns]);
}
