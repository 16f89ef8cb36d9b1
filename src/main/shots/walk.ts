// The ways through the application on which pictures are taken.
import { PSEUDO_LOCALE } from '@orvane/shared';
import type { LaunchOptions } from '../contracts/launch-options.ts';
import { Walker, type WalkerOptions } from './walker.ts';

/** `all` passes every screen. `battle` only takes a match and the statistics, but more of these and their builds. */
const WALKS = { all: walkAll, battle: walkBattle };
/**
 * Caps only the listed texts, not the count: with 14 found, the message says 14 and lists ten.
 */
const FOUND_AT_MOST = 10;

/**
 * The caller can't set `searching`, because `takePictures` derives it from the launch's locale.
 * What remains after `launch` is taken out goes to the `Walker` as it is.
 */
interface PictureRun extends Omit<WalkerOptions, 'searching'> {
  launch: LaunchOptions;
}

/** Answers what went wrong, or null. */
export async function takePictures({ launch, ...options }: PictureRun): Promise<string | null> {
  const name = launch.screenshotWalk ?? 'all';
  // The name is checked before the `Walker` exists, since its constructor already creates the
  // folder.
  if (!isWalk(name)) return `there is no walk "${name}", only ${Object.keys(WALKS).join(' and ')}`;
  // Only the pseudo locale puts messages in brackets. In any other language the search would
  // report ordinary translated words as escaped.
  const walker = new Walker({ ...options, searching: launch.locale?.ui === PSEUDO_LOCALE });
  // A step whose element is missing throws out of here, and `startHiddenRun` turns that into the
  // run's problem. Pictures taken before it stay in the folder.
  await WALKS[name](walker, launch);
  console.log(`${walker.pictures} pictures are in ${options.folder}`);
  if (walker.escaped.size === 0) return null;
  // The map keeps the order of finding, so these are the earliest texts, each with the first
  // picture that showed it.
  const found = [...walker.escaped].slice(0, FOUND_AT_MOST).map(([text, file]) => `${file}: ${text}`);
  return `${walker.escaped.size} texts are not translated:\n${found.join('\n')}`;
}

/**
 * `in` would also accept inherited names such as `toString`, and the walk would then call the
 * wrong function.
 */
function isWalk(name: string): name is keyof typeof WALKS {
  return Object.hasOwn(WALKS, name);
}

const screen = (name: string) => `nav[data-rail] [data-screen="${name}"]`;
/**
 * Matches the end of the id, so the same key works whatever stands before `-tab-`.
 */
const tab = (key: string) => `[role="tab"][id$="-tab-${key}"]`;
/** The first row of the list on the screen. Lists of earlier screens are still in the page, but hidden. */
export const FIRST_ROW = 'main > :not([hidden]) ul li button';

// ---- Every screen. ----

async function walkAll(walker: Walker, launch: LaunchOptions): Promise<void> {
  // Nothing is clicked before this picture: the walk starts once the page shows its first list.
  await walker.picture('history');
  await pictureMatch(walker);
  await pictureScreen(walker, 'stats');
  await walker.reveal('[data-table="preBan"]');
  await walker.picture('stats-bans');
  await walker.reveal('[data-table="rotation"]');
  await walker.picture('stats-rotation');
  await pictureRating(walker);
  await pictureOpponent(walker, launch);
  await pictureScreen(walker, 'share');
  // The player can leave this section out.
  if (await walker.has(screen('cosmo-bosses'))) await pictureCosmo(walker);
  // Files are numbered in the order they are taken, so a skipped part moves the later numbers.
  // With a fixture this begins at `25-capture.png`, or at `19-capture.png` when the six cosmo
  // pictures are left out.
  for (const name of ['capture', 'diagnostics', 'settings']) await pictureScreen(walker, name);
}

/**
 * The name serves both as the `data-screen` value to click and as the picture's file name.
 */
async function pictureScreen(walker: Walker, name: string): Promise<void> {
  await walker.click(screen(name));
  await walker.picture(name);
}

async function pictureRating(walker: Walker): Promise<void> {
  await pictureScreen(walker, 'rating');
  await walker.hover('[data-chart="rating"] svg');
  await walker.picture('rating-point');
  await walker.openTip('[data-hero] [data-figure="next"]');
  await walker.picture('rating-next');
  await walker.reveal('[data-table="sessions"]');
  await walker.hover('[data-table="sessions"] [data-session]');
  await walker.picture('rating-session');
}

async function pictureOpponent(walker: Walker, { fixture }: LaunchOptions): Promise<void> {
  await pictureScreen(walker, 'opponents');
  await walker.click(FIRST_ROW);
  await walker.picture('opponent');
  if (!fixture) return; // A player's own notes are left alone.
  const tags = '[data-field="tags"]';
  // The form is found by its tags field, so the text can't land in a textarea of another form.
  await walker.type(`form:has(${tags}) textarea`, 'Cleave team, bans Juniper every time.');
  await walker.type(tags, 'cleave, avoid');
  await walker.click(`form:has(${tags}) [type="submit"]`);
  await walker.picture('opponent-note');
}

async function pictureCosmo(walker: Walker): Promise<void> {
  await pictureScreen(walker, 'cosmo-bosses');
  await pictureScreen(walker, 'cosmo-attempts');
  const open = (attempt: string) => walker.click(`${attempt} button`);
  await open('[data-attempt]');
  await walker.picture('cosmo-attempt');
  // Goes back to the list, where the next attempt is opened.
  await walker.click('[data-back]');
  await open('[data-attempt][data-outcome="cleared"]');
  await walker.picture('cosmo-cleared');
  await walker.click(tab('battle'));
  await walker.picture('cosmo-battle');
  await walker.click('[data-back]');
  await open('[data-run="give-ups"]');
  await walker.picture('cosmo-give-ups');
}

// ---- One match, and the statistics. ----

async function walkBattle(walker: Walker): Promise<void> {
  await pictureMatch(walker);
  await pictureStats(walker);
}

/**
 * Goes to the history itself, so it can start from whichever screen is showing.
 */
async function pictureMatch(walker: Walker): Promise<void> {
  await walker.click(screen('history'));
  await walker.click(FIRST_ROW);
  await walker.picture('match');
  // All ledgers at once would push everything else out of the picture.
  await walker.openAll('details:not([data-ledger])');
  await walker.picture('match-open');
  await walker.click('[data-stat-view] button:nth-of-type(2)');
  await walker.picture('match-other-figures');
  await walker.openTip('[data-gear-readout][data-tip]');
  await walker.picture('match-gear');
  await walker.click(tab('battle'));
  await walker.picture('battle');
  // The speed roll has no mark of its own.
  await walker.reveal('.roll');
  await walker.openTip('.roll__row:nth-child(2)');
  await walker.picture('battle-speed');
}

async function pictureStats(walker: Walker): Promise<void> {
  await pictureScreen(walker, 'stats');
  await walker.click('[data-table="units"] [data-sort="winRate"] button');
  await walker.picture('stats-sorted');
  await walker.reveal('[data-table="firstPick"]');
  await walker.picture('stats-first-pick');
  // `has` looks once after the page has settled, so a missing optional part is skipped. `reveal`
  // or `click` would look for five seconds and then throw.
  if (await walker.has('[data-table="speed"]')) {
    await walker.reveal('[data-table="speed"]');
    await walker.picture('stats-speed');
  }
  const turnOne = '[data-figure="turnOne"]';
  if (await walker.has(turnOne)) {
    await walker.openTip(turnOne);
    await walker.picture('stats-turn-one');
  }
  await walker.click(tab('builds'));
  await walker.picture('builds');
  const card = '[data-table="builds"] button[aria-expanded]';
  if (await walker.has(card)) {
    await walker.click(card);
    await walker.picture('builds-card');
  }
  await walker.reveal('[data-below-gate]');
  await walker.picture('builds-below-gate');
  const week = '[data-picker="week"] select';
  // Selectors count from 1 and `selectedIndex` from 0: `nth-child(2)` and `choose(week, 1)` mean
  // the same option. With a single week there is nothing to switch to.
  if (await walker.has(`${week} option:nth-child(2)`)) {
    await walker.choose(week, 1);
    await walker.picture('builds-week');
  }
  if (await walker.has(tab('overview'))) {
    await walker.click(tab('overview'));
    await walker.picture('stats-week');
  }
}
