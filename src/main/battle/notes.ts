// Sorts the remarks on a boss fight: what every such fight may show is a note, only the rest is an issue.
import type { BattleAction, BattleLogRecord, HitRecord } from '@orvane/engine';
import type { FightNote } from '@orvane/shared';

const SEVERAL_CONNECTIONS = /^Battle packets came on \d+ server connections/;
const SECOND_HIT_LIST = /^\d+ skills? carried records in the second hit list \(f6\)/;
const IDENTITIES = "the combat context's damage identities do not hold";

const NOTES: readonly FightNote[] = ['rejoined', 'secondHitList', 'minimumDamage'];

export function pveNotes(log: BattleLogRecord): { notes: FightNote[]; issues: string[] } {
  const isMinimumOnly = onlyMinimumDamageIsOff(log);
  const noteOf = (remark: string): FightNote | null => {
    if (SEVERAL_CONNECTIONS.test(remark)) return 'rejoined';
    if (SECOND_HIT_LIST.test(remark)) return 'secondHitList';
    return isMinimumOnly && remark.includes(IDENTITIES) ? 'minimumDamage' : null;
  };
  const found = new Set(log.issues.map(noteOf));
  return {
    notes: NOTES.filter((note) => found.has(note)),
    issues: log.issues.filter((remark) => noteOf(remark) === null),
  };
}

/** Whether every hit whose damage does not add up was raised from nothing to the least damage, 1. */
function onlyMinimumDamageIsOff(log: BattleLogRecord): boolean {
  const broken = log.actions.flatMap(hitsOf).filter(({ breakdown }) => breakdown?.identitiesHold === false);
  return (
    broken.length > 0 &&
    broken.every(({ damage, breakdown }) => damage === 1 && breakdown?.afterModifiers === 0)
  );
}

function hitsOf(action: BattleAction): HitRecord[] {
  switch (action.kind) {
    case 'turn':
      return action.hits;
    case 'skill':
      return [...action.hits, ...action.extraHits];
    case 'addDamage':
      return action.groups.flatMap((group) => group.hits);
    default:
      return [];
  }
}
