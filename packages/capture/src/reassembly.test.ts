/*
 * Feeds hand-made packets to a `TcpFeeder` and checks the stream events that come back: bytes in
 * order, warnings, and the ends of flows. Most tests go through `listener`, which builds a packet
 * from a few parts, keeps both packets and events, and returns the events as short texts made by
 * `told`. The steps of a test share one feeder, so their order and their `at` times are part of
 * the case. Towards the end, random journeys are checked against a simple model of the bytes that
 * came, and one exchange against what tshark makes of it.
 */
import * as fc from 'fast-check';
import { expect, test } from 'vitest';
import { concatBytes } from './bytes.ts';
import { TCP_ACK, TCP_FIN, TCP_RST, TCP_SYN } from './headers.ts';
import { encodePcapng } from './pcapng-writer.ts';
import { TcpFeeder, type TcpFeederOptions } from './reassembly.ts';
import {
  CLIENT,
  CLIENT_KEY,
  captured,
  ETHERNET,
  ethernet,
  ipv4Packet,
  ipv6Packet,
  runTool,
  SERVER,
  SERVER_KEY,
  type SegmentParts,
  text,
} from './test-packets.ts';
import { type CapturedPacket, DecodeError, type InterfaceDescription, type StreamEvent } from './types.ts';

/** An event as a short text: its kind, its place in the stream, and its direction. */
function told(event: StreamEvent): string {
  // The client's flow gets no prefix, the server's gets "server ", and any other flow its source
  // port, so "54096 0 x" is an x at offset 0 from port 54096.
  const side =
    event.flowKey === SERVER_KEY ? 'server ' : event.flowKey === CLIENT_KEY ? '' : `${event.flow.sport} `;
  // What is neither data nor an expiry is a warning, told by its code. " of 9" follows when it
  // counts missing bytes; a null count leaves that part out.
  if (event.kind === 'data') return `${side}${event.streamOffset} ${new TextDecoder().decode(event.bytes)}`;
  if (event.kind === 'expired') return `${side}${event.reason} at ${event.streamOffset}`;
  return `${side}${event.code} at ${event.streamOffset}${event.missingBytes === null ? '' : ` of ${event.missingBytes}`}`;
}

/**
 * The payload is given as text in `data`, so the raw `payload` of the segment parts is taken out.
 */
interface Sent extends Omit<SegmentParts, 'payload'> {
  /** Seconds after the first packet. */
  at?: number;
  /**
   * The interface decides which clock the packet moves and how many ticks a second has.
   */
  on?: InterfaceDescription;
  data?: string;
}

/** A feeder that tells its events in words, fed with segments of the client unless they say otherwise. */
function listener(options?: TcpFeederOptions) {
  // `packets` grows by one with each `feed` of the listener, and its length is the next packet's
  // index. So the `packetIndex` of an event finds its packet in this list.
  const tcp = new TcpFeeder(options);
  const packets: CapturedPacket[] = [];
  const events: StreamEvent[] = [];
  // Keeps the full events and returns their texts. Calls made straight on `tcp` do not pass
  // through here, so their events are missing from `events`.
  const tell = (list: StreamEvent[]) => {
    events.push(...list);
    return list.map(told);
  };
  return {
    tcp,
    packets,
    events,
    // Uses no `this`, so tests can take `feed` out of the object. Without `data` the segment has
    // an empty payload, which can still refresh a flow or carry flags.
    feed({ at = 0, on = ETHERNET, data = '', ...parts }: Sent) {
      const bytes = ethernet(ipv4Packet({ ...parts, payload: text(data) }));
      const packet = captured(bytes, { index: packets.length, at, on });
      packets.push(packet);
      return tell(tcp.feed(packet));
    },
    // Moves time without a packet. The empty packet is built just to turn seconds into ticks of
    // the interface; it is not fed, so counts and indexes stay as they are.
    clock: (at: number, on = ETHERNET) =>
      tell(tcp.expireIdle(captured(text(''), { at, on }).timestampTicks, on.id)),
    close: () => tell(tcp.close()),
  };
}

/**
 * A SYN takes up one sequence number: after a SYN with 100, the first byte of the stream has 101.
 */
const SYN = { flags: TCP_SYN };
const SYN_ACK = { ...SERVER, flags: TCP_SYN | TCP_ACK };
/**
 * A second interface with the same settings. Its packets have a clock of their own, which the
 * tests use to show that time on one interface does not age flows on another.
 */
const OTHER = { ...ETHERNET, id: 1 };

test('bytes are told as soon as they are contiguous, each with its own packet', () => {
  const { feed, events, packets } = listener();
  expect(feed({ seq: 100, data: 'ab' })).toEqual(['0 ab']);
  expect(feed({ seq: 104, data: 'ef', at: 1 })).toEqual([]);
  expect(feed({ seq: 106, data: 'gh', at: 2 })).toEqual([]);
  expect(feed({ seq: 102, data: 'cd', at: 3 })).toEqual(['2 cd', '4 ef', '6 gh']);
  // Held bytes keep the index of the packet that brought them. Packet 3 fills the hole at offset
  // 2, so it is told before packets 1 and 2, which had waited behind it.
  expect(events.map((event) => event.kind === 'data' && event.packetIndex)).toEqual([0, 3, 1, 2]);
  expect(events[2]).toEqual({
    flow: { ipVersion: 4, src: '10.0.0.1', dst: '10.0.0.2', sport: 50_000, dport: 9301 },
    flowKey: CLIENT_KEY,
    direction: 'client-to-server',
    arrivalTicks: packets[1]!.timestampTicks,
    interfaceId: 0,
    tsResolution: 1_000_000,
    sectionIndex: 0,
    kind: 'data',
    bytes: text('ef'),
    streamOffset: 4,
    sequence: 104,
    packetIndex: 1,
  });
  // The bytes are a view into the packet's own buffer, not a copy. Whoever changes that buffer
  // later changes the event too.
  expect(events[2]!.kind === 'data' && events[2]!.bytes.buffer).toBe(packets[1]!.bytes.buffer);
});

test('a flow begins behind its SYN, or at its first payload when that was not seen', () => {
  const seen = listener();
  // The number after 0xffffffff wraps to 0, so "lost" with sequence 0 is at offset 0 and "late"
  // with 4 waits at offset 4.
  expect(seen.feed({ ...SYN, seq: 0xffffffff })).toEqual([]);
  expect(seen.feed({ seq: 4, data: 'late' })).toEqual([]);
  expect(seen.feed({ seq: 0, data: 'lost' })).toEqual(['0 lost', '4 late']);

  const older = listener();
  older.feed({ ...SYN, seq: 100 });
  // The payload lies before the place that the SYN announced, 101. The flow then starts at this
  // payload, instead of treating it as stale.
  expect(older.feed({ seq: 90, data: 'earlier' })).toEqual(['0 earlier']);

  const midStream = listener();
  expect(midStream.feed({ seq: 1000, data: 'now' })).toEqual(['0 now']);
  // With no SYN, offset 0 is fixed at sequence 1000. The six bytes from 990 end before that and
  // cannot get an offset, so they are reported and left out.
  expect(midStream.feed({ seq: 990, data: 'before' })).toEqual(['stale-segment at 0']);
  expect(midStream.events[1]).toMatchObject({
    message: "TCP segment of 6 byte(s) precedes the flow's first delivered byte",
  });
  // Of the bytes from 998, two lie before the start and three repeat "now". What remains, " and
  // then", begins at offset 3; its leading space explains the double space in the text.
  expect(midStream.feed({ seq: 998, data: '..now and then' })).toEqual(['3  and then']);
});

test('repeated bytes are compared, and those told first stay', () => {
  const { feed, events, tcp } = listener();
  feed({ seq: 1, data: 'abcdef' });
  expect(feed({ seq: 1, data: 'abcdef' })).toEqual([]);
  expect(feed({ seq: 3, data: 'cdefgh' })).toEqual(['6 gh']);
  // The segment starts at offset 2. It differs at offsets 3 and 5, yet gives a single warning, at
  // the first difference. Its new byte at offset 8 is still delivered.
  expect(feed({ seq: 3, data: 'cXeXgh!' })).toEqual(['conflicting-overlap at 3', '8 !']);
  expect(events[2]).toMatchObject({
    message: 'Conflicting TCP retransmission at stream offset 3; delivered bytes kept',
    missingBytes: null,
    packetIndex: 3,
  });
  expect(tcp.stats).toMatchObject({ conflicts: 1, warnings: 1 });
});

test('of two segments behind a hole the one that came first stays', () => {
  const { feed } = listener();
  feed({ seq: 0, data: 'a' });
  feed({ seq: 2, data: 'cd' });
  feed({ seq: 2, data: 'cX' });
  // The clash between the two held segments is told when the hole closes, behind the data it
  // concerns, and the bytes of the earlier segment are the ones delivered.
  expect(feed({ seq: 1, data: 'b' })).toEqual(['1 b', '2 cd', 'conflicting-overlap at 3']);
});

test('only the last delivered bytes are compared', () => {
  const { feed } = listener({ overlapWindowBytes: 4 });
  for (let at = 0; at < 12; at += 3) feed({ seq: at, data: 'abc' });
  // Twelve bytes were delivered and the window holds the last four, offsets 8 to 11. This segment
  // ends at offset 7, so its wrong start goes unnoticed. The next one reaches offset 11, where X
  // meets the delivered c.
  expect(feed({ seq: 0, data: 'XXXabcab' })).toEqual([]);
  expect(feed({ seq: 0, data: 'XXXabcabcabX' })).toEqual(['conflicting-overlap at 11']);
});

test('a hole is waited for, and given up when its earliest held packet is too old', () => {
  const { feed, events, clock, packets } = listener();
  feed({ seq: 0, data: 'a' });
  feed({ seq: 10, data: 'b', at: 1 });
  feed({ seq: 20, data: 'c', at: 3 });
  // The packet at second 1 is exactly five seconds old here, which is not yet too old. The clock
  // of the other interface does not count for it, however far it runs.
  expect(clock(6)).toEqual([]);
  expect(clock(100, OTHER)).toEqual([]);
  // This packet has exactly the nine missing bytes, but its own time makes the hole too old.
  // Overdue holes are given up before the packet's payload is looked at, so the bytes come too
  // late and are not told.
  expect(feed({ seq: 1, data: '123456789', at: 6.000001 })).toEqual(['gap at 1 of 9', '10 b']);
  expect(events[1]).toMatchObject({
    message: 'TCP gap detected; 9 byte(s) missing at stream offset 1 (hole outlived the gap timeout)',
    arrivalTicks: packets[1]!.timestampTicks,
    packetIndex: 1,
  });
  // The second hole has its own age, counted from the packet at second 3, so it outlives the first
  // by two seconds.
  expect(clock(8.000001)).toEqual(['gap at 11 of 9', '20 c']);
});

test('a hole is as old as the earliest packet behind it, wherever that lies', () => {
  const behind = listener();
  behind.feed({ seq: 0, data: 'a' });
  behind.feed({ seq: 10, data: 'b', at: 5 });
  behind.feed({ seq: 20, data: 'c', at: 1 });
  // The packet from second 1 lies behind both holes, so both are overdue, although the nearer
  // packet, from second 5, is just over one second old.
  expect(behind.clock(6.000001)).toEqual(['gap at 1 of 9', '10 b', 'gap at 11 of 9', '20 c']);

  const before = listener();
  before.feed({ seq: 0, data: 'a' });
  before.feed({ seq: 20, data: 'c', at: 5 });
  before.feed({ seq: 10, data: 'b', at: 1 });
  // Here the old packet lies behind the first hole alone. Once it is told, the oldest one still
  // held is from second 5, so the second hole goes on waiting.
  expect(before.clock(6.000001)).toEqual(['gap at 1 of 9', '10 b']);
});

test('a hole that is too old is given up once', () => {
  const { tcp, feed } = listener();
  feed({ seq: 0, data: 'a' });
  feed({ seq: 10, data: 'b' });
  const late = captured(text(''), { at: 9 }).timestampTicks;
  // Called on the feeder directly, with the ticks, the interface id and the ticks per second. The
  // second call finds nothing left to give up.
  expect(tcp.declareOverdueGaps(late, 0, 1_000_000).map(told)).toEqual(['gap at 1 of 9', '10 b']);
  expect(tcp.declareOverdueGaps(late, 0, 1_000_000)).toEqual([]);
});

test('a damaged sequence number does not make all that follows it seem old, and a long hole stays one', () => {
  const far = 2 ** 25;
  const damaged = listener();
  damaged.feed({ seq: 0, data: 'ab' });
  damaged.feed({ seq: far + 2, data: 'cd' });
  expect(damaged.feed({ seq: 4, data: 'ef', at: 6 })).toEqual([`gap at 2 of ${far}`, `${far + 2} cd`]);
  // After the jump to `far + 2` the sender goes on at its old numbers. The count resumes at
  // sequence 2, where it stood before the jump, while offsets run on from `far + 4`. So bytes 2
  // and 3 are the gap of 2, and "ef" with sequence 4 gets offset `far + 6`.
  expect(damaged.feed({ seq: 6, data: 'gh', at: 12 })).toEqual([
    `gap at ${far + 4} of 2`,
    `${far + 6} ef`,
    `${far + 8} gh`,
  ]);

  const blind = listener();
  blind.feed({ seq: 0, data: 'ab' });
  blind.feed({ seq: far, data: 'cd' });
  // Here the next segment continues behind the jump, so the hole was real. A segment with the old
  // number 2 is then not told.
  expect(blind.feed({ seq: far + 2, data: 'ef', at: 6 })).toEqual([
    `gap at 2 of ${far - 2}`,
    `${far} cd`,
    `${far + 2} ef`,
  ]);
  expect(blind.feed({ seq: 2, data: 'old', at: 7 })).toEqual([]);
});

test('packets that are none of ours move the clock too', () => {
  const { feed, tcp } = listener();
  feed({ seq: 0, data: 'a' });
  feed({ seq: 10, data: 'b' });
  // The ports belong to no flow of interest, so no flow is opened and "x" is not told, but the
  // packet's time still makes the hole overdue.
  expect(feed({ sport: 443, dport: 9401, data: 'x', at: 6 })).toEqual(['gap at 1 of 9', '10 b']);
  const fragment = ipv4Packet({});
  // Sets the "more fragments" flag in the IPv4 header. The packet is refused with a warning, and
  // yet its time, 700, ends the idle flow.
  fragment[6] = 0x20;
  const packet = captured(ethernet(fragment), { index: 77, at: 700 });
  expect(tcp.feed(packet).map(told)).toEqual(['idle at 11']);
  expect(tcp.takeWarnings()).toEqual(['Fragmented IPv4 packets are unsupported (packet 77)']);
  // The statistics count by the bare text, without the packet number, so that repeats of one
  // trouble add up under one key.
  expect(tcp.stats.packetWarnings).toEqual(new Map([['Fragmented IPv4 packets are unsupported', 1]]));
  expect(tcp.stats).toMatchObject({ packets: 4, segments: 3, flowsSeen: 1 });
});

test('no flow holds more than its limit, and all together no more than theirs', () => {
  const one = listener({ maxReorderBytes: 10 });
  one.feed({ seq: 0, data: 'a' });
  one.feed({ seq: 5, data: '12345' });
  one.feed({ seq: 15, data: '12345' });
  // Ten bytes are held, exactly the limit, and this one would be the eleventh. All three holes of
  // the flow are then given up, not just enough of them to get below the limit.
  expect(one.feed({ seq: 25, data: '!' })).toEqual([
    'gap at 1 of 4',
    '5 12345',
    'gap at 10 of 5',
    '15 12345',
    'gap at 20 of 5',
    '25 !',
  ]);
  expect(one.events[1]).toMatchObject({ message: expect.stringContaining('(reorder buffer full)') });

  const all = listener({ maxHeldBytes: 10 });
  for (const sport of [1, 2, 3]) all.feed({ sport, seq: 0, data: 'a' });
  all.feed({ sport: 1, seq: 2, data: '1234' });
  all.feed({ sport: 2, seq: 2, data: '12345' });
  // Flows 1 and 2 hold nine bytes together, and two more make eleven. Flow 2, which holds the
  // most, gives up its hole, although it was flow 3 that went over the limit.
  expect(all.feed({ sport: 3, seq: 2, data: '12' })).toEqual(['2 gap at 1 of 1', '2 2 12345']);
  expect(all.events[3]).toMatchObject({
    message: expect.stringContaining('(held bytes across flows over the limit)'),
  });
});

test('a flood of tiny segments behind a hole is bounded by its number', () => {
  const { feed, events } = listener();
  feed({ seq: 0, data: 'a' });
  // Sends 4097 single bytes, from the highest sequence number down and two apart, so that none
  // joins another. They are few in bytes but many in pieces. With the last one they are all told,
  // which makes 4098 data events with the first "a".
  for (let i = 0; i <= 4096; i++) feed({ seq: 100_000 - i * 2, data: 'b' });
  expect(events.filter(({ kind }) => kind === 'data')).toHaveLength(4098);
});

test('each direction ends when it was silent for too long', () => {
  const { feed, clock, events } = listener();
  feed({ seq: 0, data: 'a' });
  feed({ ...SERVER, data: 'b', at: 10 });
  // A segment without data also counts as a sign of life, so the client's silence starts at second
  // 20 and the server's at second 10.
  feed({ at: 20 });
  // Exactly 600 seconds of silence is still allowed; the smallest step beyond ends the flow. The
  // end bears the time of the packet that found it idle, not that of the flow's last packet.
  expect(clock(610)).toEqual([]);
  expect(feed({ ...CLIENT, at: 610.000001 })).toEqual(['server idle at 1']);
  expect(events.at(-1)!.arrivalTicks).toBe(captured(text(''), { at: 610.000001 }).timestampTicks);
  expect(clock(1210.5, OTHER)).toEqual([]);
  expect(clock(1210.5)).toEqual(['idle at 1']);
});

test('a clock that jumps back neither ends flows nor keeps them for ever', () => {
  const { feed } = listener();
  feed({ data: 'a', at: 5000 });
  feed({ ...SERVER, data: 'b', at: 5000 });
  // The client's last time becomes 0 with this packet. Had it stayed at 5000, the flow would look
  // fresh for the next 5000 seconds; so it ends at second 601, after more than 600 seconds.
  expect(feed({ data: 'a', at: 0 })).toEqual([]);
  expect(feed({ ...SERVER, at: 600 })).toEqual([]);
  expect(feed({ ...SERVER, at: 601 })).toEqual(['idle at 1']);
});

test('a flow ends at the first packet of its interface that finds it idle, whatever the clocks do', async () => {
  // Resolutions from one tick a second to a thousand million, since the same span of time must
  // give the same verdict in each.
  const interfaces = [1, 1_000_000, 1_000_000_000].map((tsResolution, id) => ({
    ...ETHERNET,
    id,
    tsResolution,
  }));
  // The extra interface shares its id with the first of the list but has another resolution. The
  // passes lie around the limit of 30 seconds, and -30 turns the clock back.
  const step = fc.record({
    on: fc.constantFrom(...interfaces, { ...ETHERNET, tsResolution: 1000 }),
    sport: fc.integer({ min: 1, max: 4 }),
    pass: fc.oneof(fc.nat({ max: 9 }), fc.constantFrom(-30, 30, 31, 59, 60, 200)),
    data: fc.constantFrom('', 'x'),
  });
  await fc.assert(
    fc.property(fc.array(step, { minLength: 30, maxLength: 30 }), (steps) => {
      const plain = listener({ idleTimeoutSeconds: 30 });
      const watched = listener({ idleTimeoutSeconds: 30 });
      let at = 1000;
      for (const { pass, ...sent } of steps) {
        at += pass;
        const told = plain.feed({ ...sent, at });
        // The clock is asked first, for the same moment as the packet. If `feed` by itself missed
        // an idle flow or told it in another order, the two lists would differ.
        expect([...watched.clock(at, sent.on), ...watched.feed({ ...sent, at })]).toEqual(told);
      }
    }),
    { numRuns: 400 },
  );
});

test('a connection ends with its second FIN, and its stray segments open nothing for a while', () => {
  const { feed, tcp } = listener();
  feed({ ...SYN, seq: 9 });
  feed({ ...SYN_ACK, seq: 99, ack: 10 });
  feed({ seq: 10, data: 'ask' });
  feed({ ...SERVER, seq: 100, data: 'answer' });
  expect(feed({ seq: 13, flags: TCP_FIN | TCP_ACK })).toEqual([]);
  // The first FIN is kept quiet; with the second, both directions end together, after the last
  // data. The FIN's offset is the number of bytes before it: six of "answer" and one "!" give 7.
  expect(feed({ ...SERVER, seq: 106, data: '!', flags: TCP_FIN | TCP_ACK, at: 1 })).toEqual([
    'server 6 !',
    'fin at 3',
    'server fin at 7',
  ]);
  // The flows are gone, but a tombstone stays, so that late repeats do not open a new flow, and so
  // does the order of both flows.
  expect(tcp.retained()).toEqual({ flows: 0, synSequences: 0, connections: 0, tombstones: 1, flowOrders: 2 });
  // Exactly 60 seconds after the end at second 1, the repeat is still dropped. Half a second later
  // it opens a flow, whose offsets go on at 3 instead of starting again.
  expect(feed({ seq: 10, data: 'ask', at: 61 })).toEqual([]);
  expect(tcp.stats.droppedSegments).toBe(1);
  expect(feed({ seq: 10, data: 'ask', at: 61.5 })).toEqual(['3 ask']);
});

test('a connection whose FINs came early waits for what is missing before them', () => {
  const { feed, tcp, clock } = listener();
  // Both sides send three bytes and a FIN, but the server's last segment starts at 5, so its bytes
  // 3 and 4 are missing. Just the events of that last segment are returned.
  const close = (at: number) => {
    feed({ seq: 0, data: 'ask', at });
    feed({ ...SERVER, seq: 0, data: 'ans', at });
    feed({ seq: 3, flags: TCP_FIN | TCP_ACK, at });
    return feed({ ...SERVER, seq: 5, data: 'r', flags: TCP_FIN | TCP_ACK, at });
  };
  expect(close(0)).toEqual([]);
  expect(feed({ ...SERVER, seq: 3, data: 'we', at: 1 })).toEqual(['server 3 we', 'server 5 r']);
  // Filling the hole told the data; the end of the connection follows when the clock is next
  // looked at, even without any time passing.
  expect(clock(1)).toEqual(['fin at 3', 'server fin at 6']);
  // Bytes that never come are waited for as long as the bytes of any hole.
  feed({ ...SYN, seq: 0xffffffff, at: 2 });
  expect(close(3)).toEqual([]);
  expect(clock(8)).toEqual([]);
  // Offsets go on from the first connection: the client's three bytes end at 6, the server's at 9.
  // Its two lost bytes are 9 and 10, so "r" is at 11 and the FIN at 12.
  expect(clock(8.1)).toEqual(['fin at 6', 'server gap at 9 of 2', 'server 11 r', 'server fin at 12']);
  expect(tcp.retained()).toMatchObject({ flows: 0, connections: 0, tombstones: 1 });
});

test("a keep-alive's one old byte is no conflict", () => {
  const { feed, tcp } = listener();
  feed({ seq: 0, data: 'abc' });
  // The byte lies one before the next expected number and differs from the delivered "c". That is
  // what a TCP keep-alive may look like, so it is not counted as a conflict.
  expect(feed({ seq: 2, data: '\0' })).toEqual([]);
  expect(tcp.stats).toMatchObject({ conflicts: 0, warnings: 0 });
});

test('a SYN starts a new connection at once after an end', () => {
  const { feed } = listener({ recordFlowOrder: false });
  feed({ seq: 0, data: 'old' });
  feed({ seq: 5, data: '!' });
  // The segment's own data is taken first and closes the hole before "!", and then the flow ends.
  // With both flags set, the end is told as a reset.
  expect(feed({ seq: 3, data: '..', flags: TCP_RST | TCP_FIN })).toEqual(['3 ..', '5 !', 'rst at 6']);
  expect(feed({ ...SYN, seq: 70 })).toEqual([]);
  // No tombstone of the old connection holds this back: it waits for the byte with sequence 71 and
  // is told with it. With `recordFlowOrder` off, the offsets start at 0 again.
  expect(feed({ seq: 72, data: 'ew' })).toEqual([]);
  expect(feed({ seq: 71, data: 'n' })).toEqual(['0 n', '1 ew']);
});

test('flows that share a place among the remembered names stay apart', () => {
  const { feed, tcp } = listener();
  // Ports 50000 and 54096 have the same lowest twelve bits, so a table placed by those bits would
  // put both flows in one place. Taking turns between them shows that neither gets the other's
  // state.
  const other = { sport: CLIENT.sport + 4096 };
  expect(feed({ seq: 1, data: 'a' })).toEqual(['0 a']);
  expect(feed({ ...other, seq: 500, data: 'x' })).toEqual(['54096 0 x']);
  expect(feed({ seq: 2, data: 'b' })).toEqual(['1 b']);
  expect(feed({ ...other, seq: 501, flags: TCP_RST })).toEqual(['54096 rst at 1']);
  expect(feed({ ...other, seq: 501, data: 'late' })).toEqual([]);
  expect(feed({ seq: 3, data: 'c', flags: TCP_RST })).toEqual(['2 c', 'rst at 3']);
  expect(feed({ seq: 4, data: 'late' })).toEqual([]);
  expect(tcp.stats.droppedSegments).toBe(2);
});

test('a new SYN on open flows is a new connection; a repeated one and an answer are not', () => {
  const { feed, events, tcp } = listener();
  feed({ ...SYN, seq: 9, data: 'fast open!' });
  expect(feed({ ...SYN_ACK, seq: 99, ack: 20 })).toEqual([]);
  // The same SYN with the same sequence number is a repeat, so its ten bytes are not told twice.
  expect(feed({ ...SYN, seq: 9, data: 'fast open!' })).toEqual([]);
  feed({ seq: 25, data: 'held' });
  feed({ ...SERVER, seq: 100, data: 'yes' });
  // The old flows are finished first: what the client still held is told behind its gap, and then
  // both directions end. The offsets do not restart, so the new connection's first byte is at 19.
  expect(feed({ ...SYN, seq: 7000 })).toEqual([
    'reused-connection at 10',
    'gap at 10 of 5',
    '15 held',
    'reused at 19',
    'server reused at 3',
  ]);
  expect(events.at(-5)).toMatchObject({ message: 'Reused TCP connection; new SYN on an open 4-tuple' });
  expect(events.at(-4)).toMatchObject({ message: expect.stringContaining('(flow expired (reused))') });
  expect(tcp.retained()).toMatchObject({ tombstones: 0, synSequences: 1 });
  expect(feed({ seq: 7001, data: 'anew' })).toEqual(['19 anew']);
});

test('what an earlier attempt left behind does not touch the next connection', () => {
  const { feed } = listener();
  feed({ ...SYN, seq: 1 });
  feed({ ...SYN_ACK, seq: 500, ack: 2 });
  feed({ ...SYN, seq: 9000 });
  // The answer to the first attempt announced 501. If that were still in force, "hello" with 510
  // would wait behind a hole of nine bytes.
  expect(feed({ ...SERVER, seq: 510, data: 'hello' })).toEqual(['server 0 hello']);

  const closed = listener();
  closed.feed({ seq: 5000, flags: TCP_FIN });
  closed.feed({ ...SYN, seq: 70 });
  closed.feed({ seq: 71, data: 'ask' });
  // The client's FIN belongs to the time before the SYN. If it still counted, this server FIN
  // would be the second and would end the new connection.
  expect(closed.feed({ ...SERVER, data: 'bye', flags: TCP_FIN })).toEqual(['server 0 bye']);

  const unseen = listener();
  unseen.feed({ seq: 5000, flags: TCP_FIN });
  unseen.feed({ seq: 6000, data: 'ask' });
  expect(unseen.feed({ ...SERVER, data: 'bye', flags: TCP_FIN })).toEqual(['server 0 bye']);
  expect(unseen.feed({ seq: 6003, flags: TCP_FIN })).toEqual(['fin at 3', 'server fin at 3']);
});

test('the flow limit closes flows without a game frame first, then the quietest', () => {
  const carrying = new Set<string>();
  // `carriedFrame` looks into the set when the feeder asks, so adding a key later changes the next
  // choice.
  const { feed, events } = listener({ maxFlows: 3, carriedFrame: (key) => carrying.has(key) });
  feed({ data: 'a' });
  carrying.add(CLIENT_KEY);
  feed({ sport: 2, data: 'long' });
  feed({ sport: 3, data: 'long' });
  feed({ sport: 2, seq: 4 });
  // The client has the fewest bytes but carried a frame, so it is spared. Flows 2 and 3 both
  // delivered four bytes; flow 2 had a packet since, so flow 3 is the quieter one and goes.
  expect(feed({ sport: 4, data: 'xy' })).toEqual(['3 flow-limit at 4', '3 evicted at 4', '4 0 xy']);
  const limit = 'TCP flow limit: 3 flows open, so this one was closed to open another: ';
  expect(events.at(-3)).toMatchObject({
    message: `${limit}it had carried no game frame, and delivered the fewest bytes of those that had not`,
  });
  expect(feed({ sport: 5, data: 'z' })).toEqual(['4 flow-limit at 2', '4 evicted at 2', '5 0 z']);
  carrying.add('v4 10.0.0.1:2>10.0.0.2:9301').add('v4 10.0.0.1:5>10.0.0.2:9301');
  // Now each open flow has carried a frame. The client and flow 5 both delivered one byte, and the
  // client, silent for longer, is closed.
  expect(feed({ sport: 6, data: 'z' })[0]).toBe('flow-limit at 1');
  expect(events.at(-3)).toMatchObject({
    message: `${limit}every open flow had carried a game frame, and it had delivered the fewest bytes`,
  });
});

test('what is remembered beside the flows is bounded, and swept as the clock goes on', () => {
  const { feed, tcp } = listener({ maxBookkeeping: 3 });
  feed({ ...SYN, sport: 1 });
  feed({ sport: 1, seq: 1, data: 'open' });
  // Port 1 already has a SYN record, so the third of these exceeds the limit of three, and one
  // record is forgotten with a warning.
  for (const sport of [2, 3, 4]) feed({ ...SYN, sport });
  expect(tcp.takeWarnings()).toEqual(['TCP bookkeeping full: the oldest SYN record was forgotten']);
  expect(tcp.stats.forgottenEntries).toBe(1);
  for (const sport of [5, 6]) feed({ sport, flags: TCP_FIN });
  feed({ sport: 1, seq: 5, at: 300 });
  // Second 700 on the other interface sweeps nothing here. The same second on the first interface
  // does, while flow 1 stays open because it was heard at second 300.
  feed({ sport: 8, at: 700, on: OTHER });
  expect(tcp.retained()).toMatchObject({ flows: 1, synSequences: 3, connections: 3 });
  feed({ sport: 1, seq: 5, at: 700 });
  expect(tcp.retained()).toEqual({ flows: 1, synSequences: 1, connections: 1, tombstones: 0, flowOrders: 1 });
});

test('the end of the capture ends every flow in the order of opening, at its own last packet', () => {
  const { feed, close, events, tcp } = listener();
  feed({ ...SERVER, data: 'a', at: 1 });
  feed({ data: 'b', at: 2 });
  feed({ data: 'd', seq: 3, at: 3 });
  expect(tcp.activeFlows().map(({ sport }) => sport)).toEqual([9301, 50_000]);
  expect(close()).toEqual(['server end at 1', 'gap at 1 of 2', '3 d', 'end at 4']);
  // The remainder takes off the start time of the capture, leaving ticks since the first second:
  // 1_000_000 is one second. The gap and the end of the client's flow both bear the time of its
  // last packet.
  expect(events.slice(2).map(({ arrivalTicks }) => arrivalTicks % 1_000_000_000n)).toEqual([
    1_000_000n,
    3_000_000n,
    3_000_000n,
    3_000_000n,
  ]);
  expect([SERVER_KEY, CLIENT_KEY, 'other'].map((key) => tcp.flowOrder(key))).toEqual([0, 1, null]);
});

test('strict: nothing before the end, and then all of it from the lowest sequence number', () => {
  const { feed, close } = listener({ strict: true });
  expect(feed({ seq: 4, data: 'ef', at: 1 })).toEqual([]);
  // Neither the hole nor the long silence is reported in strict mode. This segment covers
  // 0xfffffffe to 1, across the wrap, so its "d" clashes with the X that follows.
  expect(feed({ seq: 0xfffffffe, data: 'abcd', at: 9000 })).toEqual([]);
  expect(feed({ seq: 1, data: 'X..', flags: TCP_FIN })).toEqual([]);
  expect(close).toThrow(new DecodeError('Conflicting TCP retransmission'));

  const good = listener({ strict: true });
  good.feed({ seq: 2, data: 'ef' });
  good.feed({ seq: 0xfffffffe, data: 'abcd' });
  expect(good.close()).toEqual(['0 abcd', '4 ef', 'end at 6']);
});

test('strict: the first trouble fails the feeder for good', () => {
  const gap = listener({ strict: true });
  gap.feed({ seq: 0, data: 'a' });
  gap.feed({ seq: 2, data: 'c' });
  const missing = new DecodeError('TCP gap detected; capture is incomplete');
  expect(gap.close).toThrow(missing);
  // After a failure the feeder gives the same error again, even for a harmless packet, so a caller
  // cannot go on with half a stream.
  expect(() => gap.feed({})).toThrow(missing);

  const reused = listener({ strict: true });
  reused.feed({ ...SYN, seq: 1 });
  reused.feed({ ...SYN, seq: 1 });
  const twice = new DecodeError('Reused TCP connection; capture one match at a time');
  expect(() => reused.feed({ ...SYN, seq: 2 })).toThrow(twice);
  expect(reused.close).toThrow(twice);

  const unreadable = new TcpFeeder({ strict: true });
  const packet = captured(text('cut'), { on: { ...ETHERNET, linkType: 0 } });
  expect(() => unreadable.feed(packet)).toThrow('Truncated NULL/LOOP header');
});

/** A stream whose byte at each place is known. */
function streamBytes(length: number): Uint8Array {
  // The first term repeats after 256 bytes; the second adds 7 for each such block. So byte 0 is 0
  // and byte 256 is 7, and data shifted by a whole block is noticed.
  return Uint8Array.from({ length }, (_, i) => (i * 31 + (i >> 8) * 7) & 0xff);
}

/** What a network does to a stream: pieces lost, late and repeated, in an order of its own. */
const journeys = fc.record({
  isn: fc.constantFrom(0, 0x7fffffff, 0xffffff00, 0xffffffff),
  sawSyn: fc.boolean(),
  ipVersion: fc.constantFrom(4, 6),
  pieces: fc.array(
    fc.record({
      start: fc.nat({ max: 900 }),
      length: fc.integer({ min: 1, max: 120 }),
      delay: fc.nat({ max: 6 }),
      isLost: fc.integer({ min: 0, max: 9 }).map((dice) => dice === 0),
    }),
    { minLength: 1, maxLength: 60 },
  ),
});

test('whatever a network does to a stream: told are exactly the bytes that came, in order', async () => {
  await fc.assert(
    fc.property(journeys, ({ isn, sawSyn, ipVersion, pieces }) => {
      // Pieces end at 1020 at the latest, so there are unmarked bytes at the end and the search
      // for the first one below finds a place.
      const stream = streamBytes(1100);
      const build = ipVersion === 4 ? ipv4Packet : ipv6Packet;
      const tcp = new TcpFeeder({ overlapWindowBytes: 64 });
      if (sawSyn) tcp.feed(captured(ethernet(build({ ...SYN, seq: isn }))));
      // A piece's turn is its place in the stream plus its delay, so it falls back by a few places
      // at most. Turns are given before lost pieces are taken out.
      const arrived = pieces
        .toSorted((a, b) => a.start - b.start)
        .map((piece, i) => ({ ...piece, turn: i + piece.delay }))
        .filter(({ isLost }) => !isLost)
        .sort((a, b) => a.turn - b.turn);

      // The model: a mark for each byte that came, and the first unmarked one as the end of what can be told.
      const came = new Uint8Array(1100);
      // Without a SYN the first piece to arrive fixes offset 0, and what lies before it can no
      // longer be told.
      const first = sawSyn ? 0 : (arrived[0]?.start ?? 0);
      const out = new Uint8Array(1100);
      let next = first;
      const take = (events: StreamEvent[]) => {
        for (const event of events) {
          // Repeated pieces are cut from the same stream, so a conflict would mean that bytes were
          // put in the wrong place.
          expect(event.kind === 'warning' ? event.code : event.kind).not.toBe('conflicting-overlap');
          if (event.kind === 'warning' && event.code !== 'gap') continue;
          expect(event.streamOffset + first).toBe(next);
          if (event.kind === 'warning') {
            // A gap may cover just bytes that did not come; one that did would have been lost by
            // the feeder.
            expect(came.subarray(next, next + event.missingBytes!)).not.toContain(1);
            next += event.missingBytes!;
          } else if (event.kind === 'data') {
            out.set(event.bytes, next);
            next += event.bytes.length;
          }
        }
      };
      for (const { start, length } of arrived) {
        // The lower bound cuts off what lies before the start; a piece wholly before it marks
        // nothing.
        came.fill(1, Math.max(start, first), Math.max(start + length, first));
        const seq = (isn + 1 + start) >>> 0;
        take(tcp.feed(captured(ethernet(build({ seq, payload: stream.subarray(start, start + length) })))));
        const end = came.indexOf(0, first);
        // After each packet, everything up to the first hole must have been told, neither later
        // nor further.
        expect(next).toBe(end);
      }
      take(tcp.close());
      expect(next).toBe(Math.max(came.lastIndexOf(1) + 1, arrived.length > 0 ? first : 0));
      // Places that were not told stay 0 in `out`, and the product makes them 0 in the expected
      // stream too.
      expect(out).toEqual(stream.map((byte, i) => byte * came[i]!));
    }),
    { numRuns: 600 },
  );
});

test('the streams are those that tshark follows', () => {
  const { packets, feed, close, events } = listener();
  feed({ ...SYN, seq: 0xfffffff0 });
  feed({ ...SYN_ACK, seq: 500, ack: 0xfffffff1 });
  // Contains swapped, repeated and reversed pieces but loses none. The client's piece 3 starts at
  // sequence 0, as 0xfffffff1 plus 15 wraps.
  const order = [0, 2, 1, 3, 3, 6, 5, 4, 7, 2, 8, 9];
  for (const i of order) {
    feed({ seq: (0xfffffff1 + i * 5) >>> 0, ack: 501, data: `ask ${i}` });
    feed({ ...SERVER, seq: 501 + i * 8, ack: 0xfffffff1, data: `answer ${i}` });
  }
  close();
  const output = runTool(
    'tshark',
    ['-r', 'IN', '-q', '-z', 'follow,tcp,raw,0'],
    encodePcapng(packets),
  ).toString();
  const lines = output.split('\n').filter((line) => /^\t?[0-9a-f]+$/.test(line));
  for (const [key, isServer] of [
    [CLIENT_KEY, false],
    [SERVER_KEY, true],
  ]) {
    const own = events.flatMap((event) =>
      event.kind === 'data' && event.flowKey === key ? [event.bytes] : [],
    );
    // tshark indents the lines of one side with a tab. The hex is joined before comparing, since
    // its lines need not be cut where the events are.
    const theirs = lines.filter((line) => line.startsWith('\t') === isServer).map((line) => line.trim());
    expect(concatBytes(own).toHex()).toBe(theirs.join(''));
  }
});
