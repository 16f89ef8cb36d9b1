// The core of a match record, which tells whether two copies show the same match, and its hash.
import { sha256Hex } from '@orvane/base';
import { pyJsonDumps } from '@orvane/engine';
import type { StoredGear, StoredMatchRecord, StoredSide, StoredStat, StoredUnit } from './stored-record.ts';

/** A match's identity, result and builds, without names, texts or anything about the capture. */
export interface Core {
  match_id: string;
  mode: string | null;
  map: string | null;
  self_won: boolean | null;
  winner_team: string | null;
  self: SideCore;
  opponent: SideCore;
}

type SideCore = Pick<StoredSide, 'team' | 'player_key' | 'units'>;

/** One match asks for the hashes of several cores, which differ in the result and the places of the same sides. */
const SIDE_TEXTS = new WeakMap<SideCore, string>();

export function coreOf(record: StoredMatchRecord): Core {
  const { match_id, mode, map, self_won, winner_team, self, opponent } = record;
  return { match_id, mode, map, self_won, winner_team, self, opponent };
}

/** Hashes the core's compact JSON text, sorted by key. It is joined here so that each side is written only once. */
export function contentHash({ map, match_id, mode, opponent, self, self_won, winner_team }: Core): string {
  return sha256Hex(
    `{"map":${text(map)},"match_id":${text(match_id)},"mode":${text(mode)},` +
      `"opponent":${sideText(opponent)},"self":${sideText(self)},` +
      `"self_won":${text(self_won)},"winner_team":${text(winner_team)}}`,
  );
}

function sideText(side: SideCore): string {
  return SIDE_TEXTS.getOrInsertComputed(side, ({ team, player_key, units }) =>
    text({ team, player_key, units: units.map(unitCore) }),
  );
}

/** Two copies may list a unit's gear and potentials in different orders; its place in the team counts. */
function unitCore(unit: StoredUnit) {
  const { template_id, progression, skill_levels, stellar_archive, potentials, equipment } = unit;
  return {
    template_id,
    progression,
    skill_levels,
    stellar_archive,
    potentials: sorted(potentials),
    equipment: sorted(equipment.map(gearCore)),
  };
}

function gearCore({ template_id, level, main_stat, substats }: StoredGear) {
  return { template_id, level, main_stat: statCore(main_stat), substats: sorted(substats.map(statCore)) };
}

function statCore({ stat_id, value_raw }: StoredStat) {
  return { stat_id, value_raw };
}

/** The items in the order of their texts. */
function sorted<Item>(items: readonly Item[]): Item[] {
  const byText = Map.groupBy(items, text);
  return [...byText.keys()].sort().flatMap((key) => byText.get(key)!);
}

function text(value: unknown): string {
  return pyJsonDumps(value, { compact: true });
}
