// The core of a match record, and its hash. Two copies with the same hash show the same match.
import { sha256Hex } from '@orvane/base';
import { pyJsonDumps } from '@orvane/engine';
import type {
  StoredGear,
  StoredMatchRecord,
  StoredPotential,
  StoredSide,
  StoredStat,
  StoredUnit,
} from './stored-record.ts';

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

/** Remembers the text of each side, because several hashes of a match contain the same two sides. */
const SIDE_TEXTS = new WeakMap<SideCore, string>();

export function coreOf(record: StoredMatchRecord): Core {
  const { match_id, mode, map, self_won, winner_team, self, opponent } = record;
  return { match_id, mode, map, self_won, winner_team, self, opponent };
}

export function contentHash(core: Core): string {
  return sha256Hex(coreText(core));
}

// ---- The core as compact JSON, with its keys in alphabetical order. ----

/**
 * The same text as `pyJsonDumps` would give, put together by hand: with `pyJsonDumps`, a long import once took longer
 * than `npm run bench` allows.
 */
function coreText({ map, match_id, mode, opponent, self, self_won, winner_team }: Core): string {
  return (
    `{"map":${text(map)},"match_id":${text(match_id)},"mode":${text(mode)},` +
    `"opponent":${sideText(opponent)},"self":${sideText(self)},` +
    `"self_won":${text(self_won)},"winner_team":${text(winner_team)}}`
  );
}

function sideText(side: SideCore): string {
  return SIDE_TEXTS.getOrInsertComputed(
    side,
    ({ player_key, team, units }) =>
      `{"player_key":${text(player_key)},"team":${text(team)},"units":[${units.map(unitText).join(',')}]}`,
  );
}

/**
 * Gear and potentials are sorted, since two copies may list them in different orders. The order of the units counts.
 */
function unitText(unit: StoredUnit): string {
  const equipment = sorted(unit.equipment.map(gearText));
  const potentials = sorted(unit.potentials.map(potentialText));
  return (
    `{"equipment":${equipment},"potentials":${potentials},"progression":${text(unit.progression)},` +
    `"skill_levels":${text(unit.skill_levels)},"stellar_archive":${text(unit.stellar_archive)},` +
    `"template_id":${number(unit.template_id)}}`
  );
}

function potentialText(potential: StoredPotential): string {
  const { level, potential_id, sale_index, standard_blessing_level } = potential;
  return (
    `{"level":${number(level)},"potential_id":${number(potential_id)},` +
    `"sale_index":${number(sale_index)},"standard_blessing_level":${number(standard_blessing_level)}}`
  );
}

function gearText({ level, main_stat, substats, template_id }: StoredGear): string {
  return (
    `{"level":${number(level)},"main_stat":${statText(main_stat)},` +
    `"substats":${sorted(substats.map(statText))},"template_id":${number(template_id)}}`
  );
}

function statText({ stat_id, value_raw }: StoredStat): string {
  return `{"stat_id":${number(stat_id)},"value_raw":${number(value_raw)}}`;
}

/** A faster `text` for small integers: a side holds a thousand numbers, and nearly all of them are small. */
function number(value: number | null): string | number {
  return value !== null && Object.is(value | 0, value) ? value : text(value);
}

/** A JSON list of the items, sorted by their texts. */
function sorted(items: readonly string[]): string {
  return `[${items.toSorted().join(',')}]`;
}

function text(value: unknown): string {
  return pyJsonDumps(value, { compact: true });
}
