// Players import files that others send them. Files like these can take minutes, fill the memory or end the process.
import { FeederChain, type Flow, type FrameEvent, xorTransform } from '@orvane/capture';
import { readPackManifest } from '@orvane/catalog';
import { type BattleFrame, buildBattleLog, PveTracker, Session } from '@orvane/engine';
import { reconstructRanked, unitFromDetail } from '@orvane/stats';
import { expect, test } from 'vitest';
import { Framer } from '../packages/capture/src/flow-framers.ts';
import { decompressLz4Frame } from '../packages/capture/src/lz4.ts';
import { BattleEvents } from '../packages/engine/src/match/battle-events.ts';
import { endOf } from '../packages/engine/src/pve/derive.ts';
import type { EndEntry, EndFacts } from '../packages/engine/src/pve/types.ts';
import { endBody, Traffic } from '../packages/engine/src/session/test-traffic.ts';
import { storedUnit, testCatalog } from '../packages/stats/src/test-units.ts';
import { buildBattleLogView } from '../src/main/battle/fight-view.ts';
import { emptyCatalogView } from '../src/main/catalog/catalog-view.ts';
import { plainText } from '../src/main/catalog/rich-text.ts';
import { playedSchema, protocol } from '../src/main/pipeline/test-pipeline.ts';
import { playAttempts, recordAttempts } from '../tools/traffic/attempts.ts';
import { captureBytes } from '../tools/traffic/capture.ts';
import { createProtocol, type Value } from '../tools/traffic/encode.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import { frameOf } from '../tools/traffic/frame.ts';
import { lz4Frame } from '../tools/traffic/lz4.ts';

const schema = playedSchema;
const game = createProtocol(schema);

/** A fight with a board of its own for each action, on which a new unit stands. */
function crowdedFight(actions: number): BattleFrame[] {
  // The unit's number on the board is the same as field 0 of the skill in its action. With 16,000
  // actions, action 3 has 32,003 in both places, well above the action ids, which end at 16,000.
  const board = (unitId: number, team: string): Value => {
    return [
      'SKILL_END',
      [{ 1: unitId, 4: 9 }],
      0,
      0,
      false,
      9,
      9,
      1,
      0,
      0,
      0,
      [0, 2 * actions + unitId, team],
    ];
  };
  // A body marked as uncompressed carries the xor transform. The compressed bodies further down
  // are plain LZ4 frames without it.
  const frame = (packetId: number, sequence: number, fields: Value) => {
    const body = xorTransform(game.encode(packetId, fields));
    return { packetId, sequence: BigInt(sequence), compressed: false, body, flowKey: 'a', arrivalTicks: 0n };
  };
  // Ids begin at 1, and each action takes two neighbouring sequence numbers: action 3 has 6 and 7.
  // The frames are therefore in ascending order without duplicates, and 16,000 actions make 32,000
  // of them.
  return Array.from({ length: actions }, (_, index) => index + 1).flatMap((id) => {
    const skill = { 0: 2 * actions + id, 3: id, 8: [board(id, 'Ateam')] };
    return [
      frame(608, 2 * id, [[{ 0: BigInt(id), 1: 'DoSkill', 4: skill }]]),
      frame(630, 2 * id + 1, [id, 1, board(id, 'Ateam'), board(id, 'Bteam')]),
    ];
  });
}

/** One client on ever new connections, each of which begins a boss fight that never ends. */
function openAttempts(count: number): PveTracker {
  const tracker = new PveTracker({ schema });
  const traffic = new Traffic({ claimer: tracker });
  // Each round has its own connection and its own battle id and sends no end, so nothing in the
  // traffic itself closes an earlier fight.
  for (let n = 1; n <= count; n++) {
    const wire = traffic.wire(n);
    wire.client(1480, [10543, 2]);
    wire.server(1481, ['NEC_OK']);
    wire.client(600, [1054301]);
    wire.server(601, ['NEC_OK', { 0: BigInt(n), 2: 'NBT_PVE_RANKING_RAID' }]);
  }
  return tracker;
}

/** A frame that promises 2 MiB of content and has none. */
function boastfulFrame(): Uint8Array {
  // An LZ4 frame that states its content size has a header of 15 bytes: 4 of magic number, 2 of
  // flags, 8 of size and 1 of checksum. The four zero bytes after it are the end mark, so the
  // frame is well formed up to the missing content.
  const whole = lz4Frame(new Uint8Array(2 * 1024 * 1024));
  return new Uint8Array([...whole.subarray(0, 15), 0, 0, 0, 0]);
}

function attempt(work: () => void): void {
  try {
    work();
  } catch {
    // Only the time that it takes is tested.
  }
}

// Each row is a name and a piece of synchronous work. The work checks its own result, and the
// shared body below limits the processor time that it takes.
test.each<[string, () => void]>([
  [
    'frames that announce far more than they hold',
    () => {
      const frame = boastfulFrame();
      // Ten frames promise about 21 MB together. The limit of 2 MB is less than a single promise
      // of 2,097,152 bytes, so a buffer of the promised size must not be kept for even one of
      // them.
      const { arrayBuffers } = process.memoryUsage();
      for (let n = 0; n < 10; n++) expect(() => decompressLz4Frame(frame)).toThrow('frameSize_wrong');
      expect(process.memoryUsage().arrayBuffers - arrayBuffers).toBeLessThan(2e6);
    },
  ],
  [
    'beginnings of frames without end',
    () => {
      const flow: Flow = { ipVersion: 4, src: '10.0.0.2', dst: '10.0.0.1', sport: 9301, dport: 50_000 };
      const framer = new Framer();
      const run = new Uint8Array(1400).fill(0xdd);
      // The runs add up to 112 MB, of which no more than one byte may stay buffered for the flow.
      for (let n = 0; n < 80_000; n++) framer.feed(flow, run, 0n);
      expect(framer.pendingBytes(flow)).toBe(1);
    },
  ],
  [
    'a fight with ever new units and Nova Force uses',
    () => {
      // Each of the 16,000 actions brings two units of its own number, one for each team, so the
      // limit of 256 units is reached early. The log and the view made from it must both stay
      // bounded and say that something was left out.
      const log = buildBattleLog(crowdedFight(16_000), schema)!;
      expect(log.actions.length).toBeLessThan(40_000);
      expect(log.issues).toContain('More than 256 units fight: the others are left out');
      const fight = buildBattleLogView(log, { matchId: '1', view: emptyCatalogView() });
      expect(fight.units).toHaveLength(256);
      expect(fight.issues[0]?.code).toBe('battlelog.issue.cut');
      expect(JSON.stringify(fight).length).toBeLessThan(100e6);
    },
  ],
  [
    "the turns of a match's record that unfold to far more than they bring",
    () => {
      // The last byte belongs to the checksum of the content. That can be compared only when all
      // 250,000 bytes are unpacked, so each refusal costs the full work.
      const damaged = lz4Frame(new Uint8Array(250_000), { checksum: true }).with(-1, 0);
      const deaths = (count: number) =>
        lz4Frame(
          game.encode(608, [Array.from({ length: count }, (_, id) => ({ 0: BigInt(id), 1: 'UnitDead' }))]),
        );
      // A single action is enough here: its board alone lists 10,000 units.
      const board = ['SKILL_END', Array.from({ length: 10_000 }, (_, id) => ({ 1: id }))];
      const crowded = lz4Frame(game.encode(608, [[{ 0: 1n, 1: 'DoSkill', 4: { 8: [board] } }]]));
      for (const body of [lz4Frame(new Uint8Array(2 * 1024 * 1024)), damaged, deaths(5_000), crowded]) {
        // Each body gets a reader of its own, so that what one body uses up does not count against
        // the next.
        const events = new BattleEvents(schema);
        // The reading is wrapped in a function because it is used in two ways: repeated with its
        // errors swallowed, and once with the error expected.
        const read = (body: Uint8Array) => () => {
          const frame = { packetId: 608, sequence: 1n, compressed: true, body };
          events.read(frame as FrameEvent, { nonFiniteFloats: 0 });
        };
        // Read without a limit, the body with 5,000 deaths would give 150 million events. Errors
        // are passed over so that the loop goes on after the first refusal, as a long hostile
        // record would.
        for (let n = 0; n < 30_000; n++) attempt(read(body));
        // Once the allowance is spent it stays spent: even a tiny body with one death is refused
        // now. What was read before can still be finished.
        expect(read(deaths(1))).toThrow('The turns before it are longer than any fight');
        expect(events.finish().length).toBeLessThan(40_000);
      }
    },
  ],
  [
    'the packets of a fight that unfold to far more than they bring',
    () => {
      const fields = Array.from({ length: 4_000 }, (_, id) => ({ 0: BigInt(id + 1), 1: 'UnitDead' }));
      const body = xorTransform(game.encode(608, [fields]));
      const frame = { packetId: 608, compressed: false, body, flowKey: 'a', arrivalTicks: 0n };
      // The frames share one body, so the test itself needs little memory. Unfolded they would be
      // 4 million events, and the log must be marked as cut.
      const frames = Array.from({ length: 1000 }, (_, sequence) => ({
        ...frame,
        sequence: BigInt(sequence),
      }));
      expect(buildBattleLog(frames, schema)!.isCut).toBe(true);
    },
  ],
  [
    'the packets of a fight that unfold to far more than can be read',
    () => {
      // Each body unpacks to 2 MiB of zeros, which is no readable packet. All 30,000 would come to
      // almost 63 GB, so the list of undecodable frames has to stop early, at nine.
      const body = lz4Frame(new Uint8Array(2 * 1024 * 1024));
      const frames = Array.from({ length: 30_000 }, (_, sequence) => {
        return {
          packetId: 608,
          sequence: BigInt(sequence),
          compressed: true,
          body,
          flowKey: 'a',
          arrivalTicks: 0n,
        };
      });
      expect(buildBattleLog(frames, schema)!.undecodable).toHaveLength(9);
    },
  ],
  [
    'the end of a boss fight with a long roster',
    () => {
      // The team lists its units in the opposite order to the roster. A search through the roster
      // for each unit would take 75,000 steps on average, over 11 billion in all, so a lookup by
      // id is needed to stay within the time.
      const ids = Array.from({ length: 150_000 }, (_, battleUnitId) => ({ battleUnitId }));
      const roster = ids.map((unit) => ({ ...unit, templateId: 1, leader: false, boss: true }));
      const facts = { uid: null, teamA: ids.toReversed() as EndEntry[], teamB: [] } as unknown as EndFacts;
      // The entries of the end do not say who is a boss, so this flag can come only from the
      // roster.
      expect(endOf(facts, 0n, roster).units.every(({ boss }) => boss)).toBe(true);
    },
  ],
  [
    'boss fights without an end',
    () => expect(openAttempts(4000).retained()).toMatchObject({ openAttempts: 64 }),
  ],
  [
    'connections and matches without an end',
    () => {
      const played = playEvening({ activities: [{ kind: 'match' }] });
      const [connection] = played.connections;
      const start = played.frames.find(({ packetId }) => packetId === 1609)!;
      const rating = played.frames.find(({ packetId }) => packetId === 1673)!;
      const numbers = Array.from({ length: 2_000 }, (_, n) => n);
      // Without a closing time the connections stay open, so no match ends because its connection
      // does.
      const open = { ...connection!, openedAt: start.at, closedAt: null };
      // The copies differ in their client port, from 10,000 to 11,999, which makes 2,000 separate
      // connections. Each carries a rating and a start, in this order, and nothing that would end
      // the match.
      const capture = captureBytes({
        ...played,
        connections: numbers.map((n) => ({ ...open, clientPort: 10_000 + n })),
        frames: numbers.flatMap((n) =>
          [rating, start].map((frame) => ({ ...frame, at: start.at + n, connection: n })),
        ),
      });
      const session = new Session({ schema, lookups: protocol.lookups });
      for (const event of new FeederChain().feed(capture)) session.feed(event);
      // Every match is noticed, but fewer than 130 may still be held open at the end.
      expect(session.stats.matchesOpened).toBe(2_000);
      expect(session.openMatches().length).toBeLessThan(130);
    },
  ],
  [
    'tags that never close',
    () => {
      // None of the 100,000 tags has a closing bracket. A pattern that looked for one from each of
      // them to the end of the text would take billions of steps. Unclosed tags stay as text,
      // while the closed pair before them is removed.
      const text = '<b='.repeat(100_000);
      expect(plainText(`<b>bold</b>${text}`)).toBe(`bold${text}`);
    },
  ],
])('%s cost no more than their size', (_, work) => {
  // Processor time is measured instead of elapsed time, so that waiting for other programs on a
  // busy computer does not count. The values are in microseconds, hence the division by a million:
  // the limit is ten seconds.
  const before = process.cpuUsage();
  work();
  const { user, system } = process.cpuUsage(before);
  expect((user + system) / 1e6).toBeLessThan(10);
});

test('a boss fight with very many hits keeps all that is known besides', () => {
  const played = playAttempts([{}]);
  // The untouched fight is recorded first, because the frames of the same evening are changed
  // below. It shows what must survive.
  const [whole] = recordAttempts(played).attempts;
  const end = played.frames.findIndex(({ packetId }) => packetId === 612);
  const last = played.frames[end]!;
  // 36 packets with 7,200 hits each make 259,200 hits, far more than the 80,000 under which the
  // log has to stay.
  const hits = Array.from({ length: 7200 }, () => ({ 3: { 1: 7 } }));
  const crafted = Array.from({ length: 36 }, (_, index) => {
    const skill = { 0: 1, 3: 7, 5: hits };
    // The ids count up from 2 to the power of 62, so each crafted action has its own, and they
    // still fit a signed 64-bit integer.
    const packet = game.encode(608, [[{ 0: BigInt(index) + (1n << 62n), 1: 'DoSkill', 4: skill }]]);
    const bytes = frameOf(608, last.sequence, true, packet);
    return { ...last, packetId: 608, compressed: true, packet, bytes };
  });
  // Nothing is removed: the crafted packets go in directly before the end of the fight, so the end
  // has to be recognised after the flood.
  played.frames.splice(end, 0, ...crafted);
  const [attempt, ...others] = recordAttempts(played).attempts;
  expect(others).toEqual([]);
  const { status, outcome, start } = whole!;
  // The crafted packets delay the end.
  const ended = { ...whole!.end, arrivalTicks: expect.any(BigInt) };
  // The attempt is still complete in all that lies outside the fight. Only the warning and the
  // partial fight tell that packets were left out.
  expect(attempt).toMatchObject({ status, outcome, start, end: ended, warnings: ['truncated'] });
  expect(attempt!.fight).toMatchObject({ state: 'partial', partial: 'truncated' });
  const log = buildBattleLog(attempt!.frames, schema, { mode: 'pve' })!;
  const read = log.actions.flatMap((action) => (action.kind === 'skill' ? action.hits : []));
  expect(read.length).toBeLessThan(80_000);
  expect(log.isCut).toBe(true);
});

test('a data pack with very many keys or levels is judged like any other', () => {
  // The same 200,000 entries serve as keys of the manifest and, by their number, as levels of the
  // catalog. Passing so many values as arguments of one call, as in Math.max(...levels), can
  // overflow the stack, and that would surface here as an error.
  const keys = Array.from({ length: 200_000 }, (_, key) => [`k${key}`, 0]);
  const reading = readPackManifest(JSON.stringify({ formats: Object.fromEntries(keys) }));
  // The manifest has to be refused with an answer, not with an exception.
  expect(reading).toMatchObject({ ok: false });
  const favorStatsPerLevel = keys.map((_, level) => ({ level, stats: [] }));
  const catalog = { ...testCatalog(), favorStatsPerLevel };
  expect(reconstructRanked(unitFromDetail(storedUnit(), { catalog }), 'RANK', catalog)).toBeDefined();
});

test('a flood of frames or of battle ends is passed over', () => {
  const traffic = new Traffic();
  const wire = traffic.wire(1);
  wire.queue();
  // The connection has queued, so the frames count towards a match. All 80,000 together may cause
  // one warning, not one each.
  for (let n = 0; n < 80_000; n++) wire.server(201);
  expect(traffic.look().warnings).toEqual([expect.stringContaining('frames came during this match')]);
  const lobby = traffic.wire(2);
  for (let n = 1; n <= 100; n++) lobby.server(612, endBody(BigInt(n)));
  // The 100 ends on a connection without a match leave 36 warnings, 64 fewer than there were ends.
  expect(traffic.look().warnings).toHaveLength(100 - 64);
});
