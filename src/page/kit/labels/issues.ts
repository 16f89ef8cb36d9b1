// What was wrong with the data of a match.
import type { SideName, TeamName } from '@orvane/shared';
import { enumWord } from './enums.ts';
import { sideRef, sideSelect } from './sides.ts';

/** The issues that concern one side. In a match they have the prefix "self_" or "opponent_". */
const SIDE_ISSUES: ReadonlySet<string> = new Set([
  'identity_unknown',
  'duplicate_units',
  'team_incomplete',
  'unit_unknown',
  'equipment_incomplete',
  'equipment_slots_unknown',
  'equipment_fields_unknown',
  'progression_incomplete',
  'duplicate_equipment_slot',
]);

const SIDE_ISSUE = /^(self|opponent)_(.+)$/;

/** Takes the code as a match's `issues` list it. */
export function issueLabel(code: string, selfTeam: TeamName | null): string {
  const [, side, issue = ''] = SIDE_ISSUE.exec(code) ?? [];
  if (SIDE_ISSUES.has(issue))
    return enumWord('issue', issue, sideSelect(sideRef(side as SideName, selfTeam))) ?? code;
  // An issue of one side without the prefix is shown as its code, as its words would name a side.
  return SIDE_ISSUES.has(code) ? code : (enumWord('issue', code) ?? code);
}
