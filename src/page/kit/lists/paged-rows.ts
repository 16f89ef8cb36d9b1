// A list that starts with its newest rows and loads older ones on request. When something new is stored, as many rows
// as before are loaded again.
import { MATCHES_LIST_LIMIT } from '@orvane/shared';
import { useReducer, useState } from 'react';
import { type AsyncState, errorMessage, useAsync } from '../requests.ts';
import { cursorPaging, type FirstLoad, type ListPage } from './paging.ts';

const REQUEST_LIMIT = MATCHES_LIST_LIMIT.max;

interface PageRequest {
  limit: number;
  before?: string;
}

interface PagedRowsOptions<F extends string, Page> {
  /** The field of an answer that has the rows. */
  field: F;
  pageSize: number;
  /** Stands for what is listed, such as the filters. With another key the list starts again with one page. */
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
  /** Loads older rows; null while that is not possible. */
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
