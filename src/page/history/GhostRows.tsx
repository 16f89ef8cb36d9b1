// Two grey rows in the shape of matches, shown while there are none. The styles are in `match/HistoryRow.css`.
import type { SideName } from '@orvane/shared';
import { Ghost, GhostPlates } from '../kit/Ghost.tsx';

/**
 * Used both while the first page loads and as the shape behind the empty state, so it takes no
 * props and depends on no data.
 */
export function GhostRows() {
  return (
    <>
      <GhostRow />
      <GhostRow />
    </>
  );
}

/**
 * Hidden from screen readers, as grey shapes say nothing.
 */
function GhostRow() {
  return (
    <div className="history-row history-row--ghost" aria-hidden="true">
      <div className="history-row__frame">
        <span className="history-row__when">
          <Ghost chars={5} />
        </span>
        <GhostSide side="self" />
        <div className="history-row__result">
          <Ghost chars={8} lines={2} />
        </div>
        <GhostSide side="opponent" />
      </div>
    </div>
  );
}

/**
 * Returns two siblings without a wrapper, so that both are direct children of the row's frame, as
 * the other cells are.
 */
function GhostSide({ side }: { side: SideName }) {
  return (
    <>
      <div className="history-row__player" data-side={side}>
        <Ghost chars={14} lines={3} />
      </div>
      <div className="history-row__roster" data-side={side}>
        <GhostPlates count={5} />
      </div>
    </>
  );
}
