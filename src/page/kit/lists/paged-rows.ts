// A newest-first list as a screen shows it: the newest rows, older ones on request, and the same length again
// whenever something was stored.
import { useReducer, useState } from 'react';
import { type AsyncState, errorMessage, useAsync } from '../requests.ts';
import { cursorPaging, type FirstLoad, type ListPage } from './paging.ts';

/** The most that one request may ask for. */
const REQUEST_LIMIT = 500;

interface PageRequest {
  limit: number;
  before?: string;
}

interface PagedRowsOptions<F extends string, Page> {
  /** The field of an answer that holds its rows. */
  field: F;
  pageSize: number;
  /** What is listed: another key is another list, which begins with one page. */
  loadKey: string;
  list(request: PageRequest): Promise<Page>;
}

interface PagedRows<Row, Page> {
  first: AsyncState<FirstLoad<Page>>;
  rows: Row[];
  /** Older rows; null when there are none. */
  older: OlderRowsState | null;
  /** Fetches the rows again, as many as are shown. */
  refresh(): void;
}

export interface OlderRowsState {
  loading: boolean;
  error: string | null;
  /** Null while it cannot be asked for. */
  show: (() => void) | null;
}

export function usePagedRows<F extends string, Page extends ListPage<F>>({
  field,
  pageSize,
  loadKey,
  list,
}: PagedRowsOptions<F, Page>): PagedRows<Page[F][number], Page> {
  const [paging] = useState(() => cursorPaging<F, Page>(field, pageSize));
  const [state, dispatch] = useReducer(paging.reducer, paging.initial);
  const [loadingMore, setLoadingMore] = useState(false);
  const [listed, setListed] = useState(loadKey);
  if (listed !== loadKey) {
    setListed(loadKey);
    dispatch({ type: 'reset', shown: 0 });
  }
  const first = useAsync<FirstLoad<Page>>(async () => {
    const { gen, want } = state;
    let page = await list({ limit: Math.min(want, REQUEST_LIMIT) });
    const newest = [...page[field]];
    while (newest.length < want && page.nextBefore !== null) {
      page = await list({ limit: Math.min(want - newest.length, REQUEST_LIMIT), before: page.nextBefore });
      newest.push(...page[field]);
    }
    return { page: { ...page, [field]: newest }, gen };
  }, loadKey);
  const rows = paging.rows(state, first);
  const { moreAvailable, clickCursor } = paging.view(state, first, loadingMore);

  async function showOlder(before: string) {
    const { gen } = state;
    dispatch({ type: 'olderAsked' });
    setLoadingMore(true);
    try {
      dispatch({ type: 'olderLoaded', gen, page: await list({ limit: pageSize, before }) });
    } catch (cause) {
      dispatch({ type: 'olderFailed', gen, error: errorMessage(cause) });
    } finally {
      setLoadingMore(false);
    }
  }

  return {
    first,
    rows,
    older: moreAvailable
      ? {
          loading: loadingMore,
          error: state.olderError,
          show: clickCursor === null ? null : () => void showOlder(clickCursor),
        }
      : null,
    refresh() {
      dispatch({ type: 'reset', shown: rows.length });
      first.reload();
    },
  };
}
