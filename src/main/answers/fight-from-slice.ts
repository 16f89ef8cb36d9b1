// The fight of a stored match, read back from its evidence slice.
import type { SchemaSet } from '@orvane/capture';
import { type BattleLogResult, coded } from '@orvane/shared';
import { readBattleLog } from '../battle/read.ts';
import { skillLevelsOf, speedFactsOf } from '../battle/unit-facts.ts';
import type { RecordContext } from './context.ts';

export function battleLog(
  { store, view }: RecordContext,
  matchId: string,
  schemas: SchemaSet,
): BattleLogResult {
  const match = store.getMatch(matchId);
  if (match === null) {
    return { log: null, unavailable: coded('battlelog.unavailable.noMatch', { id: matchId }) };
  }
  const { selfTeam, sides, mode, rotation, capture } = match;
  const shown = view();
  const units = [...sides.self.units, ...sides.opponent.units];
  return readBattleLog(
    {
      matchId,
      selfTeam,
      evidencePath: capture.evidencePath,
      warnings: capture.warnings,
      recorded: store.recordedSlice(matchId),
      skillLevelOf: skillLevelsOf(units, shown),
      speedOf: speedFactsOf(units, mode, rotation.entries),
    },
    schemas,
    shown,
  );
}
