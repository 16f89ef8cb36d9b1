// The shape of what is still to come, so that nothing jumps when it is there.
import { t } from './messages.tsx';
import './Ghost.css';

/** A block as wide as the text that will stand there, in characters; `lines` of them below each other. */
export function Ghost({ chars = 12, lines = 1 }: { chars?: number; lines?: number }) {
  return (
    <span className="ghost" aria-hidden="true">
      {Array.from({ length: lines }, (_, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a line is nothing but its place
        <i key={at} style={{ width: `${chars * (at % 2 === 1 ? 0.7 : 1)}ch` }} />
      ))}
    </span>
  );
}

/** Says that something loads, to the eye only when it takes longer than a moment. */
export function Loading() {
  return (
    <p className="loading" role="status">
      {t('common.loading')}
    </p>
  );
}
