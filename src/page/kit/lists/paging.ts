// The state of a list whose newest rows come first. Older rows are loaded page by page and added to those before. When
// the list changes, all shown rows are loaded again as one page, and late answers for the old list are dropped.
import type { AsyncState } from '../requests.ts';

/** An answer that holds its rows in the field `F`. */
export type ListPage<F extends string> = Record<F, unknown[]> & { nextBefore: string | null };

export interface FirstLoad<Page> {
  page: Page;
  /** The value of `gen` when the load was started. */
  gen: number;
}

interface PagingState<Row> {
  /** The older rows so far, the cursor for the next ones, and the value of `gen` to which they belong. */
  older: { rows: Row[]; cursor: string | null; gen: number } | null;
  /** Grows with every reset, which tells new answers from late ones. */
  gen: number;
  /** How many rows the next first page must have. */
  want: number;
  olderError: string | null;
}

type PagingAction<Page> =
  | { type: 'reset'; shown: number }
  | { type: 'olderAsked' }
  | { type: 'olderLoaded'; gen: number; page: Page }
  | { type: 'olderFailed'; gen: number; error: string };

interface PagingView {
  /** Whether to offer older rows at all. */
  moreAvailable: boolean;
  /** The cursor for the next request, or null while the button must be disabled. */
  clickCursor: string | null;
}

/** The paging of one list, whose pages hold their rows under `field`. */
export function cursorPaging<F extends string, Page extends ListPage<F>>(field: F, pageSize: number) {
  type Row = Page[F][number];
  type First = Pick<AsyncState<FirstLoad<Page>>, 'data' | 'error' | 'loading'>;
  type State = PagingState<Row>;

  const initial: State = { older: null, gen: 0, want: pageSize, olderError: null };

  function reducer(state: State, action: PagingAction<Page>): State {
    switch (action.type) {
      case 'reset':
        return {
          ...state,
          gen: state.gen + 1,
          want: Math.max(pageSize, action.shown),
          olderError: null,
        };
      case 'olderAsked':
        return state.olderError === null ? state : { ...state, olderError: null };
      case 'olderLoaded': {
        if (action.gen !== state.gen) return state;
        const before = state.older?.gen === state.gen ? state.older.rows : [];
        const rows = [...before, ...action.page[field]];
        return {
          ...state,
          older: { rows, cursor: action.page.nextBefore, gen: state.gen },
          olderError: null,
        };
      }
      case 'olderFailed':
        return action.gen === state.gen ? { ...state, olderError: action.error } : state;
    }
  }

  /** The older rows, unless they belong to an earlier first page. */
  function following(state: State, { data }: First) {
    return data !== null && state.older?.gen === data.gen ? state.older : null;
  }

  function rows(state: State, first: First): Row[] {
    if (first.data === null) return [];
    const older = following(state, first);
    const newest: Row[] = first.data.page[field];
    return older === null ? newest : [...newest, ...older.rows];
  }

  function view(state: State, first: First, loadingMore: boolean): PagingView {
    const older = following(state, first);
    const cursor = older === null ? (first.data?.page.nextBefore ?? null) : older.cursor;
    const current = first.data?.gen === state.gen;
    return {
      moreAvailable: cursor !== null && (current || first.error === null),
      clickCursor: current && !first.loading && !loadingMore ? cursor : null,
    };
  }

  return { initial, reducer, rows, view };
}
