// Grey shapes in place of content that is not there yet.
import type { SideName } from '@orvane/shared';
import { t } from './messages.tsx';
import './Ghost.css';

/** A grey block in place of a text of this many characters, on this many lines. */
export function Ghost({ chars, lines = 1 }: { chars: number; lines?: number }) {
  return (
    <span className="ghost" aria-hidden="true">
      {Array.from({ length: lines }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is nothing but its place
        <i key={at} style={{ width: `${chars * (at % 2 === 1 ? 0.7 : 1)}ch` }} />
      ))}
    </span>
  );
}

/** Empty unit plates, in the size that `--plate` gives. */
export function GhostPlates({ count }: { count: number }) {
  return (
    <span className="roster">
      {Array.from({ length: count }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as a line
        <span key={at} className="plate">
          <span className="portrait" />
        </span>
      ))}
    </span>
  );
}

/** A grey table with this many units in each row. */
export function GhostTable({ units = 1, side }: { units?: number; side: SideName }) {
  return (
    <div className="ghost-table" data-side={side}>
      {[1, 2, 3, 4, 5].map((row) => (
        <div key={row} className="ghost-table__row">
          <GhostPlates count={units} />
          <Ghost chars={12} />
          <Ghost chars={4} />
          <Ghost chars={16} />
          <Ghost chars={4} />
          <Ghost chars={6} />
        </div>
      ))}
    </div>
  );
}

/** Says that something loads. It becomes visible only if that takes a while. */
export function Loading() {
  return (
    <p className="loading" role="status">
      {t('common.loading')}
    </p>
  );
}
