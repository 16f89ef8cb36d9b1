// Sorts the remarks on a boss fight: what every such fight may show is a note, only the rest is an issue.
import type { BattleAction, BattleLogRecord, HitRecord, IssueTopic } from '@orvane/engine';
import type { FightNote } from '@orvane/shared';

/**
 * Remarks that any boss fight may have. Damage that does not add up is usual only where a hit was raised to the least
 * damage, 1.
 */
const NOTES: ReadonlyMap<IssueTopic, FightNote> = new Map([
  ['several-connections', 'rejoined'],
  ['second-hit-list', 'secondHitList'],
  ['damage-identities', 'minimumDamage'],
]);

export function pveNotes(log: BattleLogRecord): { notes: FightNote[]; issues: string[] } {
  const usual = new Map(NOTES);
  if (!onlyMinimumDamageIsOff(log)) usual.delete('damage-identities');
  const noteOf = (issue: string) => usual.get(log.issueTopics.get(issue)!);
  return {
    notes: [...usual.values()].filter((note) => log.issues.some((issue) => noteOf(issue) === note)),
    issues: log.issues.filter((issue) => noteOf(issue) === undefined),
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
