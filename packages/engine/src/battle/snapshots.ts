// Reads the team boards, unit states and buffs inside battle packets.
import {
  at,
  type Decoded,
  dictGet,
  enumName,
  isDict,
  orderedValues,
  type ProtocolSchema,
} from '@orvane/capture';
import { chanceStatLayout } from '../chance-stats.ts';
import { addIssue, addIssueOnce, listOf, valueAt } from '../decoded-values.ts';
import type { TeamName } from '../types.ts';
import { TEAMS } from './constants.ts';
import type {
  BreakSkillBlock,
  BuffEvent,
  BuffState,
  ChanceStats,
  ExtraTurn,
  IssueTopic,
  Label,
  TeamSnapshot,
  UnitState,
} from './types.ts';

/** A board or a unit's state with fewer fields than this is not read. Fields after these may be missing. */
const SNAPSHOT_FIELDS = 12;
const UNIT_STATE_FIELDS = 15;

/** Returns the name of an enum value. If the schema has none, an issue says so, with `fieldName` in its text. */
export type Labeller = (value: Decoded, fieldName: string) => Label;

type ChanceReader = (vector: readonly Decoded[]) => ChanceStats | null;

/** What the readers of one battle log have in common. */
export interface ReadingContext {
  schema: ProtocolSchema;
  label: Labeller;
  chances: ChanceReader;
  issues: string[];
  issueTopics: Map<string, IssueTopic>;
}

/** Adds an issue, and notes its topic. */
export function addIssueOn(
  topic: IssueTopic,
  issue: string,
  { issues, issueTopics }: Pick<ReadingContext, 'issues' | 'issueTopics'>,
): void {
  if (addIssue(issues, issue)) issueTopics.set(issue, topic);
}

// ---- Single values, converted to the type that is needed. ----

export function numberOrNull(value: Decoded): number | null {
  if (typeof value === 'number') return value;
  return typeof value === 'bigint' ? Number(value) : null;
}

/** A missing number becomes 0. The game also writes 0 for "none", for example as the id of a unit that is not there. */
export function numberOf(value: Decoded): number {
  return numberOrNull(value) ?? 0;
}

/** The number of an enum value, or of a field that the schema declares as a number. */
export function enumValue(value: Decoded): number | null {
  return numberOrNull(isDict(value) ? dictGet(value, 'value') : value);
}

export function teamOf(value: Decoded): TeamName | null {
  const name = enumName(value);
  return TEAMS.find((team) => team === name) ?? null;
}

export function labeller(issues: string[]): Labeller {
  return (value, fieldName) => {
    const name = enumName(value);
    if (name !== null) return name;
    const number = enumValue(value);
    if (number === null) return null;
    addIssueOnce(issues, `The schema's enum names no ${fieldName} ${number}: read as "${number}"`);
    return String(number);
  };
}

export function chanceReader(schema: ProtocolSchema, issues: string[]): ChanceReader {
  const { indices, size, missing } = chanceStatLayout(schema);
  if (indices === null) {
    addIssue(issues, `The schema's stat enum does not name ${missing.join(', ')}: no chance stat is read`);
  }
  const reach = indices === null ? 0 : Math.max(...Object.values(indices)) + 1;
  return (vector) => {
    if (vector.length === 0) return null;
    const readable = indices !== null && vector.length >= reach;
    if (size !== null && vector.length !== size) {
      const what = readable
        ? "its chance stats are read at the enum's positions, which may not be the vector's"
        : 'its chance stats are not read';
      addIssueOnce(
        issues,
        `A stat vector of ${vector.length} ints, where the schema's stat enum has ${size} entries: ${what}`,
      );
    }
    if (!readable) return null;
    const stat = (key: keyof ChanceStats) => numberOf(at(vector, indices[key]));
    return {
      crit: stat('crit'),
      critResist: stat('critResist'),
      accuracy: stat('accuracy'),
      evasion: stat('evasion'),
      effectHit: stat('effectHit'),
      effectResist: stat('effectResist'),
      absoluteResist: stat('absoluteResist'),
      dualAttack: stat('dualAttack'),
      counterattack: stat('counterattack'),
      guard: stat('guard'),
      guardIgnore: stat('guardIgnore'),
    };
  };
}

// ---- Units. ----

/**
 * Reads the state of a unit. With `issues`, an odd extra turn is reported: only for boards, since no extra turn is shown
 * from the states inside hits.
 */
export function readUnitState(
  record: Decoded,
  context: ReadingContext,
  issues: string[] | null = null,
): UnitState | null {
  const { schema, label, chances } = context;
  const fields = orderedValues(record, schema);
  if (fields.length < UNIT_STATE_FIELDS) return null;
  const unitId = numberOf(at(fields, 1));
  const vector = listOf(valueAt(at(fields, 17), schema, [0]));
  // A state without a stat vector has its highest HP in field 3.
  const maxHp = numberOf(at(vector, 0));
  const buffs = listOf(at(fields, 14))
    .filter((buff) => buff !== null)
    .map((buff) => readBuff(buff, schema));
  return {
    unitId,
    playState: label(at(fields, 0), 'unit play state'),
    hp: numberOf(at(fields, 4)),
    maxHp: maxHp > 0 ? maxHp : numberOf(at(fields, 3)),
    speed: numberOf(at(vector, 1)),
    barrier: buffs.reduce((sum, buff) => sum + buff.barrier, 0),
    actionGauge: numberOf(at(fields, 9)),
    gaugeRank: numberOf(at(fields, 10)),
    toughness: numberOf(at(fields, 18)),
    novaLevel: numberOf(at(fields, 19)),
    skillIds: listOf(at(fields, 13)).map(numberOf),
    skillCooldowns: listOf(at(fields, 12)).map(numberOf),
    buffs,
    chances: chances(vector),
    lastUsedSlot: enumValue(at(fields, 11)),
    extraTurn: readExtraTurn(at(fields, 16), unitId, schema, issues),
  };
}

function readExtraTurn(
  record: Decoded,
  unitId: number,
  schema: ProtocolSchema,
  issues: string[] | null,
): ExtraTurn | null {
  const fields = orderedValues(record, schema);
  const token = numberOf(at(fields, 0));
  const turn = numberOf(at(fields, 1));
  if (token !== 0) return { token, turn };
  if (turn !== 0 && issues !== null) {
    addIssueOnce(
      issues,
      `Unit ${unitId}: extra-turn record with token 0 and turn stamp ${turn}, read as no extra turn`,
    );
  }
  return null;
}

function readBuff(record: Decoded, schema: ProtocolSchema): BuffState {
  const fields = orderedValues(record, schema);
  return {
    buffId: numberOf(at(fields, 0)),
    sourceId: numberOf(at(fields, 1)),
    casterUnitId: numberOf(at(fields, 2)),
    turnsLeft: numberOf(at(fields, 3)),
    appliedTurn: numberOf(at(fields, 4)),
    barrier: numberOf(at(fields, 5)),
    level: numberOf(at(fields, 7)),
    stats: listOf(at(fields, 8)).map((entry) => {
      const pair = orderedValues(entry, schema);
      const stat = at(pair, 0);
      return { statId: enumValue(stat), stat: enumName(stat), value: numberOf(at(pair, 1)) };
    }),
  };
}

export function readBuffEvents(
  boards: readonly Decoded[],
  schema: ProtocolSchema,
  label: Labeller,
): BuffEvent[] {
  const events: BuffEvent[] = [];
  for (const board of boards) {
    const boardFields = orderedValues(board, schema);
    for (const unit of listOf(at(boardFields, 1))) {
      const unitFields = orderedValues(unit, schema);
      for (const event of listOf(at(unitFields, 15))) {
        if (event === null) continue;
        const fields = orderedValues(event, schema);
        events.push({
          unitId: numberOf(at(unitFields, 1)),
          phase: label(at(boardFields, 0), 'snapshot phase'),
          event: label(at(fields, 0), 'buff event'),
          buffId: numberOf(at(fields, 1)),
          level: numberOf(at(fields, 2)),
          life: numberOf(at(fields, 3)),
        });
      }
    }
  }
  return events;
}

// ---- Boards. ----

function readBreakSkill(fields: readonly Decoded[]): BreakSkillBlock | null {
  const unitId = numberOf(at(fields, 1));
  if (unitId <= 0) return null;
  return {
    templateId: numberOf(at(fields, 0)),
    unitId,
    skillId: numberOf(at(fields, 3)),
    level: numberOf(at(fields, 4)),
    cooldown: numberOf(at(fields, 5)),
    points: numberOf(at(fields, 6)),
    domainId: numberOf(at(fields, 7)),
    domainTurns: numberOf(at(fields, 8)),
    uses: numberOf(at(fields, 9)),
  };
}

/** Reads a team's board. If the board names another team than its position in the packet, the named team counts. */
export function readSnapshot(
  record: Decoded,
  position: { team: TeamName; where: string },
  context: ReadingContext,
): TeamSnapshot | null {
  const { schema, label, issues } = context;
  const fields = orderedValues(record, schema);
  if (fields.length < SNAPSHOT_FIELDS) return null;
  const block = orderedValues(at(fields, 11), schema);
  const teamField = at(block, 2);
  const named = teamOf(teamField);
  const inPosition = `${position.where}: a snapshot in team ${position.team}'s position names`;
  if (named !== null && named !== position.team) {
    addIssue(issues, `${inPosition} ${named}`);
  } else if (named === null && teamField !== null) {
    const name = enumName(teamField) ?? enumValue(teamField);
    addIssue(issues, `${inPosition} a team this module does not know (${name})`);
  }
  return {
    team: named ?? position.team,
    phase: label(at(fields, 0), 'snapshot phase'),
    teamHp: numberOf(at(fields, 5)),
    teamMaxHp: numberOf(at(fields, 6)),
    novaForce: numberOf(at(fields, 9)),
    units: listOf(at(fields, 1))
      .map((unit) => readUnitState(unit, context, issues))
      .filter((unit) => unit !== null),
    breakSkill: readBreakSkill(block),
  };
}
