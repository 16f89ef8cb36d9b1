// The column at the left of the window: the screens by section, and the state of the capture.
import { APP_NAME, activeLocale, type CaptureStatus, isUiLocale, UI_LOCALE_STATUS } from '@orvane/shared';
import { captureStateLabel, lastHeardText, type ShownCaptureState, shownCaptureState } from './labels.ts';
import { t } from './messages.tsx';
import { GROUPS, type RailScreen } from './rail-screens.ts';
import { term } from './terms.ts';
import './Rail.css';

type RailGroup = (typeof GROUPS)[number]['group'];

interface RailProps {
  /** The screen to mark as the one shown. */
  current: RailScreen;
  capture: CaptureStatus | null;
  /** Whether the window shows sample data. */
  fixture: boolean;
  /** Whether the Cosmo Gate section is shown. */
  cosmo: boolean;
  onNavigate(screen: RailScreen): void;
}

/** The heading of a group of screens. The Cosmo Gate's is a game term. */
function groupHeading(group: RailGroup): string {
  return group === 'cosmo' ? term('SI_COSMO_GATE') : t(`nav.group.${group}`);
}

/** Whether the player reads a translation that nobody has reviewed. */
function unreviewedWords(): boolean {
  const { ui } = activeLocale();
  return isUiLocale(ui) && UI_LOCALE_STATUS[ui] !== 'released';
}

const TONES: Readonly<Record<ShownCaptureState, string>> = {
  capturing: 'live',
  listening: 'hold',
  failed: 'defeat',
  idle: 'dim',
  unavailable: 'dim',
  starting: 'hold',
  restarting: 'hold',
  stopping: 'hold',
};

export function Rail({ current, capture, fixture, cosmo, onNavigate }: RailProps) {
  const state = capture === null ? 'unavailable' : shownCaptureState(capture);
  const adapter = capture?.state === 'capturing' ? (capture.interfaceName ?? capture.interfaceId) : null;
  const waiting = capture?.counters.matchesWaiting ?? 0;
  return (
    <nav className="rail" data-rail="" aria-label={t('nav.screens.aria')}>
      <p className="rail__name" data-verbatim="">
        {APP_NAME}
      </p>
      {GROUPS.filter(({ group }) => group !== 'cosmo' || cosmo).map(({ group, screens }) => (
        <div key={group} className="rail__group">
          <h2>{groupHeading(group)}</h2>
          {screens.map((screen) => (
            <button
              key={screen}
              type="button"
              data-screen={screen}
              aria-current={screen === current ? 'page' : undefined}
              onClick={() => onNavigate(screen)}
            >
              {t(`common.screen.${screen}`)}
            </button>
          ))}
        </div>
      ))}
      <div className="rail__foot">
        {fixture && <p>{t('nav.fixture')}</p>}
        {unreviewedWords() && <p>{t('nav.preview')}</p>}
        <button
          type="button"
          className="rail__capture"
          aria-live="polite"
          data-tone={TONES[state]}
          onClick={() => onNavigate('capture')}
        >
          <span className="rail__dot" aria-hidden="true" />
          <span>{captureStateLabel(state)}</span>
          {capture !== null && state === 'listening' && (
            <span className="rail__note">{lastHeardText(capture)}</span>
          )}
          {adapter !== null && (
            <span className="rail__note rail__adapter" data-verbatim="">
              {adapter}
            </span>
          )}
          {waiting > 0 && (
            <span className="rail__note tone" data-tone="hold">
              {t('nav.waiting', { n: waiting })}
            </span>
          )}
        </button>
      </div>
    </nav>
  );
}
