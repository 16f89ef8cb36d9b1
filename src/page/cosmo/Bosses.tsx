// The bosses of the Cosmo Gate, and how far the player has come against each.
import type { CosmoBossSummary, CosmoStageLine } from '@orvane/shared';
import { Bar } from '../kit/bars.tsx';
import { Button } from '../kit/controls.tsx';
import { formatFixed, formatInteger, timeAgo } from '../kit/formatters.ts';
import { GhostTable } from '../kit/Ghost.tsx';
import { Empty, Notice, ScreenHeader, Section, useNow } from '../kit/layout.tsx';
import { SortedTable, type TableColumn } from '../kit/lists/ColumnTable.tsx';
import { countColumn, NoFigure } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { gameText, term } from '../kit/terms.ts';
import { tipItem, tipProps, tipStop } from '../kit/tips.ts';
import { Face, LocalOnlyLine, OpenScore, UnavailableNotice } from './pieces.tsx';
import { bossLabel, exText, formatScore, formatShare, memberName, seasonLabel, WHOLE } from './words.ts';
import './Bosses.css';

/**
 * Loads the bosses, the health of the records and the settings as one result, and shows a section
 * for each boss with its record and a table of its stages. Health decides whether an empty list
 * may be called empty; the settings only choose the words for that case. A change event loads
 * everything again. One `now` is passed down to all parts, so that every "time ago" on the screen
 * counts from the same moment. A score in a table leads to its attempt through `onOpen`.
 */
interface BossesScreenProps {
  onOpen(battleUid: string): void;
  onSettings(): void;
}

async function loadBosses() {
  const { cosmo } = orvane();
  // All three or none: if one request fails, the screen shows the error and not bosses without
  // their health.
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
  // The loading text shows only while there is neither data nor an error. If the records are not
  // available the summary is false, which React renders as nothing, so no count of zero is
  // claimed. The key of a block joins mode and raidGroup, as the pair tells the entries apart; a
  // null raidGroup simply becomes the word "null" in it.
  return (
    <>
      <ScreenHeader title={t('common.screen.cosmo-bosses')}>
        {data === null
          ? error === null && t('cosmo.loading')
          : data.health.available &&
            t('cosmo.bosses.summary', {
              bosses: data.bosses.length,
              attempts: data.bosses.reduce((sum, { attempts }) => sum + attempts, 0),
            })}
      </ScreenHeader>
      <LocalOnlyLine />
      {error !== null && <Notice tone="error">{t('cosmo.loadFailed', { error })}</Notice>}
      {data !== null && <UnavailableNotice health={data.health} />}
      {data?.health.available && data.bosses.length === 0 && (
        <Empty title={t('cosmo.empty.title')} shape={<GhostTable side="opponent" />}>
          {data.settings.recording ? (
            t('cosmo.empty.recording')
          ) : (
            <>
              {/* The space before the button is needed in every language, also in Chinese and Japanese. */}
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
  // The entry has a total of attempts but the scored ones are counted by stage, so they are added
  // up here: stages with 4 and 2 give 6. No stages give 0.
  const scored = bests.reduce((sum, row) => sum + row.scored, 0);
  return (
    <Section
      title={<BossTitle entry={entry} />}
      aside={
        <span className="small mute">
          {t('cosmo.boss.summary', { attempts, scored: formatInteger(scored), when: timeAgo(lastAt, now) })}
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
  // A boss may be known but have no name. Only a real name is marked as text of the game; a
  // substitute label gets a tone instead.
  const named = boss !== null && boss.name !== null;
  // The tip explains a boss that has an id but no season. Without a raidGroup there is no id to
  // tell, so there is no tip either.
  const body =
    season === null && raidGroup !== null ? t('cosmo.boss.unlisted', { id: String(raidGroup) }) : null;
  // An unknown boss still gets a face, made from a unit whose fields are all null, so the title
  // keeps its layout.
  return (
    <span className="boss-title">
      <Face unit={boss ?? { templateId: null, name: null, portrait: null }} side="opponent" size={42} />
      <span
        {...(named ? gameText() : { className: 'tone', 'data-tone': 'hold' })}
        {...(body !== null && tipStop({ title: name, body }))}
      >
        {name}
      </span>
      {season !== null && (
        <span className="boss-title__season mute" data-season={season.id}>
          {seasonLabel(season)}
        </span>
      )}
    </span>
  );
}

/**
 * A record without a score is treated like no record, so its team and time are not shown either.
 * The source only chooses the wording of when it was seen.
 */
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
        <div className="boss-record__line" data-record={record.source} data-tips="">
          <span className="boss-record__score">{formatScore(record.score)}</span>
          <span>{exText(record.exStage)}</span>
          <span className="boss-record__team">
            {record.team.map((unit, at) => {
              // The name serves both as the label for screen readers and as the title of the tip,
              // so the two cannot differ.
              const name = memberName(unit);
              return (
                // biome-ignore lint/suspicious/noArrayIndexKey: the team never changes its order
                <span key={at} role="img" aria-label={name} {...tipProps({ title: name })}>
                  <Face unit={unit} side="self" size={30} />
                </span>
              );
            })}
          </span>
          <span className="small dim" {...tipItem({ title, body: t('cosmo.record.asSent.tip') })}>
            {t(record.source === 'info' ? 'cosmo.record.seenInfo' : 'cosmo.record.seenAttempt', {
              when: timeAgo(record.seenAt, now),
            })}
          </span>
        </div>
      )}
    </div>
  );
}

interface BestsTableProps extends Pick<BossBlockProps, 'now' | 'onOpen'> {
  rows: readonly CosmoStageLine[];
}

/**
 * Step and EX stage together identify a line. Unknown ones become the word "null" in the key, so
 * there may be only one line for each pair, also for the pair of two unknowns.
 */
function BestsTable({ rows, now, onOpen }: BestsTableProps) {
  return (
    <SortedTable
      name="cosmo-bests"
      columns={bestsColumns(now, onOpen)}
      rows={rows}
      rowKey={({ step, exStage }) => `${step} ${exStage}`}
    />
  );
}

/**
 * `value` gives the bare number, or null if there is none, while `cell` gives what is shown.
 * `state` marks a cell as empty and has to use the same condition as the cell beside it. The
 * columns are built anew with each render, as their cells hold on to `now` and `onOpen`.
 */
function bestsColumns(now: number, onOpen: BossBlockProps['onOpen']): TableColumn<CosmoStageLine>[] {
  const none = t('cosmo.cell.none');
  return [
    {
      key: 'step',
      label: t('cosmo.bests.col.step'),
      words: true,
      first: 'asc',
      value: ({ step }) => step,
      cell: ({ step }) =>
        step === null ? <NoFigure>{t('cosmo.step.unknown')}</NoFigure> : formatInteger(step),
    },
    {
      key: 'ex',
      label: t('cosmo.bests.col.ex'),
      value: ({ exStage }) => exStage,
      cell: ({ exStage }) =>
        exStage === null ? <NoFigure>{t('cosmo.ex.unknown')}</NoFigure> : formatInteger(exStage),
    },
    {
      key: 'best',
      label: t('cosmo.bests.col.best'),
      strong: true,
      value: ({ best }) => best?.score ?? null,
      cell: ({ best }) => (best === null ? none : <OpenScore best={best} onOpen={onOpen} />),
      state: ({ best }) => (best === null ? 'empty' : null),
    },
    {
      key: 'share',
      label: t('cosmo.bests.col.share'),
      value: shareOf,
      // The bar takes a fraction and the text the share itself: half of `WHOLE` fills the bar to
      // 0.5.
      cell(row) {
        const share = shareOf(row);
        if (share === null) return none;
        return (
          <span className="damage" data-side="self">
            <Bar value={share / WHOLE} />
            {formatShare(share)}
          </span>
        );
      },
      state: (row) => (shareOf(row) === null ? 'empty' : null),
    },
    countColumn('attempts', t('cosmo.bests.col.attempts'), ({ attempts }) => attempts),
    countColumn('scored', t('cosmo.bests.col.scored'), ({ scored }) => scored),
    countColumn('gaveUp', t('cosmo.bests.col.gaveUp'), ({ gaveUp }) => gaveUp),
    {
      key: 'medianGiveUp',
      label: t('cosmo.bests.col.medianGiveUp'),
      // The bare median, not its rounded text, so that 3.5 stays between 3 and 4.
      value: ({ medianGiveUpTurn }) => medianGiveUpTurn,
      cell: ({ medianGiveUpTurn: median }) => (median === null ? none : medianText(median)),
      state: ({ medianGiveUpTurn }) => (medianGiveUpTurn === null ? 'empty' : null),
    },
    {
      key: 'last',
      label: t('cosmo.bests.col.last'),
      // The cell shows a relative time in words, which has no useful order. The parsed time in
      // milliseconds has one, and a missing time stays null.
      value: ({ lastAt }) => (lastAt === null ? null : Date.parse(lastAt)),
      cell: ({ lastAt }) => <span className="small mute">{timeAgo(lastAt, now)}</span>,
    },
  ];
}

/**
 * Null if there is no best attempt, and also if the best one has no share. Value, cell and state
 * of the column all use it, so they agree on what is empty.
 */
const shareOf = ({ best }: CosmoStageLine) => best?.damageShareBp ?? null;

/**
 * The median of an even number of attempts can fall between two turns: 3 and 4 give 3.5, shown
 * with one decimal. A whole median such as 4 is shown without one.
 */
function medianText(median: number): string {
  return Number.isInteger(median) ? formatInteger(median) : formatFixed(median, 1);
}
