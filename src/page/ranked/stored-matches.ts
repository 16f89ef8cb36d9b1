// The list of stored matches as the history shows it: the newest ones, older ones on request, and the same
// length again whenever something was stored.
import type { MatchesPage, MatchSummaryView } from '@orvane/shared';
import { useEffect, useReducer, useRef, useState } from 'react';
import { cursorPaging, type FirstLoad } from '../kit/paging.ts';
import { type AsyncState, errorMessage, orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { listNewest } from './newest-matches.ts';

/** Rows a page, and the least that a reload fetches. */
const HISTORY_PAGE = 50;
const paging = cursorPaging<'matches', MatchSummaryView>('matches', HISTORY_PAGE);

export interface StoredMatches {
  first: AsyncState<FirstLoad<MatchesPage>>;
  rows: MatchSummaryView[];
  /** Older matches; null when there are none. */
  older: { loading: boolean; error: string | null; show: (() => void) | null } | null;
}

export function useStoredMatches(): StoredMatches {
  const [state, dispatch] = useReducer(paging.reducer, paging.initial);
  const [loadingMore, setLoadingMore] = useState(false);
  const newestLoad = useRef(0);
  useEffect(
    () => () => {
      newestLoad.current += 1;
    },
    [],
  );

  const first = useAsync(async () => {
    const { gen, want } = state;
    newestLoad.current += 1;
    const mine = newestLoad.current;
    const page = await listNewest(orvane().matches.list, want, () => mine !== newestLoad.current);
    return { page, gen };
  }, 'history');
  const rows = paging.rows(state, first);
  useIpcEvent('matches:changed', () => {
    dispatch({ type: 'reset', shown: rows.length });
    first.reload();
  });

  const { moreAvailable, clickCursor } = paging.view(state, first, loadingMore);
  async function showOlder(before: string) {
    const { gen } = state;
    dispatch({ type: 'olderAsked' });
    setLoadingMore(true);
    try {
      const page = await orvane().matches.list({ limit: HISTORY_PAGE, before });
      dispatch({ type: 'olderLoaded', gen, page });
    } catch (cause) {
      dispatch({ type: 'olderFailed', gen, error: errorMessage(cause) });
    } finally {
      setLoadingMore(false);
    }
  }
  const show = clickCursor === null ? null : () => void showOlder(clickCursor);
  return {
    first,
    rows,
    older: moreAvailable ? { loading: loadingMore, error: state.olderError, show } : null,
  };
}
