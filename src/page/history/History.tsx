// The start screen: the stored ranked matches, newest first, and the import of a capture file.
import { useEffect, useRef } from 'react';
import { Button } from '../kit/controls.tsx';
import { Empty, Notice, ScreenHeader, useNow } from '../kit/layout.tsx';
import { OlderRows } from '../kit/lists/OlderRows.tsx';
import { usePagedRows } from '../kit/lists/paged-rows.ts';
import { Rows } from '../kit/lists/Rows.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useIpcEvent } from '../kit/requests.ts';
import { historyRowHeight, MemoHistoryRow } from '../match/HistoryRow.tsx';
import type { CaptureImport } from './capture-import.ts';
import { GhostRows } from './GhostRows.tsx';
import type { ImportNotice } from './import-outcome.ts';
import './History.css';

/** How many matches a page has, and a reload fetches at least. */
const HISTORY_PAGE = 50;

/**
 * The import's state comes from outside, since it has to outlive this screen.
 */
interface HistoryScreenProps {
  /**
   * Handed unchanged to the memoized rows, so a function that is new at every render would make
   * them all draw again.
   */
  onOpen(matchId: string): void;
  /** Starts a capture; null while one runs. */
  onCapture: (() => void) | null;
  /** Called once the list has data. */
  onFirstData(): void;
  captureImport: CaptureImport;
}

/**
 * Shows one of three things in its list: ghosts during the first load, the empty state, or the
 * rows. They are told apart by whether data has come and how many rows it holds; an error is added
 * above and does not remove rows that are already there.
 */
export function HistoryScreen(props: HistoryScreenProps) {
  const { onOpen, onCapture, onFirstData, captureImport } = props;
  // `first` is the state of the first request, `rows` are the matches to draw, and `older` is null
  // when there is nothing to offer below them.
  const { first, rows, older, refresh } = usePagedRows({
    field: 'matches',
    pageSize: HISTORY_PAGE,
    loadKey: 'history',
    list: (request) => orvane().matches.list(request),
  });
  // Stored matches can change while the list is open, for instance through an import, so the list
  // is fetched again on this event.
  useIpcEvent('matches:changed', refresh);
  // Read once here and passed down, so that all rows measure their age from the same moment.
  const now = useNow();
  // The element that scrolls. `Rows` needs it as its scroller, and its `tabIndex` of -1 lets
  // scripts focus it without making it a tab stop.
  const list = useRef<HTMLDivElement>(null);
  const hasData = first.data !== null;
  // Depends on the boolean and not on the data, so a reload does not call it again. A new
  // `onFirstData` function would, so the caller should keep it stable.
  useEffect(() => {
    if (hasData) onFirstData();
  }, [hasData, onFirstData]);

  const { running, notice, start } = captureImport;
  // Needs `hasData`, as `rows` is also empty before the first answer and the empty state would
  // flash up during loading.
  const isEmpty = hasData && rows.length === 0;
  // Drawn in one place at a time: in the header when there are matches or none are known yet, and
  // among the actions of the empty state otherwise.
  const importButton = (
    <Button disabled={running} onClick={start}>
      {t(running ? 'history.import.running' : 'history.import.label')}
    </Button>
  );
  return (
    <div className="screen-fixed history">
      <ScreenHeader title={t('common.screen.history')} aside={!isEmpty && importButton}>
        {first.data === null
          ? first.error === null && t('history.summary.loading')
          : t('history.summary.recorded', { n: first.data.page.total })}
      </ScreenHeader>
      <div className="screen-fixed__notices">
        {notice !== null && <ImportNote notice={notice} />}
        {first.error !== null && (
          <Notice tone="error">{t('history.loadFailed', { error: first.error })}</Notice>
        )}
      </div>
      <div className="screen-fixed__list" ref={list} tabIndex={-1}>
        {!hasData && first.loading && <GhostRows />}
        {isEmpty && (
          <Empty
            title={t('history.empty.title')}
            shape={<GhostRows />}
            actions={
              <>
                {onCapture !== null && (
                  <Button look="main" onClick={onCapture}>
                    {t('capture.start')}
                  </Button>
                )}
                {importButton}
              </>
            }
          >
            {t('history.empty.body')}
          </Empty>
        )}
        {rows.length > 0 && (
          <Rows items={rows} itemKey={({ matchId }) => matchId} height={historyRowHeight()} scroller={list}>
            {(match) => <MemoHistoryRow match={match} now={now} onOpen={onOpen} />}
          </Rows>
        )}
        {older !== null && (
          <OlderRows
            {...older}
            label={t('history.older.show')}
            failed={(error) => t('history.older.failed', { error })}
          />
        )}
      </div>
    </div>
  );
}

/**
 * The list of details is left out when it is empty, as it would otherwise be a tab stop with
 * nothing in it.
 */
function ImportNote({ notice: { tone, title, details } }: { notice: ImportNotice }) {
  return (
    <Notice tone={tone}>
      <p>{title}</p>
      {details.length > 0 && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reached by keyboard
        <ul className="mute" tabIndex={0}>
          {details.map((detail, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two warnings may be worded alike, and the list never changes
            <li key={at}>{detail}</li>
          ))}
        </ul>
      )}
    </Notice>
  );
}
