// The root of the page: which screen stands in the window, what stays alive behind it, and what all screens share.
import { subscribeActiveLocale } from '@orvane/shared';
import { type ReactNode, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { AttemptsScreen } from './cosmo/Attempts.tsx';
import { DriftBanner } from './diagnostics/DriftBanner.tsx';
import { useDoubleClicks } from './double-click.ts';
import { useCaptureImport } from './history/capture-import.ts';
import { HistoryScreen } from './history/History.tsx';
import { ArtContext } from './kit/art.ts';
import { CosmoBoundary, ErrorBoundary, ScreenFailure } from './kit/boundaries.tsx';
import { isCapturing } from './kit/labels.ts';
import { t } from './kit/messages.tsx';
import { Rail } from './kit/Rail.tsx';
import { readyWords } from './kit/ready-words.ts';
import { errorMessage, orvane } from './kit/requests.ts';
import { TipLayer } from './kit/tips.ts';
import { localeVersion } from './locale.ts';
import { OpponentScreen } from './opponents/Opponent.tsx';
import { OpponentsScreen } from './opponents/Opponents.tsx';
import { useFocusInPanes } from './pane-focus.ts';
import { screenOf, type Ways } from './screens.tsx';
import { useSharedFacts } from './shared-facts.ts';
import { Toasts, useToasts } from './toasts.tsx';
import {
  attemptFrom,
  backFrom,
  isCosmoView,
  keepsCosmoAttempts,
  keepsHistory,
  keepsOpponents,
  matchFrom,
  opponentOf,
  railScreen,
  START,
  type View,
  viewKey,
} from './view.ts';
import './App.css';

interface AppProps {
  /** Whether the Cosmo Gate section is shown at first, before the main process says more. */
  cosmoSection: boolean;
}

export function App(props: AppProps) {
  return globalThis.orvane === undefined ? <OutsideWindow /> : <Inside {...props} />;
}

/** Shown when the page is opened in a plain browser tab, where there is no main process to ask. */
function OutsideWindow() {
  return (
    <main className="outside">
      <h1>{t('shell.bridgeMissing.title')}</h1>
      <p>{t('shell.bridgeMissing.body')}</p>
    </main>
  );
}

function Inside({ cosmoSection }: AppProps) {
  /** Part of the keys below, so that everything with words is drawn again in a new language. */
  const version = useSyncExternalStore(subscribeActiveLocale, localeVersion);
  const facts = useSharedFacts(cosmoSection);
  const [toasts, toast] = useToasts();
  const [view, setView] = useState<View>(START);
  // When the Cosmo Gate section is switched off, its screens close.
  if (!facts.cosmoSection && isCosmoView(view)) setView(START);

  const ways = useMemo<Ways>(
    () => ({
      navigate: (screen) => setView({ screen }),
      openMatch: (matchId) => setView((from) => matchFrom(from, matchId)),
      openOpponent: (pseudonym) => setView({ screen: 'opponent', pseudonym }),
      openCosmoAttempt: (battleUid) => setView((from) => attemptFrom(from, battleUid)),
      back: () => setView(backFrom),
      toast,
    }),
    [toast],
  );

  /** Kept here, as an import goes on while the player looks at other screens. */
  const captureImport = useCaptureImport(
    { isShown: view.screen === 'history', isKept: keepsHistory(view) },
    toast,
  );

  /** Opens the Capture screen too, which shows how the capture is doing. */
  function startCapture() {
    ways.navigate('capture');
    orvane()
      .capture.start()
      .catch((cause) => toast(errorMessage(cause)));
  }

  const told = useRef(false);
  /**
   * Starts the work that can wait until the player sees their matches. This may be called again, as a new language
   * loads the list again.
   */
  function onFirstData() {
    if (told.current) return;
    told.current = true;
    void orvane().app.rendererReady();
    readyWords();
  }

  const contained = (children: ReactNode) => (
    <ErrorBoundary
      fallback={(error, retry) => (
        <ScreenFailure
          error={error}
          retry={retry}
          onBack={backFrom(view) === view ? null : ways.back}
          onDiagnostics={view.screen === 'diagnostics' ? null : () => ways.navigate('diagnostics')}
        />
      )}
    >
      {children}
    </ErrorBoundary>
  );

  const shown = viewKey(view);
  const focus = useFocusInPanes(`${shown} ${version}`);
  const clicks = useDoubleClicks(shown);
  const screen = screenOf(view, ways, facts);
  const opponent = opponentOf(view);
  return (
    <ArtContext value={facts.art}>
      <div className="window">
        <Rail
          key={`rail-${version}`}
          current={railScreen(view)}
          capture={facts.capture}
          fixture={facts.info?.dataSource === 'fixture'}
          cosmo={facts.cosmoSection}
          onNavigate={ways.navigate}
        />
        <main key={version} {...focus} {...clicks}>
          {facts.drift?.active && view.screen !== 'diagnostics' && <DriftBanner drift={facts.drift} />}
          {keepsHistory(view) && (
            <Pane hidden={view.screen !== 'history'}>
              {contained(
                <HistoryScreen
                  onOpen={ways.openMatch}
                  onCapture={isCapturing(facts.capture) ? null : startCapture}
                  onFirstData={onFirstData}
                  captureImport={captureImport}
                />,
              )}
            </Pane>
          )}
          {keepsOpponents(view) && (
            <Pane hidden={view.screen !== 'opponents'}>
              {contained(
                <OpponentsScreen visible={view.screen === 'opponents'} onOpen={ways.openOpponent} />,
              )}
            </Pane>
          )}
          {opponent !== null && (
            <Pane key={opponent} hidden={view.screen !== 'opponent'}>
              {contained(
                <OpponentScreen pseudonym={opponent} onBack={ways.back} onOpenMatch={ways.openMatch} />,
              )}
            </Pane>
          )}
          {keepsCosmoAttempts(view) && (
            <Pane hidden={view.screen !== 'cosmo-attempts'}>
              <CosmoBoundary>
                <AttemptsScreen onOpen={ways.openCosmoAttempt} />
              </CosmoBoundary>
            </Pane>
          )}
          {screen !== null && (
            <Pane key={shown}>
              {isCosmoView(view) ? <CosmoBoundary>{screen}</CosmoBoundary> : contained(screen)}
            </Pane>
          )}
        </main>
        <Toasts toasts={toasts} />
      </div>
      <TipLayer key={`tips-${version}`} />
    </ArtContext>
  );
}

/** One screen's place: it scrolls by itself, so that each keeps its own position. */
function Pane({ hidden = false, children }: { hidden?: boolean; children: ReactNode }) {
  return (
    <div className="pane" hidden={hidden} tabIndex={-1}>
      {children}
    </div>
  );
}
