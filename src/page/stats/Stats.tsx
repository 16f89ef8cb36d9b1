// Statistics over the stored matches, for all weeks or one.
import { mark, type SideName, type StatsReport } from '@orvane/shared';
import { memo, type ReactNode, useState } from 'react';
import { Caption } from '../kit/cells.tsx';
import { Select, Switch } from '../kit/controls.tsx';
import { Empty, Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { type TableSort, type TableSorting, useTableSort } from '../kit/sorting.ts';
import { panelProps, Tabs } from '../kit/Tabs.tsx';
import { tipProps } from '../kit/tips.ts';
import { BansTable, bansSentence } from './bans.tsx';
import { CompositionsTable, compositionsSentence } from './compositions.tsx';
import { FightsTable, fightsSentence } from './fights.tsx';
import { FirstPickTable, firstPickSentence, OpenersTable, openersSentence } from './first-pick.tsx';
import { RotationTable, rotationSentence } from './rotation.tsx';
import { SpeedFigures, speedSentence } from './speed.tsx';
import { UnitsTable, unitsSentence } from './units.tsx';
import { emptyWords, statsSentence, weekOption, weekTip } from './weeks.ts';
import './Stats.css';

const STATS_TABS = ['overview', 'builds'] as const;
type StatsTab = (typeof STATS_TABS)[number];

export interface StatsScreenProps {
  initialTab?: StatsTab;
  /** The build analyses; they count every week, and say so where a single one is chosen. */
  builds(oneWeek: boolean): ReactNode;
}

export function StatsScreen({ initialTab = 'overview', builds }: StatsScreenProps) {
  const [weekOf, setWeekOf] = useState<string | null>(null);
  const [side, setSide] = useState<SideName>('self');
  const [tab, setTab] = useState<StatsTab>(initialTab);
  const { data, error, reload } = useAsync(
    () => (weekOf === null ? orvane().stats.get() : orvane().stats.get({ weekOf })),
    `stats:${weekOf ?? 'all'}`,
  );
  useIpcEvent('matches:changed', reload);
  const empty = data !== null && data.population.qualifying === 0 ? emptyWords(data) : null;
  return (
    <div className="stats">
      <ScreenHeader
        title={t('common.screen.stats')}
        aside={
          data !== null && <WeekPicker weeks={data.weeks} weekOf={weekOf} onWeek={setWeekOf} report={data} />
        }
      >
        {data === null ? t('common.loading') : statsSentence(data)}
      </ScreenHeader>
      {error !== null && <Notice tone="error">{t('stats.loadFailed', { error })}</Notice>}
      {empty !== null && <Empty title={empty.title}>{empty.body}</Empty>}
      {data !== null && empty === null && (
        <>
          <Tabs
            tabs={STATS_TABS}
            selected={tab}
            onSelect={setTab}
            idBase="stats"
            label={(key) => t(key === 'overview' ? 'stats.tab.overview' : 'common.builds')}
            ariaLabel={t('stats.tabs.aria')}
          />
          <div {...panelProps('stats', tab)}>
            {tab === 'overview' ? (
              <StatsTables report={data} side={side} onSide={setSide} />
            ) : (
              builds(data.weekOf !== null)
            )}
          </div>
        </>
      )}
    </div>
  );
}

export interface WeekPickerProps {
  weeks: StatsReport['weeks'];
  weekOf: string | null;
  onWeek(weekOf: string | null): void;
  report: StatsReport;
}

export function WeekPicker({ weeks, weekOf, onWeek, report }: WeekPickerProps) {
  // A week that has lost its matches stays the one that was chosen.
  const listed =
    weekOf === null || weeks.some((week) => week.weekOf === weekOf)
      ? weeks
      : [{ weekOf, matches: 0, qualifying: 0 }, ...weeks];
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the choice stands inside the label
    <label className="week-picker" {...mark('picker', 'week')}>
      <span className="mute" {...tipProps(weekTip(report))}>
        {t('stats.week.label')}
      </span>
      <Select value={weekOf ?? ''} onChange={({ target }) => onWeek(target.value || null)}>
        <option value="">{t('stats.week.all')}</option>
        {listed.map((week) => (
          <option key={week.weekOf} value={week.weekOf}>
            {weekOption(week)}
          </option>
        ))}
      </Select>
    </label>
  );
}

export interface StatsTablesProps {
  report: StatsReport;
  side: SideName;
  onSide(side: SideName): void;
  initialSort?: Readonly<Record<string, TableSort>>;
}

export function StatsTables({ report, side, onSide, initialSort }: StatsTablesProps) {
  const { units, fights, compositions, speed } = report;
  return (
    <>
      <Section title={t('stats.section.units')} aside={<SideSwitch side={side} onSide={onSide} />}>
        <Caption>{unitsSentence(units[side])}</Caption>
        <Sorted table="units" initialSort={initialSort}>
          {(sorting) => <UnitsTable usage={units[side]} sorting={sorting} />}
        </Sorted>
      </Section>
      <Section title={t('stats.section.fights')}>
        <Caption>{fightsSentence(fights[side])}</Caption>
        <Sorted table="fights" initialSort={initialSort}>
          {(sorting) => <FightsTable usage={fights[side]} sorting={sorting} />}
        </Sorted>
      </Section>
      <Section title={t('stats.section.speed')}>
        <Caption>{speedSentence(speed)}</Caption>
        <SpeedFigures usage={speed} />
      </Section>
      <Section title={t('stats.section.compositions')}>
        <Caption>{compositionsSentence(compositions[side])}</Caption>
        <Sorted table="compositions" initialSort={initialSort}>
          {(sorting) => <CompositionsTable usage={compositions[side]} sorting={sorting} />}
        </Sorted>
      </Section>
      <DraftTables report={report} initialSort={initialSort} />
    </>
  );
}

/** These count both sides, so that another side leaves them as they are. */
const DraftTables = memo(function DraftTables({
  report: { bans, firstPick, rotation },
  initialSort,
}: Pick<StatsTablesProps, 'report'> & Pick<SortedProps, 'initialSort'>) {
  return (
    <>
      <Section title={t('stats.section.bans')}>
        <Caption>{bansSentence(bans)}</Caption>
        <Sorted table="bans" initialSort={initialSort}>
          {(sorting) => (
            <div className="stats__pair">
              <div>
                <h3>{t('stats.bans.preBan')}</h3>
                <BansTable usage={bans} phase="preBan" sorting={sorting} />
              </div>
              <div>
                <h3>{t('stats.bans.draftBan')}</h3>
                <BansTable usage={bans} phase="draftBan" sorting={sorting} />
              </div>
            </div>
          )}
        </Sorted>
      </Section>
      <Section title={t('stats.section.firstPick')}>
        <Caption>{firstPickSentence(firstPick)}</Caption>
        <div className="stats__pair">
          <FirstPickTable usage={firstPick} />
          <div>
            <h3>{t('stats.openers.title')}</h3>
            <p className="mute small">{openersSentence(firstPick)}</p>
            <OpenersTable usage={firstPick} />
          </div>
        </div>
      </Section>
      <Section title={t('stats.section.rotation')}>
        <Caption>{rotationSentence(rotation)}</Caption>
        <Sorted table="rotation" initialSort={initialSort}>
          {(sorting) => <RotationTable usage={rotation} sorting={sorting} />}
        </Sorted>
      </Section>
    </>
  );
});

interface SortedProps {
  initialSort: StatsTablesProps['initialSort'];
  table: string;
  children(sorting: TableSorting): ReactNode;
}

/** Holds the sort of one table, so that a click on its head draws that table alone. */
function Sorted({ table, initialSort, children }: SortedProps) {
  return children(useTableSort(initialSort)(table));
}

export function SideSwitch({ side, onSide }: Pick<StatsTablesProps, 'side' | 'onSide'>) {
  return (
    <Switch
      label={t('stats.side.aria')}
      selected={side}
      onSelect={onSide}
      options={[
        { value: 'self', label: t('stats.side.self'), side: 'self' },
        { value: 'opponent', label: t('stats.side.opponent'), side: 'opponent' },
      ]}
    />
  );
}
