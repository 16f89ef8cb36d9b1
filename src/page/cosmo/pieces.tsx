// What the Cosmo Gate screens share: outcomes, scores, faces, and where all of it is kept.
import {
  type AttemptOutcome,
  type BestAttempt,
  type CosmoAttemptRow,
  type CosmoHealth,
  isPassing,
  type SideName,
} from '@orvane/shared';
import { Chip } from '../kit/Chip.tsx';
import { Button } from '../kit/controls.tsx';
import { Notice } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { gameText } from '../kit/terms.ts';
import { tipProps } from '../kit/tips.ts';
import { Portrait } from '../kit/units.tsx';
import { formatScore, memberName, outcomeLabel, UNKNOWN_FACE } from './words.ts';
import './pieces.css';

const OUTCOME_TONE = {
  cleared: 'victory',
  'gave-up': 'mute',
  unknown: 'mute',
  'turn-limit': 'ink',
  wiped: 'ink',
  ended: 'ink',
} as const;

export function OutcomeChip({ outcome }: { outcome: AttemptOutcome }) {
  return (
    <span data-outcome={outcome}>
      <Chip look="line" tone={OUTCOME_TONE[outcome]}>
        {outcomeLabel(outcome)}
      </Chip>
    </span>
  );
}

/** Says that an attempt was not captured from start to end. */
export function CosmoStatusBadge({ status }: Pick<CosmoAttemptRow, 'status'>) {
  if (status === 'complete') return null;
  return (
    <Chip look="line" tone="mute">
      {t(`cosmo.status.${status}`)}
    </Chip>
  );
}

export function LocalOnlyLine() {
  return (
    <p className="local-only small dim" data-local-only="">
      {t('cosmo.localOnly')}
    </p>
  );
}

export function ScoreText({ row }: { row: Pick<CosmoAttemptRow, 'gaveUp' | 'score'> }) {
  if (row.gaveUp) return <span className="mute">{outcomeLabel('gave-up')}</span>;
  if (row.score === null)
    return (
      <span className="tone" data-tone="hold">
        {t('cosmo.score.unknown')}
      </span>
    );
  return <span className="strong">{formatScore(row.score)}</span>;
}

interface OpenScoreProps {
  best: BestAttempt;
  onOpen(battleUid: string): void;
}

/** A score that opens its attempt when clicked. */
export function OpenScore({ best, onOpen }: OpenScoreProps) {
  const score = formatScore(best.score);
  return (
    <Button
      look="text"
      className="open-score"
      aria-label={t('cosmo.bests.open', { score })}
      onClick={() => onOpen(best.battleUid)}
    >
      {score}
    </Button>
  );
}

interface FaceProps {
  unit: { templateId: number | null; name: string | null; portrait: string | null };
  side: SideName;
  size: number;
  /** Fallen at the end. */
  down?: boolean;
}

/** A unit's picture, or a question mark for an unknown unit. */
export function Face({ unit, side, size, down }: FaceProps) {
  const { templateId, name, portrait } = unit;
  return (
    <span className="plate" data-side={side} data-down={down || undefined} style={{ '--plate': `${size}px` }}>
      <Portrait
        src={portrait}
        name={templateId === null ? UNKNOWN_FACE : name}
        templateId={templateId ?? 0}
      />
    </span>
  );
}

export function PartyFaces({ party }: Pick<CosmoAttemptRow, 'party'>) {
  if (party.length === 0) return <span className="dim">{t('cosmo.party.none')}</span>;
  return (
    <ul className="party" aria-label={t('cosmo.party.aria')}>
      {party.map((member, at) => {
        const name = memberName(member);
        const leader = member.leader === true;
        return (
          <li
            // biome-ignore lint/suspicious/noArrayIndexKey: an unknown unit may stand in a party twice
            key={at}
            {...tipProps({ title: name, meta: [leader && t('cosmo.party.leader')] })}
          >
            <Face unit={member} side="self" size={30} />
            <span className="spoken" {...(member.name !== null && gameText())}>
              {name}
            </span>
            {leader && (
              <span className="party__leader" role="img" aria-label={t('cosmo.party.leader')}>
                {t('cosmo.party.leaderMark')}
              </span>
            )}
          </li>
        );
      })}
    </ul>
  );
}

/** Says why attempts cannot be read or kept. Draws nothing if they can. */
export function UnavailableNotice({ health: { available, failure } }: { health: CosmoHealth }) {
  if (isPassing(failure)) {
    return (
      <Notice tone="warn">
        <p>
          {t(available ? 'cosmo.unavailable.unwritten' : 'cosmo.unavailable.passing', {
            reason: t(`error.reason.${failure}`),
          })}
        </p>
        <p className="mute">{t('cosmo.unavailable.passing.help')}</p>
      </Notice>
    );
  }
  if (available) return null;
  // `failure` is null if this run of Orvane has no store for attempts at all.
  return (
    <Notice tone="warn">
      <p>{t('cosmo.unavailable.title')}</p>
      <p className="mute">
        {t(failure === null ? 'cosmo.unavailable.noStore' : `cosmo.unavailable.reason.${failure}`)}
      </p>
    </Notice>
  );
}
