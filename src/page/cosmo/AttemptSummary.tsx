// The result of an attempt: its score, compared with the best one, both sides at the end, and what was kept of it.
import type { CosmoAttemptDetail, CosmoCheck } from '@orvane/shared';
import { formatDuration, formatInteger, formatList, formatSigned, formatWhen } from '../kit/formatters.ts';
import { Facts, Notice, Section } from '../kit/layout.tsx';
import { englishNode, t } from '../kit/messages.tsx';
import { Readout, Readouts } from '../kit/readouts.tsx';
import { gameText, term } from '../kit/terms.ts';
import { OpenScore, OutcomeChip, ScoreText } from './pieces.tsx';
import { UnitEndTable } from './UnitEndTable.tsx';
import { count, formatScore, formatShare, scored, WHOLE } from './words.ts';

/**
 * Lays out an attempt that is already loaded; nothing is fetched here. Two conditions run through
 * the parts: a given-up attempt has no damage share and so no bar, and an attempt with an unknown
 * EX stage is not compared with a best one. Values that are not known show the common text for an
 * empty cell, not a zero. Shares are whole-number parts of `WHOLE`, and become percentages or
 * points only where they are shown.
 */
interface AttemptSummaryProps {
  attempt: CosmoAttemptDetail;
  onOpen(battleUid: string): void;
}

export function AttemptSummary({ attempt, onOpen }: AttemptSummaryProps) {
  // The units of both sides come in one list. Side A fills the party's table and side B the
  // boss's, so the two filters below must stay in step with the `side` props.
  const { checks, units, exStage } = attempt;
  const failed = failedChecks(checks);
  return (
    <>
      {failed.length > 0 && (
        <Notice tone="warn">
          {t('cosmo.checks.failed', { n: failed.length, names: formatList(failed, 'plain') })}
        </Notice>
      )}
      <Section title={t('cosmo.section.facts')}>
        <AttemptFacts attempt={attempt} />
      </Section>
      {/* Attempts are compared within an EX stage, so the stage has to be known. */}
      {exStage !== null && (
        <Section title={t('cosmo.section.best')}>
          <BestHere attempt={attempt} onOpen={onOpen} />
        </Section>
      )}
      <Section
        title={t('cosmo.section.party')}
        aside={<span className="small dim">{t('cosmo.units.asCounted')}</span>}
      >
        <UnitEndTable units={units.filter(({ side }) => side === 'A')} side="A" />
      </Section>
      <Section title={t('cosmo.section.boss')}>
        <UnitEndTable units={units.filter(({ side }) => side === 'B')} side="B" />
      </Section>
      <Section title={t('cosmo.section.capture')}>
        <CaptureFacts attempt={attempt} />
      </Section>
    </>
  );
}

/**
 * Only an exact false counts as failed. Null is neither passed nor failed and raises no warning: {
 * a: true, b: null, c: false } gives ['c']. The names are the bare keys of the record.
 */
function failedChecks(checks: Record<CosmoCheck, boolean | null>): string[] {
  return Object.entries(checks)
    .filter(([, passed]) => passed === false)
    .map(([name]) => name);
}

/**
 * The turn limit is told only if both the turns and the limit are known; otherwise the turns stand
 * alone. A duration needs both the start and the end. If this attempt is itself the best one, the
 * bar gets no mark, as the mark would lie on its own edge.
 */
function AttemptFacts({ attempt }: { attempt: CosmoAttemptDetail }) {
  const { battleUid, gaveUp, turns, turnLimit, bossTurns, startedAt, endedAt, record } = attempt;
  const none = t('cosmo.cell.none');
  // Null for a given-up attempt even if a share was stored. This empties the readout and removes
  // the bar in one step.
  const share = gaveUp ? null : attempt.damageShareBp;
  // The same rule as for the section with the best attempt: without an EX stage there is nothing
  // to compare with, so the bar has no mark.
  const best = attempt.exStage === null ? null : attempt.best;
  return (
    <div className="attempt-summary__score">
      <Readouts>
        <Readout label={<span {...gameText('SI_RAID_POINT')}>{term('SI_RAID_POINT')}</span>} size="hero">
          <ScoreText row={attempt} />
        </Readout>
        <Readout label={t('cosmo.fact.share')}>{share === null ? none : formatShare(share)}</Readout>
        <Readout label={t('cosmo.fact.turns')}>
          {turns !== null && turnLimit !== null
            ? t('cosmo.fact.turnsOfLimit', { turns: formatInteger(turns), limit: formatInteger(turnLimit) })
            : count(turns)}
        </Readout>
        <Readout label={t('cosmo.fact.bossTurns')}>{count(bossTurns)}</Readout>
        <Readout label={t('cosmo.fact.duration')}>
          {startedAt === null || endedAt === null ? none : formatDuration(startedAt, endedAt)}
        </Readout>
        <Readout label={t('cosmo.fact.outcome')}>
          <OutcomeChip outcome={attempt.outcome} />
        </Readout>
        <Readout label={<span {...gameText('SI_BEST_RECORD')}>{term('SI_BEST_RECORD')}</span>}>
          {recordText(record)}
        </Readout>
      </Readouts>
      {share !== null && (
        <TugOfWar share={share} best={best?.battleUid === battleUid ? null : (best?.damageShareBp ?? null)} />
      )}
    </div>
  );
}

/**
 * A record without a score counts as no record. A score whose EX stage is unknown is shown without
 * a stage.
 */
function recordText(record: CosmoAttemptDetail['record']): string {
  if (record === null || record.score === null) return t('cosmo.cell.none');
  const score = formatScore(record.score);
  return record.exStage === null
    ? score
    : t('cosmo.fact.record', { score, ex: formatInteger(record.exStage) });
}

/** A bar with the part of the boss's health that was taken, and the part that is left. */
function TugOfWar({ share, best }: { share: number; best: number | null }) {
  // The flex weights are the bare shares, so the widths need no percentages: a share of a quarter
  // of `WHOLE` gives weights of 1 to 3. A side with nothing in it is left out. The mark is placed
  // in percent: a best of three quarters stands at 75% and gets `data-end`, while one exactly in
  // the middle does not. `|| undefined` is needed because React would write a false data attribute
  // as the text "false". The bar is hidden from screen readers; the share is also a readout above
  // it.
  return (
    <div className="tug" aria-hidden="true">
      {share > 0 && <i data-side="self" style={{ flex: share }} />}
      {share < WHOLE && <i data-side="opponent" style={{ flex: WHOLE - share }} />}
      {best !== null && (
        <b data-end={best > WHOLE / 2 || undefined} style={{ left: `${(best / WHOLE) * 100}%` }}>
          <span>{t('cosmo.best.score')}</span>
        </b>
      )}
    </div>
  );
}

/**
 * Ends early if there is no best attempt or if this is the one, so the differences below are
 * always between two different attempts. The caller renders it only if the EX stage is known.
 */
function BestHere({ attempt, onOpen }: AttemptSummaryProps) {
  const { best, battleUid, damageShareBp, turns } = attempt;
  if (best === null) return <p className="mute">{t('cosmo.best.none')}</p>;
  if (best.battleUid === battleUid) return <p>{t('cosmo.best.this')}</p>;
  // Without a score of its own the attempt shows only the best score, with no differences. Each
  // difference is this attempt minus the best: 1200 against 1500 gives -300, and 8 turns against
  // 10 give -2, which means fewer turns. Shares are divided by 100 to get points, so 6250 against
  // 5800 gives 4.5. Share and turns also need a value on both sides.
  const compares = scored(attempt);
  return (
    <div className="attempt-best">
      <Readouts>
        <Readout label={t('cosmo.best.score')}>
          <OpenScore best={best} onOpen={onOpen} />
        </Readout>
        {compares && (
          <Readout label={t('cosmo.best.scoreDiff')}>{formatSigned(attempt.score - best.score)}</Readout>
        )}
        {compares && damageShareBp !== null && best.damageShareBp !== null && (
          <Readout label={t('cosmo.best.shareDiff')}>
            {t('cosmo.best.points', {
              points: formatSigned((damageShareBp - best.damageShareBp) / 100, { decimals: 2 }),
            })}
          </Readout>
        )}
        {compares && turns !== null && best.turns !== null && (
          <Readout label={t('cosmo.best.turnsDiff')}>{formatSigned(turns - best.turns)}</Readout>
        )}
      </Readouts>
    </div>
  );
}

/**
 * Once the frames are pruned, the time of pruning takes the place of their number. The status
 * becomes part of a message key, so a new status needs a message of its own.
 */
function CaptureFacts({ attempt }: { attempt: CosmoAttemptDetail }) {
  const {
    status,
    frames,
    framesPrunedAt,
    undecodableFrames,
    unknownIds,
    warnings,
    schemaVersion,
    importedAt,
  } = attempt;
  const none = t('cosmo.cell.none');
  return (
    <Facts
      columns={2}
      rows={[
        [t('cosmo.capture.status'), t(`cosmo.capture.status.${status}`)],
        [
          t('cosmo.capture.frames'),
          framesPrunedAt === null
            ? formatInteger(frames)
            : t('cosmo.capture.framesPruned', { when: formatWhen(framesPrunedAt) }),
        ],
        [t('cosmo.capture.undecodable'), formatInteger(undecodableFrames)],
        [t('cosmo.capture.unknownIds'), formatInteger(unknownIds)],
        [
          t('cosmo.capture.warnings'),
          warnings.length === 0 ? none : englishNode(formatList(warnings, 'plain')),
        ],
        [t('cosmo.capture.schema'), schemaVersion === null ? none : englishNode(schemaVersion)],
        [t('cosmo.capture.recorded'), formatWhen(importedAt)],
      ]}
    />
  );
}
