// Error boundaries: if a screen cannot be drawn, the rest of the window still works.
import { Component, type ReactNode } from 'react';
import type { RootOptions } from 'react-dom/client';
import { Button } from './controls.tsx';
import { Notice } from './layout.tsx';
import { t } from './messages.tsx';
import { errorMessage, orvane } from './requests.ts';
import './boundaries.css';

interface ErrorBoundaryProps {
  /** Drawn in place of the children after an error. `retry` tries to draw the children again. */
  fallback(error: string, retry: () => void): ReactNode;
  children: ReactNode;
}

export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: string | null }> {
  override state: { error: string | null } = { error: null };

  static getDerivedStateFromError(cause: unknown) {
    return { error: errorMessage(cause) || t('shell.error.noMessage') };
  }

  readonly retry = () => this.setState({ error: null });

  override render(): ReactNode {
    const { error } = this.state;
    return error === null ? this.props.children : this.props.fallback(error, this.retry);
  }
}

interface ScreenFailureProps {
  error: string;
  retry(): void;
  onBack: (() => void) | null;
  onDiagnostics: (() => void) | null;
}

export function ScreenFailure({ error, retry, onBack, onDiagnostics }: ScreenFailureProps) {
  return (
    <div className="failure">
      <Notice tone="error">
        <p>{t('shell.screenFailure.title', { error })}</p>
        <p className="dim">{t('shell.screenFailure.unaffected')}</p>
      </Notice>
      <div className="failure__buttons">
        <Button onClick={retry}>{t('common.tryAgain')}</Button>
        {onBack !== null && <Button onClick={onBack}>{t('common.back')}</Button>}
        {onDiagnostics !== null && (
          <Button onClick={onDiagnostics}>{t('shell.screenFailure.openDiagnostics')}</Button>
        )}
      </div>
    </div>
  );
}

function WindowFailure({ error, onRestart }: { error: string; onRestart(): void }) {
  return (
    <main className="window-failure">
      <h1>{t('shell.windowFailure.title')}</h1>
      <p>{error}</p>
      <p className="mute">{t('shell.windowFailure.body')}</p>
      <Button onClick={onRestart}>{t('shell.windowFailure.restart')}</Button>
    </main>
  );
}

export function WindowBoundary({ children }: { children: ReactNode }) {
  return (
    <ErrorBoundary fallback={(error, retry) => <WindowFailure error={error} onRestart={retry} />}>
      {children}
    </ErrorBoundary>
  );
}

/** For Cosmo Gate views. It neither shows nor reports the error's text, which might describe an attempt. */
export class CosmoBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError() {
    return { failed: true };
  }

  override componentDidCatch(): void {
    // Fails without a bridge, in a plain browser tab. Then the report is not needed.
    Promise.try(() => orvane().cosmo.renderError({ code: 'render' })).catch(() => undefined);
  }

  override render(): ReactNode {
    if (!this.state.failed) return this.props.children;
    return (
      <div className="failure">
        <Notice tone="error">
          <p>{t('cosmo.renderFailed.title')}</p>
          <p className="dim">{t('cosmo.renderFailed.body')}</p>
        </Notice>
        <div className="failure__buttons">
          <Button onClick={() => this.setState({ failed: false })}>{t('common.tryAgain')}</Button>
        </div>
      </div>
    );
  }
}

/** Logs errors that a boundary caught, except those of the Cosmo Gate, whose text might describe an attempt. */
export const onCaughtError: RootOptions['onCaughtError'] = (error, { componentStack, errorBoundary }) => {
  if (errorBoundary instanceof CosmoBoundary) return;
  console.error('renderer: a render error was caught', error, componentStack ?? 'no component stack');
};

/** Logs errors that no boundary caught. */
export const onUncaughtError: RootOptions['onUncaughtError'] = (error, { componentStack }) => {
  console.error('renderer: an uncaught render error', error, componentStack ?? 'no component stack');
};
