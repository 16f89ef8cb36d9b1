/*
 * Feeds small captures, built in memory, through the whole chain and checks which events come out
 * and in what order. Most tests shorten the events to texts first. A game frame is 20 bytes long
 * here, and the sequence numbers rest on that: in a flow that starts at 100, the second frame has
 * sequence number 120 and offset 20.
 */
import { expect, test } from 'vitest';
import { concatBytes } from './bytes.ts';
import { collectCaptureFrames } from './capture-frames.ts';
import { type ChainFeedError, FeederChain } from './feeder-chain.ts';
import { encodePcapng } from './pcapng-writer.ts';
import { gameFrame } from './test-frames.ts';
import { CLIENT, CLIENT_KEY, captured, ethernet, ipv4Packet, SERVER, SERVER_KEY } from './test-packets.ts';
import { type ChainEvent, DecodeError } from './types.ts';

interface Sent {
  from?: typeof CLIENT;
  at?: number;
  seq: number;
  payload?: Uint8Array;
}

/**
 * Indexes start at 0 in every capture built here, but a chain that is fed two captures keeps
 * counting: the first packet of the second one can be packet 1.
 */
function capture(...sent: Sent[]): Uint8Array {
  return encodePcapng(
    sent.map(({ from = SERVER, at = 0, seq, payload = gameFrame() }, index) =>
      captured(ethernet(ipv4Packet({ ...from, seq, payload })), { index, at }),
    ),
  );
}

/** Each event as a short text: its kind, and its packet, offset or reason. */
function brief(events: ChainEvent[]): string[] {
  return events.map((event) => {
    if (event.kind === 'packet') return `packet ${event.packet.index}`;
    if (event.kind === 'frame') return `frame ${event.offset}`;
    if (event.kind === 'data') return `data ${event.streamOffset}`;
    return event.kind === 'expired' ? event.reason : event.code;
  });
}

function failureOf(run: () => unknown): unknown {
  try {
    return run();
  } catch (error) {
    // The error is returned so that its events can be examined too. If nothing is thrown, the
    // result of the call comes back instead and fails the match.
    return error;
  }
}

const half = gameFrame().subarray(0, 9);

test('each packet is followed by its stream events, and each of these by its frames', () => {
  // The first packet carries 29 bytes: a whole frame and 9 bytes of the next. That second frame
  // starts at offset 20 but is complete only with packet 1, so it follows data 29.
  const bytes = capture(
    { seq: 100, payload: concatBytes([gameFrame(), half]) },
    { seq: 129, payload: gameFrame().subarray(9) },
    { from: CLIENT, seq: 5 },
  );
  const expected = [
    'packet 0',
    'data 0',
    'frame 0',
    'packet 1',
    'data 29',
    'frame 20',
    'packet 2',
    'data 0',
    'frame 0',
  ];
  const whole = new FeederChain();
  expect(brief([...whole.feed(bytes), ...whole.close()])).toEqual([...expected, 'end', 'end']);
  // These sizes split blocks at many places. The chains are not closed, so the two end events are
  // absent.
  for (const size of [1, 7, 64]) {
    const chain = new FeederChain();
    const events: ChainEvent[] = [];
    for (let at = 0; at < bytes.length; at += size) events.push(...chain.feed(bytes.subarray(at, at + size)));
    expect(brief(events)).toEqual(expected);
  }
});

test('what a packet makes overdue comes before the packet', () => {
  const chain = new FeederChain();
  chain.feed(capture({ seq: 100, payload: concatBytes([gameFrame(), half]) }));
  // Bytes 29 to 39 of the server's flow never arrive. The client's packet, 5.000001 later, makes
  // that hole overdue, so all that follows from it precedes packet 2. The first gap is the
  // stream's; the second comes from the frame cutter, which had 9 bytes of a frame waiting.
  expect(brief(chain.feed(capture({ seq: 140, at: 1 }, { from: CLIENT, seq: 1, at: 6.000001 })))).toEqual([
    'packet 1',
    'gap',
    'data 40',
    'gap',
    'frame 40',
    'packet 2',
    'data 0',
    'frame 0',
  ]);
});

test('a silent interface moves on, and a flow that ends takes its unfinished frame along', () => {
  const chain = new FeederChain();
  chain.feed(capture({ seq: 100, payload: half }));
  expect(brief(chain.expireIdle((1_700_000_000n + 601n) * 1_000_000n, 0))).toEqual(['idle', 'truncated']);
  // The flow is gone after it expired, so closing must not report its end or its unfinished frame
  // again.
  expect(chain.close()).toEqual([]);
});

test('damage to the capture ends it, but nothing before the damage is lost', () => {
  const damaged = capture({ seq: 100 }, { from: CLIENT, seq: 5 }, { seq: 120 });
  // A PCAPNG block ends with a repeat of its length. Clearing these four bytes damages the third
  // packet alone, and the two before it stay readable.
  damaged.fill(0, damaged.length - 4);
  const message = 'PCAPNG block trailer mismatch';

  const chain = new FeederChain();
  const failure = failureOf(() => chain.feed(damaged)) as ChainFeedError;
  expect(failure).toMatchObject({ name: 'ChainFeedError', message, cause: new DecodeError(message) });
  expect(brief(failure.events)).toEqual(['packet 0', 'data 0', 'frame 0', 'packet 1', 'data 0', 'frame 0']);
  // The failure is permanent: feeding again throws the same cause, but without events, so a caller
  // does not handle the first packets twice.
  expect(failureOf(() => chain.feed(damaged))).toMatchObject({ cause: failure.cause, events: [] });
  expect(brief(chain.close())).toEqual(['end', 'end']);

  const strict = new FeederChain({ strict: true });
  // In strict mode the reader's own error is thrown, without the events of earlier packets, and
  // closing throws it again.
  expect(() => strict.feed(damaged)).toThrow(new DecodeError(message));
  expect(() => strict.close()).toThrow(message);
});

test('a capture that ends in the middle of a block is told by the reader alone', () => {
  const chain = new FeederChain();
  chain.feed(capture({ seq: 100 }, { seq: 120 }).subarray(0, -10));
  expect(brief(chain.close())).toEqual(['end']);
  expect(chain.pcapng.takeWarnings()).toHaveLength(1);
});

test('a whole capture gives its frames flow by flow and one text for the gaps of each', () => {
  const other = { ...CLIENT, sport: 50_001 };
  // The server's flow covers offsets 0 to 20, 30 to 50, 20 to 23 and 55 to 75, in order of
  // arrival. That leaves holes of 7 bytes at 23 and 5 bytes at 50. The flow of the other client
  // port holds only half a frame, so it counts as a stream but gives no frame.
  const result = collectCaptureFrames(
    capture(
      { seq: 100 },
      { from: CLIENT, seq: 5 },
      { seq: 130 },
      { seq: 120, payload: new Uint8Array(3) },
      { from: other, seq: 1, payload: half },
      { seq: 155 },
      { from: CLIENT, seq: 25 },
    ),
    { strict: false },
  );
  expect(result.frames.map(({ flowKey, offset }) => [flowKey, offset])).toEqual([
    [SERVER_KEY, 0],
    [SERVER_KEY, 30],
    [SERVER_KEY, 55],
    [CLIENT_KEY, 0],
    [CLIENT_KEY, 20],
  ]);
  expect(result.warnings).toEqual([
    "TCP gaps in 10.0.0.2:9301 -> 10.0.0.1:50000: ['7 byte(s) missing at offset 23', '5 byte(s) missing at offset 50']",
  ]);
  expect(result).toMatchObject({ tcpStreams: 3, packets: 7 });
  expect(brief(result.streamWarnings)).toEqual(['gap', 'gap']);
  expect(brief(result.expiries)).toEqual(['end', 'end', 'end']);
  expect(brief(result.frameWarnings)).toEqual(['truncated']);
});

test('a caller may use its memory again for every chunk', () => {
  // The packet at 140 arrives before the one at 120, so its bytes must be held while later chunks
  // overwrite the memory.
  const bytes = capture({ seq: 100 }, { seq: 140 }, { seq: 120 }, { from: CLIENT, seq: 5 });
  const whole = new FeederChain();
  const expected = [...whole.feed(bytes), ...whole.close()];
  const chain = new FeederChain({ reusedChunks: true });
  const events: ChainEvent[] = [];
  const memory = new Uint8Array(100);
  for (let at = 0; at < bytes.length; at += memory.length) {
    const chunk = bytes.subarray(at, at + memory.length);
    memory.set(chunk);
    events.push(...chain.feed(memory.subarray(0, chunk.length)));
  }
  // Events are compared only after the memory is cleared, so one that still pointed into it would
  // show zeros.
  memory.fill(0);
  events.push(...chain.close());
  expect(events).toEqual(expected);
});
