// Every piece of the kit on one page, to look at them together.
import type { MatchSummaryView } from '@orvane/shared';
import { type ReactNode, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { Bar, WinBar } from '../../../src/page/kit/bars.tsx';
import {
  CosmoBoundary,
  ErrorBoundary,
  onCaughtError,
  onUncaughtError,
  ScreenFailure,
} from '../../../src/page/kit/boundaries.tsx';
import { Chip, type Tone } from '../../../src/page/kit/Chip.tsx';
import {
  Button,
  Check,
  Field,
  Radios,
  Select,
  Slider,
  Switch,
  TextArea,
  TextInput,
} from '../../../src/page/kit/controls.tsx';
import { Fold } from '../../../src/page/kit/Fold.tsx';
import { Ghost, Loading } from '../../../src/page/kit/Ghost.tsx';
import { sideRef } from '../../../src/page/kit/labels.ts';
import { Empty, Facts, Notice, ScreenHeader, Section } from '../../../src/page/kit/layout.tsx';
import { SortedTable, type TableColumn } from '../../../src/page/kit/lists/ColumnTable.tsx';
import { countColumn, unitColumn } from '../../../src/page/kit/lists/cells.tsx';
import { Rail } from '../../../src/page/kit/Rail.tsx';
import { Readout, Readouts } from '../../../src/page/kit/readouts.tsx';
import { orvane, useAsync } from '../../../src/page/kit/requests.ts';
import { panelProps, Tabs } from '../../../src/page/kit/Tabs.tsx';
import { TipLayer, tipItem, tipProps, tipStop } from '../../../src/page/kit/tips.ts';
import { Plate, RosterStrip, StatusBadge, TagChips, UnitBadge } from '../../../src/page/kit/units.tsx';
import { loadLocale } from '../../../src/page/locale.ts';
import '../../../src/page/style/values.css';
import '../../../src/page/style/base.css';
import '../../../src/page/App.css';
import './gallery.css';

const TONES: readonly Tone[] = ['ink', 'mute', 'dim', 'victory', 'defeat', 'live', 'hold'];
const ROLES = ['self', 'foe', 'common', 'uncommon', 'rare', 'unique', 'legendary'];
const WORDS = 'The quick match, 1,284 times, 69%';

function Row({ children }: { children: ReactNode }) {
  return <div className="gallery-row">{children}</div>;
}

function Text() {
  return (
    <Section title="Text and tones">
      {['ground', 'panel', 'raised'].map((ground) => (
        <div key={ground} className="gallery-ground" style={{ background: `var(--${ground})` }}>
          <Row>
            {TONES.map((tone) => (
              <span key={tone} className="tone" data-tone={tone}>
                {tone}
              </span>
            ))}
            {ROLES.map((role) => (
              <span key={role} style={{ color: `var(--${role})` }}>
                {role}
              </span>
            ))}
          </Row>
        </div>
      ))}
      <p>{WORDS}</p>
      <p className="small mute">{WORDS}</p>
      <p className="caption">
        Over your 24 rosters from 24 qualifying matches. Wins and losses are the fielding side's.
      </p>
      <p className="code">/home/larkspur/.config/Orvane</p>
    </Section>
  );
}

function Controls() {
  const [on, setOn] = useState(true);
  const [step, setStep] = useState(12);
  const [mode, setMode] = useState<'all' | 'days'>('days');
  const [view, setView] = useState<'ranked' | 'game'>('ranked');
  const [side, setSide] = useState<'self' | 'opponent'>('self');
  return (
    <Section title="Controls" aside={<Button>Check now</Button>}>
      <Row>
        <Button look="main">Start capture</Button>
        <Button look="main" disabled>
          Start capture
        </Button>
        <Button>Import a capture</Button>
        <Button disabled>Importing</Button>
        <Button look="danger">Erase all</Button>
        <Button small>Compare build</Button>
      </Row>
      <Row>
        <Switch
          label="View"
          selected={view}
          onSelect={setView}
          options={[
            { value: 'ranked', label: 'Ranked' },
            { value: 'game', label: 'In-game' },
          ]}
        />
        <Switch
          label="Side"
          selected={side}
          onSelect={setSide}
          options={[
            { value: 'self', label: 'Your side', side: 'self' },
            { value: 'opponent', label: 'Opponents', side: 'opponent' },
          ]}
        />
        <Select aria-label="Week">
          <option>This week, 15 Nov – 22 Nov · 24 matches</option>
        </Select>
        <Slider aria-label="Step" value={step} max={80} onChange={setStep} />
        <Select aria-label="Week" disabled>
          <option>All weeks</option>
        </Select>
      </Row>
      <div className="gallery-halves">
        <Radios
          label="Retention"
          selected={mode}
          onSelect={setMode}
          options={[
            { value: 'all', label: 'Keep every evidence slice', help: 'About 130 KB per match.' },
            {
              value: 'days',
              label: 'Keep slices for a number of days',
              help: 'Older slices are removed; the match record itself stays.',
              more: (
                <Field
                  label="Days to keep"
                  inline
                  error="Days to keep must be a whole number from 1 to 3,650."
                >
                  {(control) => <TextInput {...control} type="number" defaultValue="0" />}
                </Field>
              ),
            },
          ]}
        />
        <div className="gallery-stack">
          <Check checked={on} onChange={setOn} help="Only if preflight passes.">
            Start capture when Orvane opens
          </Check>
          <Check checked={!on} onChange={(off) => setOn(!off)}>
            chance events only
          </Check>
          <Check checked disabled onChange={setOn}>
            cannot be changed now
          </Check>
          <Field label="Update feed" help="Leave it empty to use the feed this build was made with.">
            {(control) => <TextInput {...control} placeholder="https://updates.example/orvane" size={34} />}
          </Field>
          <Field label="Note">{(control) => <TextArea {...control} rows={2} cols={36} />}</Field>
        </div>
      </div>
    </Section>
  );
}

function Figures() {
  return (
    <Section title="Figures">
      <Row>
        <span className="gallery-bar">
          <Bar value={0.7} side="self" />
        </span>
        <span className="gallery-bar">
          <Bar value={0.55} tick={0.48} side="self" />
        </span>
        <span className="gallery-bar">
          <Bar value={0.85} tick={0.7} side="opponent" />
        </span>
        <span className="gallery-bar">
          <Bar value={0.6} side="self" size="thick" />
        </span>
        <span className="gallery-bar">
          <Bar value={0.4} size="thick" />
        </span>
      </Row>
      <Row>
        <Chip>Heal</Chip>
        <Chip>Gauge push</Chip>
        <Chip look="open">Stun</Chip>
        <Chip look="line">crit</Chip>
        <Chip tone="hold">ban −15</Chip>
        <StatusBadge status="held" />
        <StatusBadge status="unfinished" />
        <TagChips tags={['speed team', 'cleave']} />
        <TagChips tags={['speed team', 'cleave']} small />
      </Row>
    </Section>
  );
}

type TableUnit = MatchSummaryView['self']['roster'][number] & { at: number };
const winRate = ({ at }: TableUnit) => (at > 3 ? 1 : 0.7 - at * 0.11);

const COLUMNS: readonly TableColumn<TableUnit>[] = [
  unitColumn('Unit', (unit) => unit, 'self'),
  countColumn('fielded', 'Fielded', ({ at }) => 17 - at * 4),
  { key: 'record', label: 'Record', cell: (unit) => <WinBar won={winRate(unit)} lost={1 - winRate(unit)} /> },
  {
    key: 'winRate',
    label: 'Win rate',
    strong: true,
    value: winRate,
    cell: (unit) => `${Math.round(winRate(unit) * 100)}%`,
  },
  {
    key: 'damage',
    label: 'Damage / fight',
    cell: ({ at }) => (
      <span className="damage">
        <Bar value={1 - at * 0.2} side="self" />
        {(17_640 - at * 3_117).toLocaleString('en')}
      </span>
    ),
  },
];

function Units({ match }: { match: MatchSummaryView }) {
  const [unit] = match.self.roster;
  const [foe] = match.opponent.roster;
  if (!unit || !foe) return null;
  const unknown = { ...unit, name: null, portrait: null };
  return (
    <Section title="Units">
      <Row>
        <RosterStrip roster={match.self.roster} side="self" owner={sideRef('self', 'Ateam')} />
        <RosterStrip roster={match.opponent.roster} side="opponent" owner={sideRef('opponent', 'Ateam')} />
        <RosterStrip
          roster={match.self.roster.map((one) => ({ ...one, portrait: null }))}
          side="self"
          owner={sideRef('self', 'Ateam')}
        />
      </Row>
      <Row>
        <span data-side="self">
          <Plate unit={unit} size={64} />
        </span>
        <span data-side="opponent">
          <Plate unit={{ ...foe, portrait: null }} size={64} />
        </span>
        <UnitBadge unit={unit} side="self" />
        <UnitBadge unit={foe} side="opponent" note="18%" />
        <UnitBadge unit={unknown} side="self" />
        <RosterStrip roster={[]} side="self" owner={sideRef('self', 'Ateam')} />
      </Row>
      <SortedTable
        name="units"
        label="Units"
        columns={COLUMNS}
        rows={match.self.roster.map((one, at) => ({ ...one, at }))}
        rowKey={({ templateId }) => templateId}
        rowProps={({ at }) => ({
          'data-thin': at > 3 || undefined,
          ...tipItem({ body: `Place ${at + 1} of the roster.` }),
        })}
      />
    </Section>
  );
}

function Words() {
  return (
    <Section title="Notices, facts and folds">
      <Notice tone="error">
        Settings were not saved: Days to keep must be a whole number from 1 to 3,650.
      </Notice>
      <Notice tone="warn">
        Two matches were held: the game sent something that Orvane does not know yet.
      </Notice>
      <Notice tone="info">Imported: 7 matches.</Notice>
      <Facts
        rows={[
          ['State', 'Capturing'],
          ['Evidence', '/home/larkspur/.config/Orvane/evidence/2026/11/7193402218475520.pcapng'],
          ['Since', 'Wed 18 Nov, 20:02'],
        ]}
      />
      <Fold title="Equipment" readout="6 · substats +39.5% damage" open>
        <p>Harrow Weapon, T2 · Legendary</p>
      </Fold>
      <Fold title="How ATK is built">
        <p>Level-1 base</p>
      </Fold>
      <ScreenFailure
        error="row is undefined"
        retry={() => undefined}
        onBack={null}
        onDiagnostics={() => undefined}
      />
      <Empty title="Nothing written down yet.">
        Start capture before your next ranked session, or import a capture file you already have.
      </Empty>
    </Section>
  );
}

function Standing() {
  return (
    <Section title="Readouts and what is still to come">
      <Readouts>
        <Readout label="Rating" size="hero" note="Champion III">
          3080
        </Readout>
        <Readout label="Win rate" note="26 won, 19 lost">
          57.8%
        </Readout>
        <Readout
          label="Next division"
          note="Champion II at 3200"
          {...tipStop({ body: 'What is missing to the next one.' })}
        >
          120 away
        </Readout>
      </Readouts>
      <p className="dots">
        <span>Lv 80</span>
        <span>Star Link 41</span>
        <span className="dim">first pick</span>
      </p>
      <p>
        <Button look="text">Chart it alone</Button>
      </p>
      <div className="panel">
        <Ghost chars={30} lines={3} />
        <Loading />
      </div>
      <Facts
        columns={2}
        rows={[
          ['Recorded as', 'The whole attempt'],
          ['Warnings', '–'],
          ['Battle frames kept', '412'],
          ['Schema version', '2026-11'],
        ]}
      />
    </Section>
  );
}

function Choices() {
  const [on, setOn] = useState(true);
  return (
    <div className="gallery-sections">
      <Section title="Language" look="beside">
        <Field label="Names and descriptions from the game data">
          {(control) => (
            <Select {...control}>
              <option>English</option>
            </Select>
          )}
        </Field>
      </Section>
      <Section title="Updates" look="beside" aside={<Button>Check now</Button>}>
        <p>Orvane 1.4.0 is up to date. Checked Wed 18 Nov, 20:02.</p>
        <Check checked={on} onChange={setOn} help="Ten seconds after Orvane opens, it asks the update feed.">
          Update Orvane automatically
        </Check>
      </Section>
    </div>
  );
}

function Tips() {
  const [turns, setTurns] = useState(2);
  const burn = { title: 'Burn', meta: [`${turns} turns left`, 'applied on turn 4 by Dahlia'] };
  return (
    <Section title="Tips">
      <Row>
        <span
          id="word"
          {...tipStop({ title: 'Linden', meta: ['Crit rate 28%'], body: 'Chance stats at this step.' })}
        >
          A word
        </span>
        <span
          id="debuff"
          {...tipStop({ ...burn, body: 'Takes damage at the start of each turn.', tone: 'debuff' })}
        >
          A debuff
        </span>
        <span id="row" {...tipProps({ body: 'A row with a control.' })}>
          A row <Button onClick={() => setTurns(turns - 1)}>Next turn</Button>
        </span>
        <span id="mark" {...tipProps({ body: 'A control that explains itself.', pin: true })}>
          <Button small>=</Button>
        </span>
        <button id="card" type="button" data-tips="">
          A card <span {...tipProps({ title: 'Burn', body: 'Told by the card.' })}>with tips</span>
        </button>
      </Row>
      <ul id="group" data-tips="">
        {['One', 'Two', 'Three'].map((word) => (
          <li key={word} {...tipItem({ title: word, body: `More about ${word}.` })}>
            {word}
          </li>
        ))}
      </ul>
    </Section>
  );
}

function Breakable({ name }: { name: string }) {
  const [broken, setBroken] = useState(false);
  if (broken) throw new Error(`${name} broke`);
  return <Button onClick={() => setBroken(true)}>Break {name}</Button>;
}

function Boundaries() {
  return (
    <Section title="Boundaries">
      <ErrorBoundary
        fallback={(error, retry) => (
          <ScreenFailure error={error} retry={retry} onBack={null} onDiagnostics={() => undefined} />
        )}
      >
        <Breakable name="a screen" />
      </ErrorBoundary>
      <CosmoBoundary>
        <Breakable name="a Cosmo Gate view" />
      </CosmoBoundary>
    </Section>
  );
}

function Gallery() {
  const matches = useAsync(() => orvane().matches.list({ limit: 1 }), 'gallery');
  const capture = useAsync(() => orvane().capture.status(), 'capture');
  const [tab, setTab] = useState<'all' | 'none'>('all');
  const [match] = matches.data?.matches ?? [];
  const running = capture.data && { ...capture.data, state: 'capturing' as const, interfaceId: 'enp3s0' };
  return (
    <div className="window">
      <Rail current="history" capture={running} fixture={false} cosmo onNavigate={() => undefined} />
      <main>
        <div className="pane">
          <ScreenHeader title="All pieces" aside={<Button look="main">Save changes</Button>}>
            One quiet set: every screen is built from these.
          </ScreenHeader>
          <Tabs
            tabs={['all', 'none'] as const}
            selected={tab}
            onSelect={setTab}
            idBase="gallery"
            label={(key) => (key === 'all' ? 'Overview' : 'Builds')}
            ariaLabel="Parts"
          />
          <div {...panelProps('gallery', tab)}>
            <Text />
            <Controls />
            <Figures />
            {match && <Units match={match} />}
            <Standing />
            <Choices />
            <Tips />
            <Boundaries />
            <Words />
          </div>
        </div>
      </main>
      <TipLayer />
    </div>
  );
}

await loadLocale();
createRoot(document.getElementById('root')!, { onCaughtError, onUncaughtError }).render(<Gallery />);
