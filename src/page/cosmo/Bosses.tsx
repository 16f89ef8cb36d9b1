// The bosses of the Cosmo Gate, and how far the player has come against each.
import type { CosmoBossSummary } from '@orvane/shared';
import { FigureCell } from '../kit/cells.tsx';
import { Button } from '../kit/controls.tsx';
import { formatFixed, formatInteger, timeAgo } from '../kit/formatters.ts';
import { Empty, Notice, ScreenHeader, Section, useNow } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { SortHeader } from '../kit/SortHeaders.tsx';
import { type SortColumn, sortRows, useTableSort } from '../kit/sorting.ts';
import { Table } from '../kit/Table.tsx';
import { gameText, term } from '../kit/terms.ts';
import { tipProps } from '../kit/tips.ts';
import { Face, LocalOnlyLine, UnavailableNotice } from './pieces.tsx';
import { bossLabel, exText, formatScore, formatShare, memberName, seasonLabel } from './words.ts';
import './Bosses.css';

type BestsRow = CosmoBossSummary['bests'][number];

export interface BossesScreenProps {
  onOpen(battleUid: string): void;
  onSettings(): void;
}

async function loadBosses() {
  const { cosmo } = orvane();
  const [bosses, health, settings] = await Promise.all([
    cosmo.bosses(),
    cosmo.health(),
    cosmo.settings.get(),
  ]);
  return { bosses, health, settings };
}

export function BossesScreen({ onOpen, onSettings }: BossesScreenProps) {
  const { data, error, reload } = useAsync(loadBosses, 'cosmo-bosses');
  useIpcEvent('cosmo:changed', reload);
  const now = useNow();
  return (
    <>
      <ScreenHeader title={t('common.screen.cosmo-bosses')}>
        {data === null
          ? t('cosmo.loading')
          : t('cosmo.bosses.summary', {
              bosses: data.bosses.length,
              attempts: data.bosses.reduce((sum, { attempts }) => sum + attempts, 0),
            })}
      </ScreenHeader>
      <LocalOnlyLine />
      {error !== null && <Notice tone="error">{t('cosmo.loadFailed', { error })}</Notice>}
      {data !== null && <UnavailableNotice health={data.health} />}
      {data?.health.available && data.bosses.length === 0 && (
        <Empty title={t('cosmo.empty.title')}>
          {data.settings.recording ? (
            t('cosmo.empty.recording')
          ) : (
            <>
              {`${t('cosmo.empty.notRecording')} `}
              <Button look="text" onClick={onSettings}>
                {t('cosmo.empty.openSettings')}
              </Button>
            </>
          )}
        </Empty>
      )}
      {data?.bosses.map((entry) => (
        <BossBlock key={`${entry.mode} ${entry.raidGroup}`} entry={entry} now={now} onOpen={onOpen} />
      ))}
    </>
  );
}

interface BossBlockProps extends Pick<BossesScreenProps, 'onOpen'> {
  entry: CosmoBossSummary;
  now: number;
}

function BossBlock({ entry, now, onOpen }: BossBlockProps) {
  const { attempts, bests, lastAt } = entry;
  const scored = bests.reduce((sum, row) => sum + row.scored, 0);
  return (
    <Section
      title={<BossTitle entry={entry} />}
      aside={
        <span className="small mute">
          {t('cosmo.boss.summary', { attempts, scored, when: timeAgo(lastAt, now) })}
        </span>
      }
    >
      <BestRecord record={entry.record} now={now} />
      <BestsTable rows={bests} now={now} onOpen={onOpen} />
    </Section>
  );
}

function BossTitle({ entry: { boss, raidGroup, season } }: { entry: CosmoBossSummary }) {
  const name = bossLabel(boss, raidGroup);
  const named = boss !== null && boss.name !== null;
  const body =
    season === null && raidGroup !== null ? t('cosmo.boss.unlisted', { id: String(raidGroup) }) : null;
  const label = seasonLabel(season);
  return (
    <span className="boss-title">
      <Face unit={boss ?? { templateId: null, name: null, portrait: null }} side="opponent" size={42} />
      <span
        className={named ? undefined : 'tone'}
        data-tone={named ? undefined : 'hold'}
        {...(named ? gameText() : {})}
        {...(body !== null && tipProps({ title: name, body }))}
      >
        {name}
      </span>
      {season !== null && label !== null && (
        <span className="boss-title__season mute" data-season={season.id}>
          {label}
        </span>
      )}
    </span>
  );
}

function BestRecord({ record, now }: Pick<CosmoBossSummary, 'record'> & { now: number }) {
  const title = term('SI_BEST_RECORD');
  return (
    <div className="boss-record">
      <span className="small mute" {...gameText('SI_BEST_RECORD')}>
        {title}
      </span>
      {record === null || record.score === null ? (
        <span className="dim">{t('cosmo.record.none')}</span>
      ) : (
        <div className="boss-record__line" data-record={record.source}>
          <span className="boss-record__score">{formatScore(record.score)}</span>
          <span>{exText(record.exStage)}</span>
          <span className="boss-record__team">
            {record.team.map((unit, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the team never changes its order
              <span key={at} {...tipProps({ title: memberName(unit) })}>
                <Face unit={unit} side="self" size={30} />
              </span>
            ))}
          </span>
          <span className="small dim" {...tipProps({ title, body: t('cosmo.record.asSent.tip') })}>
            {t(record.source === 'info' ? 'cosmo.record.seenInfo' : 'cosmo.record.seenAttempt', {
              when: timeAgo(record.seenAt, now),
            })}
          </span>
        </div>
      )}
    </div>
  );
}

const COLUMNS: readonly SortColumn<BestsRow>[] = [
  { key: 'step', value: ({ step }) => step, first: 'asc' },
  { key: 'ex', value: ({ exStage }) => exStage, first: 'desc' },
  { key: 'best', value: ({ best }) => best?.score ?? null, first: 'desc' },
  { key: 'share', value: ({ best }) => best?.damageShareBp ?? null, first: 'desc' },
  { key: 'attempts', value: ({ attempts }) => attempts, first: 'desc' },
  { key: 'scored', value: ({ scored }) => scored, first: 'desc' },
  { key: 'gaveUp', value: ({ gaveUp }) => gaveUp, first: 'desc' },
  { key: 'medianGiveUp', value: ({ medianGiveUpTurn }) => medianGiveUpTurn, first: 'desc' },
  { key: 'last', value: ({ lastAt }) => (lastAt === null ? null : Date.parse(lastAt)), first: 'desc' },
];

const HEADS = {
  step: 'cosmo.bests.col.step',
  ex: 'cosmo.bests.col.ex',
  best: 'cosmo.bests.col.best',
  share: 'cosmo.bests.col.share',
  attempts: 'cosmo.bests.col.attempts',
  scored: 'cosmo.bests.col.scored',
  gaveUp: 'cosmo.bests.col.gaveUp',
  medianGiveUp: 'cosmo.bests.col.medianGiveUp',
  last: 'cosmo.bests.col.last',
} as const;

interface BestsTableProps extends Pick<BossBlockProps, 'now' | 'onOpen'> {
  rows: readonly BestsRow[];
}

function BestsTable({ rows, now, onOpen }: BestsTableProps) {
  const sorting = useTableSort()('bests');
  const none = t('cosmo.cell.none');
  return (
    <Table name="cosmo-bests">
      <thead>
        <tr>
          {COLUMNS.map((column) => (
            <SortHeader
              key={column.key}
              column={column}
              label={t(HEADS[column.key as keyof typeof HEADS])}
              sorting={sorting}
              className={column.key === 'step' ? undefined : 'num'}
            />
          ))}
        </tr>
      </thead>
      <tbody>
        {sortRows(rows, COLUMNS, sorting.sort).map((row) => {
          const { step, exStage, best, attempts, scored, gaveUp, medianGiveUpTurn: median, lastAt } = row;
          const share = best?.damageShareBp ?? null;
          return (
            <tr key={`${step} ${exStage}`}>
              <td>{step === null ? t('cosmo.step.unknown') : formatInteger(step)}</td>
              <FigureCell>{exStage === null ? t('cosmo.ex.unknown') : formatInteger(exStage)}</FigureCell>
              <FigureCell strong={best !== null} empty={best === null}>
                {best === null ? none : <OpenBest best={best} onOpen={onOpen} />}
              </FigureCell>
              <FigureCell empty={share === null}>{share === null ? none : formatShare(share)}</FigureCell>
              <FigureCell>{formatInteger(attempts)}</FigureCell>
              <FigureCell empty={scored === 0}>{formatInteger(scored)}</FigureCell>
              <FigureCell empty={gaveUp === 0}>{formatInteger(gaveUp)}</FigureCell>
              <FigureCell empty={median === null}>{median === null ? none : medianText(median)}</FigureCell>
              <td className="num mute">{timeAgo(lastAt, now)}</td>
            </tr>
          );
        })}
      </tbody>
    </Table>
  );
}

function OpenBest({
  best,
  onOpen,
}: Pick<BestsTableProps, 'onOpen'> & { best: NonNullable<BestsRow['best']> }) {
  const score = formatScore(best.score);
  return (
    <Button look="text" aria-label={t('cosmo.bests.open', { score })} onClick={() => onOpen(best.battleUid)}>
      {score}
    </Button>
  );
}

function medianText(median: number): string {
  return Number.isInteger(median) ? formatInteger(median) : formatFixed(median, 1);
}
