// A whole match to try the page's rules on; each test changes its own copy.
import type { MatchDetailView, UnitDetail } from '@orvane/shared';
import { sampleAnswers } from '../../tools/page/sample-answers.ts';

const sample = sampleAnswers({ count: 1 });
const { matches } = await sample.answer('matches.list', {});
const match = await sample.answer('matches.get', { matchId: matches[0]!.matchId });
sample.close();

export function sampleMatch(changes: Partial<MatchDetailView> = {}): MatchDetailView {
  return { ...structuredClone(match!), ...changes };
}

export function sampleUnit(changes: Partial<UnitDetail> = {}): UnitDetail {
  return { ...sampleMatch().sides.self.units[0]!, ...changes };
}
