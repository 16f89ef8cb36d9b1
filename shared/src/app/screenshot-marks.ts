// The attributes by which a screenshot run finds elements of the page. The page and the run both take them from here.

const MARKS = {
  /** The navigation rail, and the name of the screen on each of its buttons. */
  rail: 'data-rail',
  screen: 'data-screen',

  /** The choice between the views of a unit's stats. */
  statView: 'data-stat-view',
  ledger: 'data-ledger',
  /** A line of the gear readout that has a tip. */
  gearReadout: 'data-gear-readout',

  field: 'data-field',
  chart: 'data-chart',
  hero: 'data-hero',
  figure: 'data-figure',
  table: 'data-table',
  session: 'data-session',
  sort: 'data-sort',
  picker: 'data-picker',
  /** The builds table's note on Champions with too little data for a card. */
  belowGate: 'data-below-gate',

  attempt: 'data-attempt',
  outcome: 'data-outcome',
  run: 'data-run',
  back: 'data-back',
} as const;

type Mark = keyof typeof MARKS;

/** The mark as an element's attribute. */
export function mark(name: Mark, value = ''): Record<string, string> {
  return { [MARKS[name]]: value };
}

/** The selector of the elements with this mark, and with this value if one is given. */
export function marked(name: Mark, value?: string): string {
  return value === undefined ? `[${MARKS[name]}]` : `[${MARKS[name]}="${value}"]`;
}

/** The first row of the list on the screen. Lists of earlier screens are still in the page, but hidden. */
export const FIRST_ROW = 'main > :not([hidden]) ul li button';

/** The end of a tab's element id. */
export function tabEnding(key: string): string {
  return `-tab-${key}`;
}
