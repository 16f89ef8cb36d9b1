// The newest matches, in as many requests as it takes: a list that has grown comes back at its full length.
import type { MatchesListRequest, MatchesPage } from '@orvane/shared';

/** The most that one `matches.list` request may ask for. */
const MATCHES_LIST_LIMIT = 500;

/** `stale` says that nobody waits for the answer any more. */
export async function listNewest(
  list: (request: MatchesListRequest) => Promise<MatchesPage>,
  want: number,
  stale: () => boolean,
): Promise<MatchesPage> {
  let page = await list({ limit: Math.min(want, MATCHES_LIST_LIMIT) });
  const matches = [...page.matches];
  while (matches.length < want && page.nextBefore !== null && !stale()) {
    page = await list({
      limit: Math.min(want - matches.length, MATCHES_LIST_LIMIT),
      before: page.nextBefore,
    });
    matches.push(...page.matches);
  }
  return { ...page, matches };
}
