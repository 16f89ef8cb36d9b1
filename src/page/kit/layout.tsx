// The frames that every screen is built from: its header, sections, facts, empty states and notices.
import { type ReactNode, type Ref, useEffect, useState } from 'react';
import './layout.css';

interface ScreenHeaderProps {
  title: ReactNode;
  /** The screen's controls, at the right end of the title's line. */
  aside?: ReactNode;
  /** An introduction below the title. */
  children?: ReactNode;
}

export function ScreenHeader({ title, aside, children }: ScreenHeaderProps) {
  return (
    <header className="screen-header">
      <div className="screen-header__words">
        <h1>{title}</h1>
        {children && <p className="screen-header__intro">{children}</p>}
      </div>
      {aside && <div className="screen-header__aside">{aside}</div>}
    </header>
  );
}

interface SectionProps {
  title: ReactNode;
  children: ReactNode;
  /** Controls at the right end of the heading's line. */
  aside?: ReactNode;
  /** `beside`: the title stands to the left of the content, as in the settings. */
  look?: 'beside';
  ref?: Ref<HTMLElement>;
}

export function Section({ title, aside, children, look, ref }: SectionProps) {
  return (
    <section className="section" data-look={look} ref={ref}>
      <div className="section__head">
        <h2>{title}</h2>
        {aside && <div className="section__aside">{aside}</div>}
      </div>
      <div className="section__body">{children}</div>
    </section>
  );
}

export interface FactsProps {
  rows: readonly (readonly [label: ReactNode, value: ReactNode])[];
  /** 2: two columns if there is room. */
  columns?: 2;
}

/** Rows with a label and a value. */
export function Facts({ rows, columns }: FactsProps) {
  return (
    <dl className="facts" data-columns={columns}>
      {rows.map(([label, value], at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two labels may be the same in a translation
        <div key={at} className="facts__row">
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

interface EmptyProps {
  title: ReactNode;
  children?: ReactNode;
  /** A grey shape of the content that will be here, above the text. */
  shape?: ReactNode;
  /** Buttons for what the text suggests. */
  actions?: ReactNode;
}

export function Empty({ title, children, shape, actions }: EmptyProps) {
  return (
    <div className="empty">
      {shape && (
        <div className="empty__shape" aria-hidden="true">
          {shape}
        </div>
      )}
      <p className="empty__title">{title}</p>
      {children && <div className="empty__words">{children}</div>}
      {actions && <div className="empty__actions">{actions}</div>}
    </div>
  );
}

type NoticeTone = 'error' | 'warn' | 'info';

/** A screen reader says an error at once, and other notices when it pauses. */
export function Notice({ tone, children }: { tone: NoticeTone; children: ReactNode }) {
  return (
    <div className="notice" data-tone={tone} role={tone === 'error' ? 'alert' : 'status'}>
      {children}
    </div>
  );
}

interface IconProps {
  src: string | null;
  className?: string;
  /** Drawn instead of a picture that is missing or does not load. */
  children?: ReactNode;
}

/** A picture of the game, without a text for screen readers. */
export function Icon({ src, ...rest }: IconProps) {
  // The key makes the icon forget that an earlier picture did not load.
  return src === null ? rest.children : <LoadedIcon key={src} src={src} {...rest} />;
}

function LoadedIcon({ src, className, children }: IconProps & { src: string }) {
  const [failed, setFailed] = useState(false);
  if (failed) return children;
  return <img src={src} alt="" draggable={false} className={className} onError={() => setFailed(true)} />;
}

/** The present time in milliseconds, updated at every interval, for texts such as "5 minutes ago". */
export function useNow(intervalMs = 30_000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  return now;
}
