// All kept attempts, newest first, one sitting after the other.
import type {
  AttemptOutcome,
  CosmoAttemptRow,
  CosmoAttemptsRequest,
  CosmoBossSummary,
  CosmoHealth,
} from '@orvane/shared';
import { useRef, useState } from 'react';
import { Field, Select } from '../kit/controls.tsx';
import { formatClock, formatDay, formatInteger, formatSpan } from '../kit/formatters.ts';
import { GhostTable } from '../kit/Ghost.tsx';
import { Empty, Notice, ScreenHeader, useNow } from '../kit/layout.tsx';
import { OlderRows } from '../kit/lists/OlderRows.tsx';
import { usePagedRows } from '../kit/lists/paged-rows.ts';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { AttemptRow } from './AttemptRow.tsx';
import { LocalOnlyLine, UnavailableNotice } from './pieces.tsx';
import { foldGiveUps, type Sitting, sittings } from './sittings.ts';
import {
  attemptTime,
  type BossName,
  bossLabel,
  bossName,
  formatScore,
  OUTCOMES,
  outcomeLabel,
  turnRange,
} from './words.ts';
import './Attempts.css';

/** How many attempts a page has, and a reload fetches at least. */
const COSMO_PAGE = 50;

interface AttemptsScreenProps {
  onOpen(battleUid: string): void;
}

/**
 * Null means that the filter is not set. The value 0 is a real choice, so test against null and
 * not for truthiness.
 */
interface AttemptFilters {
  raidGroup: number | null;
  exStage: number | null;
  outcome: AttemptOutcome | null;
}

const NO_FILTERS: AttemptFilters = { raidGroup: null, exStage: null, outcome: null };

/** The filters as a request, which leaves out those that are not set. */
function requestOf({ raidGroup, exStage, outcome }: AttemptFilters): CosmoAttemptsRequest {
  // Spreading false adds nothing, so an unset filter leaves no key at all: { raidGroup: 7,
  // exStage: null, outcome: null } becomes { raidGroup: 7 }.
  return {
    ...(raidGroup !== null && { raidGroup }),
    ...(exStage !== null && { exStage }),
    ...(outcome !== null && { outcome }),
  };
}

/**
 * The filters shape both the request and its key; the loaded rows are cut into sittings, and each
 * sitting folds its runs of give-ups. Bosses and health are loaded apart from the rows, so any of
 * the three may still be missing while the others are shown.
 */
export function AttemptsScreen({ onOpen }: AttemptsScreenProps) {
  const [filters, setFilters] = useState(NO_FILTERS);
  const { raidGroup, exStage, outcome } = filters;
  // Every filter has its place in `loadKey`, and an unset one leaves it empty: raidGroup 7 alone
  // gives "cosmo-attempts:7::". A new filter has to be added here as well as in `requestOf`, or
  // two different lists would share one key.
  const { first, rows, older, refresh } = usePagedRows({
    field: 'attempts',
    pageSize: COSMO_PAGE,
    loadKey: `cosmo-attempts:${raidGroup ?? ''}:${exStage ?? ''}:${outcome ?? ''}`,
    // The page is spread last, so its fields win over a filter of the same name.
    list: (page) => orvane().cosmo.attempts({ ...requestOf(filters), ...page }),
  });
  // Asked for without the filters. The list gives the names of the rows and the choices of the
  // filters, which must not shrink with the choice made.
  const bosses = useAsync(() => orvane().cosmo.bosses(), 'cosmo-attempts-bosses');
  const health = useAsync(() => orvane().cosmo.health(), 'cosmo-attempts-health');
  // One change can touch the rows, the choices and the totals, so all three are fetched again
  // together.
  useIpcEvent('cosmo:changed', () => {
    refresh();
    bosses.reload();
    health.reload();
  });
  const list = useRef<HTMLDivElement>(null);
  // Merges a part into the newest filters, so two changes in a row do not undo each other. The
  // list goes back to its top, as the old position means nothing among other rows.
  const choose = (part: Partial<AttemptFilters>) => {
    setFilters((all) => ({ ...all, ...part }));
    list.current?.scrollTo(0, 0);
  };

  const now = useNow();
  const all = bosses.data ?? [];
  // Until the bosses are loaded `all` is empty, and a row is named from its raidGroup alone. The
  // full name follows with the next render.
  const bossOf = (row: CosmoAttemptRow) =>
    bossName(all.find((boss) => boss.raidGroup === row.raidGroup)?.boss ?? null, row.raidGroup);
  // Decides which text an empty list gets, and whether the header tells the number of all attempts
  // too.
  const filtered = raidGroup !== null || exStage !== null || outcome !== null;
  // If the records cannot be opened, the list must not say that there are no attempts.
  const unopened = health.data?.available === false;
  // Only an exact false from health counts as unopened; while health is loading or has failed, the
  // list behaves as usual. A sitting is whole if another one follows it or nothing older is left:
  // of three sittings with older rows to come, the first two are whole and the third is not.
  return (
    <div className="screen-fixed attempts">
      <ScreenHeader title={t('common.screen.cosmo-attempts')}>
        {first.data === null
          ? first.error === null && t('cosmo.loading')
          : !unopened && summaryText(first.data.page.total, filtered ? health.data : null)}
      </ScreenHeader>
      <Filters filters={filters} bosses={all} onChange={choose} />
      <div className="screen-fixed__list" ref={list} tabIndex={-1}>
        <LocalOnlyLine />
        {health.data !== null && <UnavailableNotice health={health.data} />}
        {first.error !== null && (
          <Notice tone="error">{t('cosmo.loadFailed', { error: first.error })}</Notice>
        )}
        {first.data !== null && rows.length === 0 && !unopened && (
          <Empty
            title={t(filtered ? 'cosmo.attempts.emptyFiltered' : 'cosmo.empty.title')}
            shape={filtered ? undefined : <GhostTable units={4} side="self" />}
          />
        )}
        {sittings(rows).map((sitting, at, { length }) => (
          <SittingBlock
            // New attempts join the newest sitting at its top. A fixed key keeps open what the player has opened in it.
            key={at === 0 ? 'newest' : sitting.rows[0]!.battleUid}
            isNewest={at === 0}
            sitting={sitting}
            isWhole={older === null || at < length - 1}
            bossOf={bossOf}
            now={now}
            onOpen={onOpen}
          />
        ))}
        {older !== null && (
          <OlderRows
            {...older}
            label={t('cosmo.attempts.older')}
            failed={(error) => t('cosmo.attempts.olderFailed', { error })}
          />
        )}
      </div>
    </div>
  );
}

/** How many attempts are listed; `all` is given while a filter is set, to tell of how many. */
function summaryText(n: number, all: CosmoHealth | null): string {
  // Also the case while a filter is set but health is not loaded yet: the number of matches then
  // stands alone. With both known it tells, for example, 12 of 340.
  return all === null
    ? t('cosmo.attempts.summary', { n })
    : t('cosmo.attempts.summaryOf', { n: formatInteger(n), total: all.attempts });
}

interface FiltersProps {
  filters: AttemptFilters;
  bosses: readonly CosmoBossSummary[];
  onChange(part: Partial<AttemptFilters>): void;
}

function Filters({ filters: { raidGroup, exStage, outcome }, bosses, onChange }: FiltersProps) {
  // Offers only stages that occur among the bests of the chosen boss, or of all bosses if none is
  // chosen. An unknown stage becomes an empty list and so drops out. Two bosses with the stages 3,
  // 10 and 3, null give 3, 10, 3, from which the Set below removes the repeated 3. The sort needs
  // its compare function, as the default compares text and would put 10 before 9.
  const stages = bosses
    .filter((boss) => raidGroup === null || boss.raidGroup === raidGroup)
    .flatMap(({ bests }) => bests.flatMap((best) => best.exStage ?? []));
  // Choosing a boss also clears the EX stage, since the new boss may not have it and the list
  // would be empty for no visible reason. A boss without a raidGroup gets no option, because null
  // already stands for all of them.
  return (
    <div className="attempts__filters">
      <FilterSelect
        field="cosmo-boss"
        label={t('cosmo.filter.boss')}
        value={raidGroup}
        options={bosses.flatMap((entry) =>
          entry.raidGroup === null
            ? []
            : [{ value: entry.raidGroup, label: bossLabel(entry.boss, entry.raidGroup) }],
        )}
        onChange={(value) => onChange({ raidGroup: value, exStage: null })}
      />
      <FilterSelect
        field="cosmo-ex"
        label={t('cosmo.filter.ex')}
        value={exStage}
        options={[...new Set(stages)]
          .sort((a, b) => a - b)
          .map((value) => ({ value, label: formatInteger(value) }))}
        onChange={(value) => onChange({ exStage: value })}
      />
      <FilterSelect
        field="cosmo-outcome"
        label={t('cosmo.filter.outcome')}
        value={outcome}
        options={OUTCOMES.map((value) => ({ value, label: outcomeLabel(value) }))}
        onChange={(value) => onChange({ outcome: value })}
      />
    </div>
  );
}

/**
 * `V` keeps the type of the choice, so a caller gets back a number or an outcome and not the text
 * of the option. Null is the choice of all.
 */
interface FilterSelectProps<V extends string | number> {
  field: string;
  label: string;
  value: V | null;
  options: readonly { value: V; label: string }[];
  onChange(value: V | null): void;
}

function FilterSelect<V extends string | number>({
  field,
  label,
  value,
  options,
  onChange,
}: FilterSelectProps<V>) {
  // A select element deals only in text. The chosen text is looked up among the options to get the
  // typed value back: "7" returns the number 7. The empty text of the first option matches none of
  // them and becomes null.
  return (
    <div data-field={field}>
      <Field label={label} inline>
        {(control) => (
          <Select
            {...control}
            value={value === null ? '' : String(value)}
            onChange={({ target }) =>
              onChange(options.find((option) => String(option.value) === target.value)?.value ?? null)
            }
          >
            <option value="">{t('cosmo.filter.all')}</option>
            {options.map((option) => (
              <option key={option.value} value={option.value}>
                {option.label}
              </option>
            ))}
          </Select>
        )}
      </Field>
    </div>
  );
}

/**
 * What each row needs, whether it stands alone or inside a run. `SittingBlock` and `GiveUpRun`
 * pass it on as a whole.
 */
interface ListProps {
  bossOf(row: CosmoAttemptRow): BossName;
  now: number;
  onOpen(battleUid: string): void;
}

interface SittingProps {
  sitting: Sitting;
  /** False for the last sitting in the list while older attempts are not loaded: it cannot be summed up yet. */
  isWhole: boolean;
}

interface SittingBlockProps extends ListProps, SittingProps {
  isNewest: boolean;
}

/**
 * With rows c, b in the newest sitting the key is b, and it stays b when d joins at the top. With
 * rows f, e in an older sitting the key is f, and it stays f when d is loaded below.
 */
function SittingBlock({ sitting, isNewest, isWhole, ...list }: SittingBlockProps) {
  // The key is the attempt at the end where a run does not grow, so that an open run stays open. The newest sitting
  // grows at its top, the last one at its bottom.
  const keyOf = (rows: readonly CosmoAttemptRow[]) => rows.at(isNewest ? -1 : 0)!.battleUid;
  // Each line is a list of rows: one row is an attempt by itself, more are a run that can be
  // opened.
  const lines = foldGiveUps(sitting.rows);
  // Runs and single attempts are counted apart for the stylesheet: five lines with two runs give
  // `--attempts` 3 and `--runs` 2.
  const runs = lines.filter((rows) => rows.length > 1).length;
  return (
    <section style={{ '--attempts': lines.length - runs, '--runs': runs }}>
      <SittingHead sitting={sitting} isWhole={isWhole} now={list.now} />
      <ul>
        {lines.map((rows) =>
          rows.length === 1 ? (
            <Attempt key={keyOf(rows)} row={rows[0]!} {...list} />
          ) : (
            <GiveUpRun key={keyOf(rows)} rows={rows} {...list} />
          ),
        )}
      </ul>
    </section>
  );
}

/**
 * The row gets the finished text of the time and not `now`, so the passing of time alone changes
 * this prop only when the text changes.
 */
function Attempt({ row, bossOf, now, onOpen }: ListProps & { row: CosmoAttemptRow }) {
  return <AttemptRow row={row} boss={bossOf(row)} when={clockText(attemptTime(row), now)} onOpen={onOpen} />;
}

function clockText(at: number | null, now: number): string {
  return at === null ? t('cosmo.time.unknown') : formatClock(at, now);
}

/**
 * While older rows may still join the sitting, its end, counts and best score are held back, since
 * they could change with the next page. Only the day is shown.
 */
function SittingHead({ sitting, isWhole, now }: SittingProps & { now: number }) {
  const { rows, startAt, endAt, scored, best } = sitting;
  return (
    <h2 className="sitting" data-sitting="">
      <span>{whenText(startAt, isWhole ? endAt : null, now)}</span>
      {isWhole && (
        <span className="mute">{t('cosmo.sitting.counts', { attempts: rows.length, scored })}</span>
      )}
      {isWhole && best !== null && (
        <span className="mute">{t('cosmo.sitting.best', { score: formatScore(best) })}</span>
      )}
    </h2>
  );
}

/**
 * Without a start nothing can be said. Without an end, which is also how the caller asks for the
 * short form, only the day is told.
 */
function whenText(startAt: number | null, endAt: number | null, now: number): string {
  if (startAt === null) return t('cosmo.time.unknown');
  const day = formatDay(startAt, now);
  if (endAt === null) return day;
  const span = t('cosmo.sitting.span', { start: formatClock(startAt, now), end: formatClock(endAt, now) });
  return t('cosmo.sitting.when', { day, span });
}

function GiveUpRun({ rows, ...list }: ListProps & { rows: readonly CosmoAttemptRow[] }) {
  const [open, setOpen] = useState(false);
  // Rows without a time are dropped, so this may be shorter than `rows`, and its first entry is
  // the first known time, not always that of the first row.
  const times = rows.flatMap((row) => attemptTime(row) ?? []);
  return (
    <li className="give-ups mute" data-run="give-ups">
      <button type="button" className="open-row" aria-expanded={open} onClick={() => setOpen(!open)}>
        <span className="small">{clockText(times[0] ?? null, list.now)}</span>
        <span>{giveUpSummary(rows, times)}</span>
        <span className="opens small dim" aria-hidden="true">
          {t(open ? 'cosmo.giveUps.collapse' : 'cosmo.giveUps.expand')}
        </span>
      </button>
      {open && (
        <ul>
          {rows.map((row) => (
            <Attempt key={row.battleUid} row={row} {...list} />
          ))}
        </ul>
      )}
    </li>
  );
}

/**
 * The number counts every row of the run, with or without a time. If all gave up on turn 3 a
 * single turn is named; turns 2 to 5 are told as a range. A span needs at least two times and is
 * the largest minus the smallest, so the order of the rows does not matter: 900000 and 300000 give
 * 600000.
 */
function giveUpSummary(rows: readonly CosmoAttemptRow[], times: readonly number[]): string {
  const range = turnRange(rows);
  const turns =
    range === null
      ? t('cosmo.turns.unknown')
      : range.low === range.high
        ? t('cosmo.giveUps.turn', { n: String(range.low) })
        : t('cosmo.giveUps.turns', { low: String(range.low), high: String(range.high) });
  const n = rows.length;
  if (times.length < 2) return t('cosmo.giveUps.summary', { n, turns });
  const span = formatSpan(Math.max(...times) - Math.min(...times), 'duration');
  return t('cosmo.giveUps.summarySpan', { n, turns, span });
}
