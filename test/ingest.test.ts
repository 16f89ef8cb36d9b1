// An evening's matches from the capture's bytes into the store, and again from their evidence.
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { SessionMatch, SessionOptions } from '@orvane/engine';
import { Store } from '@orvane/store';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { protocol } from '../src/main/pipeline/test-pipeline.ts';
import { captureBytes } from '../tools/traffic/capture.ts';
import { decodeCapture } from '../tools/traffic/decode.ts';
import { playEvening } from '../tools/traffic/evening.ts';

let dataDir: string;
let store: Store;

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'orvane-evening-'));
  mkdirSync(join(dataDir, 'evidence'));
  store = Store.open({ dataDir, unitName: protocol.unitName });
});

afterEach(() => {
  store.close();
  rmSync(dataDir, { recursive: true });
});

const writeEvidence: SessionOptions['writeEvidence'] = ({ matchId, bytes }) => {
  const path = join(dataDir, 'evidence', `${matchId}.pcapng`);
  writeFileSync(path, bytes);
  return path;
};

const rows = (sql: string) => store.driver.prepare(sql).all();

test('every match is stored as it was played, and known again from its slice', () => {
  // The client names the player only in the second run of the game.
  const evenings = [
    playEvening({ seed: 1, activities: [{ kind: 'match', verify: false }] }),
    playEvening({
      seed: 2,
      activities: [
        { kind: 'match' },
        { kind: 'match', finish: 'surrender' },
        { kind: 'match', missed: 'start' },
      ],
    }),
  ];
  const matches = evenings.flatMap(
    (played) => decodeCapture(captureBytes(played), { writeEvidence }).matches,
  );
  expect(matches.map((match) => store.ingest(match).status)).toEqual(Array(4).fill('imported'));

  const played = evenings.flatMap((evening) => evening.matches);
  const [unplaced, won, surrendered] = played;
  const self = won!.sides[won!.selfTeam];
  const stored = played.map(({ matchId }) =>
    store.driver
      .prepare('SELECT status, issues, self_team, winner_team, surrendered FROM matches WHERE match_id = ?')
      .get(matchId),
  );
  const complete = { status: 'complete', issues: '[]', surrendered: 0 };
  expect(stored).toEqual([
    {
      ...complete,
      issues: expect.stringContaining('self_identity_unknown'),
      self_team: null,
      winner_team: unplaced!.winner,
    },
    { ...complete, self_team: won!.selfTeam, winner_team: won!.winner },
    { ...complete, self_team: surrendered!.selfTeam, winner_team: surrendered!.winner, surrendered: 1 },
    { ...complete, status: 'held', self_team: null, winner_team: null },
  ]);
  expect(store.knownSelfUids()).toEqual([`${self.uid}`]);
  for (const { matchId, sides } of played.slice(0, 3)) {
    for (const [team, side] of Object.entries(sides)) {
      const [player] = store.driver
        .prepare(
          `SELECT players.uid, display_name, star_link_level, break_skill_id, pre_ban_template_id FROM match_players
           JOIN players USING (uid) WHERE match_id = ? AND side = ?`,
        )
        .all(matchId, team);
      expect(player).toMatchObject({
        uid: side.uid,
        display_name: side.name,
        star_link_level: side.starLink,
        break_skill_id: side.breakSkill?.skillId ?? 0,
      });
      const roster = store.driver
        .prepare(
          `SELECT template_id, fielded, name IS NOT NULL AS named FROM match_units
           WHERE match_id = ? AND side = ? ORDER BY roster_index`,
        )
        .all(matchId, team);
      expect(roster).toEqual(
        side.roster.map((id) => ({ template_id: id, fielded: id === side.banned ? 0 : 1, named: 1 })),
      );
    }
  }

  // Decoded again, each slice gives what is stored; only the unplaced match has something to gain.
  const knownSelfUids = () => store.knownSelfUids();
  const before = rows('SELECT * FROM matches WHERE self_team IS NOT NULL');
  const again = ({ evidence }: SessionMatch) =>
    decodeCapture(readFileSync(evidence.path!), { knownSelfUids }).matches[0]!;
  expect(matches.slice(0, 3).map((match) => store.ingest(again(match)).status)).toEqual([
    'updated',
    'duplicate',
    'duplicate',
  ]);
  expect(rows("SELECT * FROM matches WHERE self_attribution = 'verify'")).toEqual(before);
  expect(rows("SELECT issues, self_team FROM matches WHERE self_attribution = 'known-uid'")).toEqual([
    { issues: '[]', self_team: unplaced!.selfTeam },
  ]);
  store.driver.exec('UPDATE matches SET match_frames = NULL');
  expect(store.recordMatchFrames(again(matches[1]!))).toBe('written');
  expect(rows('PRAGMA foreign_key_check')).toEqual([]);
});

// Only a heartbeat is lost, so nothing of the match itself is missing.
test.each([
  ['battle mends the match', 211, 'updated'],
  ['lobby changes nothing', 201, 'duplicate'],
])('a whole capture after one that lost a packet of the %s', (_, packetId, status) => {
  const played = playEvening({ activities: [{ kind: 'match' }] });
  const { startedAt } = played.matches[0]!;
  const lost = played.frames.find((frame) => frame.packetId === packetId && frame.at > startedAt);
  const ingest = (lose: boolean) => {
    const capture = captureBytes(played, { lose: ({ frame }) => lose && frame === lost });
    const slice = lose ? '1' : '2';
    const { matches } = decodeCapture(capture, {
      writeEvidence: (write) => writeEvidence({ ...write, matchId: slice }),
    });
    return store.ingest(matches[0]!);
  };
  expect(ingest(true).issues).toEqual(['capture_warnings']);
  expect(ingest(false).status).toBe(status);
  // The match keeps the note that one of its captures lost something.
  expect(rows('SELECT issues FROM matches')).toEqual([{ issues: '["capture_warnings"]' }]);
});
