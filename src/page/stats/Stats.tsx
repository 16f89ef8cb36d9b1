// Statistics over the stored matches, for all weeks or one.
import type { SideName, StatsReport } from '@orvane/shared';
import { memo, type ReactNode, useState } from 'react';
import { Select, Switch } from '../kit/controls.tsx';
import { GhostTable } from '../kit/Ghost.tsx';
import { Empty, Notice, ScreenHeader, Section } from '../kit/layout.tsx';
import { Caption } from '../kit/lists/cells.tsx';
import { t } from '../kit/messages.tsx';
import { orvane, useAsync, useIpcEvent } from '../kit/requests.ts';
import { panelProps, Tabs } from '../kit/Tabs.tsx';
import { tipProps, tipText } from '../kit/tips.ts';
import { BansTables, bansSentence } from './bans.tsx';
import { CompositionsTable, compositionsSentence } from './compositions.tsx';
import { FightsTable, fightsSentence } from './fights.tsx';
import { FirstPickTable, firstPickSentence, OpenersTable, openersSentence } from './first-pick.tsx';
import { RotationTable, rotationSentence } from './rotation.tsx';
import { SpeedFigures, speedSentence } from './speed.tsx';
import { UnitsTable, unitsSentence } from './units.tsx';
import { emptyWords, statsSentence, weekOption, weekTip } from './weeks.ts';
import './Stats.css';

/**
 * Shows the statistics screen: a header with a week picker, then either words for an empty report
 * or two tabs. The screen asks for one report per chosen week, and everything on the overview tab
 * is drawn from that report. Week, side and tab are state of the screen and reach the parts below
 * as props with callbacks. Only the week goes into the request. The side just picks one half of
 * data that is already there, so switching it needs no new report.
 */
const STATS_TABS = ['overview', 'builds'] as const;
/**
 * Taken from the tuple, so the list of tabs and the type can't drift apart. The label and the
 * panel treat each key but 'overview' as the builds tab, so a third key needs its own case in
 * both.
 */
type StatsTab = (typeof STATS_TABS)[number];

/**
 * The screen passes `data.weekOf !== null` to `builds`, so the note follows the report on display
 * and not the state of the picker.
 */
interface StatsScreenProps {
  /** Draws the build analyses, which always count every week. With `oneWeek` they have a note on that. */
  builds(oneWeek: boolean): ReactNode;
}

export function StatsScreen({ builds }: StatsScreenProps) {
  const [weekOf, setWeekOf] = useState<string | null>(null);
  // Kept here and not in `StatsTables`, which is unmounted while the builds tab is open. The
  // chosen side is thus still there when the player comes back to the overview.
  const [side, setSide] = useState<SideName>('self');
  const [tab, setTab] = useState<StatsTab>('overview');
  // The key has to change with the week, as it stands for the request: 'stats:all' for null, else
  // the week itself.
  const { data, error, reload } = useAsync(() => orvane().stats.get({ weekOf }), `stats:${weekOf ?? 'all'}`);
  // A reload keeps `weekOf`, so the new report can lack the week that is still chosen.
  // `WeekPicker` is ready for that.
  useIpcEvent('matches:changed', reload);
  // Null means two things: no report yet, or a report with matches that qualify. The tabs
  // therefore check `data` as well. With `data` null, the header says that it is loading only as
  // long as there is no error, and the notice speaks for the error.
  const empty = data !== null && data.population.qualifying === 0 ? emptyWords(data) : null;
  return (
    <div className="stats">
      <ScreenHeader
        title={t('common.screen.stats')}
        aside={
          data !== null && <WeekPicker weeks={data.weeks} weekOf={weekOf} onWeek={setWeekOf} report={data} />
        }
      >
        {data === null ? error === null && t('common.loading') : statsSentence(data)}
      </ScreenHeader>
      {error !== null && <Notice tone="error">{t('stats.loadFailed', { error })}</Notice>}
      {empty !== null && (
        <Empty title={empty.title} shape={<GhostTable side="self" />}>
          {empty.body}
        </Empty>
      )}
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

interface WeekPickerProps {
  /** The weeks to choose from. */
  weeks: StatsReport['weeks'];
  /** The chosen week; null for all weeks. */
  weekOf: string | null;
  /**
   * Gets null, not the option's own value, when the player goes back to all weeks.
   */
  onWeek(weekOf: string | null): void;
  /** The report that the tip is about. */
  report: StatsReport;
}

/**
 * Draws the choice from `weekOf`, the screen's state, while the tip comes from the report. A
 * chosen week that the report no longer lists is put first with 0 matches. Without it the select
 * would have a value that matches none of its options.
 */
function WeekPicker({ weeks, weekOf, onWeek, report }: WeekPickerProps) {
  // If the chosen week has no matches any more, it has to stay in the list.
  const listed =
    weekOf === null || weeks.some((week) => week.weekOf === weekOf)
      ? weeks
      : [{ weekOf, matches: 0, qualifying: 0 }, ...weeks];
  // Made once for three uses: the tip on the label, the tip on the select, and the select's
  // description as plain text for screen readers.
  const tip = weekTip(report);
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the choice stands inside the label
    <label className="week-picker" data-picker="week">
      <span className="mute" {...tipProps(tip)}>
        {t('stats.week.label')}
      </span>
      <Select
        value={weekOf ?? ''}
        aria-description={tipText(tip)}
        {...tipProps(tip)}
        onChange={({ target }) => onWeek(target.value || null)}
      >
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

interface StatsTablesProps {
  report: StatsReport;
  side: SideName;
  onSide(side: SideName): void;
}

/**
 * Units, fights and compositions hold a part for each side, so `side` is an index into them. Speed
 * has no such split and stays the same when the side is switched. `DraftTables` gets the same
 * report object then, which lets its memo skip the drawing.
 */
function StatsTables({ report, side, onSide }: StatsTablesProps) {
  const { units, fights, compositions, speed } = report;
  return (
    <>
      <Section title={t('stats.section.units')} aside={<SideSwitch side={side} onSide={onSide} />}>
        <Caption>{unitsSentence(units[side])}</Caption>
        <UnitsTable usage={units[side]} />
      </Section>
      <Section title={t('stats.section.fights')}>
        <Caption>{fightsSentence(fights[side])}</Caption>
        <FightsTable usage={fights[side]} />
      </Section>
      <Section title={t('stats.section.speed')}>
        <Caption>{speedSentence(speed)}</Caption>
        <SpeedFigures usage={speed} />
      </Section>
      <Section title={t('stats.section.compositions')}>
        <Caption>{compositionsSentence(compositions[side])}</Caption>
        <CompositionsTable usage={compositions[side]} />
      </Section>
      <DraftTables report={report} />
    </>
  );
}

/** Memoized, as these tables do not depend on the chosen side. */
const DraftTables = memo(function DraftTables({ report }: { report: StatsReport }) {
  // None of these three is split by side. A table that needs the side belongs in `StatsTables`,
  // since another prop here that changes with the switch would undo the memo.
  const { bans, firstPick, rotation } = report;
  return (
    <>
      <Section title={t('stats.section.bans')}>
        <Caption>{bansSentence(bans)}</Caption>
        <BansTables usage={bans} />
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
        <RotationTable usage={rotation} />
      </Section>
    </>
  );
});

/**
 * Stands in the head of the units section, but the state it sets also turns the fights and the
 * compositions to the other side.
 */
function SideSwitch({ side, onSide }: Pick<StatsTablesProps, 'side' | 'onSide'>) {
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
