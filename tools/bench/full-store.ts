// Fills a store with any number of matches: one season is played and stored, then copied with other ids and dates.
import { Store } from '@orvane/store';
import { loadProtocol } from '../../src/main/pipeline/protocol.ts';
import { storeSeason } from './season-history.ts';

const SEASON_MATCHES = 300;
/** A season's length, in whole weeks, so that a copied match stays on its day of the week. */
const SEASON_DAYS = 8 * 7;
/** How far the game's match ids rise in a season: their upper half is a time in seconds. */
const SEASON_IDS = BigInt(SEASON_DAYS * 24 * 60 * 60) << 32n;

type Driver = Store['driver'];

/** The tables to copy, each after those to which it refers. Those that no screen needs are left out. */
const TABLES = [
  'players',
  'rotation_weeks',
  'matches',
  'match_players',
  'match_units',
  'match_equipment',
  'match_potentials',
  'match_fight_state',
  'match_fight_units',
  'rating_observations',
  'evidence_files',
];

/** Stores at least the given number of matches. */
export function fillStore(dataDir: string, matches: number): void {
  const protocol = loadProtocol();
  const store = Store.open({ dataDir, unitName: protocol.unitName });
  const { driver } = store;
  driver.exec('PRAGMA journal_mode = OFF; PRAGMA synchronous = OFF; PRAGMA cache_size = -500000');
  driver.transaction(() => {
    storeSeason(store, protocol, { matches: SEASON_MATCHES });
    for (const table of TABLES) {
      driver.exec(`CREATE TEMP TABLE original_${table} AS SELECT * FROM ${table}`);
    }
    const [self] = store.knownSelfUids();
    const earlier = Math.ceil(matches / SEASON_MATCHES) - 1;
    for (let season = earlier; season > 0; season--) addSeason(driver, season, self!);
  });
  store.close();
}

/** Copies the season to an earlier time. Its matches stay in the order in which they were played. */
function addSeason(driver: Driver, season: number, selfUid: string): void {
  const days = season * SEASON_DAYS;
  const moment = (column: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', ${column}, '-${days} days')`;
  const ofOthers = (value: string, column: string) => `iif(uid = ${selfUid}, ${column}, ${value})`;
  const changes: Record<string, string> = {
    id: 'NULL',
    match_id: `match_id - ${BigInt(season) * SEASON_IDS}`,
    uid: ofOthers(`uid - ${season * 1000}`, 'uid'),
    pseudonym: ofOthers('lower(hex(randomblob(32)))', 'pseudonym'),
    week_of: moment('week_of'),
    started_at: moment('started_at'),
    battle_started_at: moment('battle_started_at'),
    ended_at: moment('ended_at'),
    closed_at: moment('closed_at'),
    observed_at: moment('observed_at'),
  };
  for (const table of TABLES) {
    const columns = driver.prepare<{ name: string }>(`SELECT name FROM pragma_table_info('${table}')`).all();
    const values = columns.map(({ name }) => changes[name] ?? name);
    driver.exec(`INSERT OR IGNORE INTO ${table} SELECT ${values.join(', ')} FROM original_${table}`);
  }
}
