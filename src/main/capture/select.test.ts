/*
 * Checks how an adapter is picked for a capture: first the matching and ordering of names by
 * themselves, then whole selections against fake probes. The adapters come from listing text that
 * goes through the real parser, so their numbers and lines are those a choice can name. A fake
 * probe answers, throws, or hangs until it is cancelled, which lets a test tell a probe that saw
 * nothing from one that was cut short. The selection tests then cover each way a choice can end,
 * up to the wording of its failure.
 */
import { expect, test } from 'vitest';
import { parseInterfaceList } from './adapters.ts';
import { captureCoded, captureFailure, captureText } from './errors.ts';
import { defaultRouteMatch, findCandidate, orderCandidates, selectInterface } from './select.ts';
import type { AdapterProbe } from './types.ts';

const [A, B, C, D, E] = ['en1', 'en2', 'en3', 'en4', 'en5'];
/**
 * An adapter's number is its place in the call, counted from 1: `adapters('en1', 'lo0')` lists `2.
 * lo0`, so the choice `2` means lo0.
 */
const adapters = (...names: string[]) =>
  parseInterfaceList(names.map((name, i) => `${i + 1}. ${name}`).join('\n'));

/** A probe whose answers the test gives, and the names it was asked for. */
function probes(answers: Record<string, boolean | Error>) {
  const asked: string[] = [];
  const probe: AdapterProbe = async ({ name }, cancel) => {
    // Noted before the answer is looked up, so probes that throw or hang are counted too.
    asked.push(name);
    const answer = answers[name];
    if (answer instanceof Error) throw answer;
    if (answer !== undefined) return answer;
    // A name without an answer hangs until the cancel. The event cannot be missed, because
    // `probeAll` looks at `cancel.aborted` right before it calls the probe.
    return new Promise((resolve) => cancel.addEventListener('abort', () => resolve(false)));
  };
  return { asked, probe };
}

const refused = (name: string) =>
  captureFailure('probe-failed', 'probe-failed', { adapter: name, status: 'exit 2: permission denied' });

test('the network cards are probed, led by the adapter of the default route', () => {
  const order = (hint: string | null, ...names: string[]) =>
    orderCandidates(adapters(...names), hint).map(({ name }) => name);
  // Case does not matter, and the leader is moved to the front rather than listed twice.
  expect(order('EN3', 'en1', 'en2', 'en3')).toEqual(['en3', 'en1', 'en2']);
  expect(order('utun3', 'en1', 'utun3')).toEqual(['utun3', 'en1']);
  // No name here passes as a network card, so the pool falls back to whatever is neither loopback
  // nor extcap.
  expect(order(null, 'lo0', 'utun3', 'bridge0', 'sshdump')).toEqual(['utun3', 'bridge0']);
  expect(order('lo0', 'lo0', 'en1')).toEqual(['en1']);
  // The hint is part of en1's description but equals en2's, and an exact match wins over an
  // earlier partial one.
  expect(order('Ethernet', 'en1 (Ethernet 2)', 'en2 (Ethernet)')).toEqual(['en2', 'en1']);
});

test('an adapter is known by its name, number, description or line', () => {
  const [adapter] = adapters('en1 (USB LAN)');
  const match = (hint: string) => defaultRouteMatch(adapter!, hint);
  // `lan` lies within `usb lan` and has the three letters that a partial match needs; `la` is too
  // short, and a blank hint is trimmed to nothing.
  expect(['EN1', '1', 'usb lan', 'lan', 'la', ' '].map(match)).toEqual([
    'exact',
    'exact',
    'exact',
    'partial',
    null,
    null,
  ]);
  // Unlike a route hint, a choice is not compared with the description alone, so `usb lan` finds
  // nothing.
  const found = ['En1 ', '1', '1. EN1 (usb lan)', 'usb lan', ''].map((choice) =>
    findCandidate([adapter!], choice),
  );
  expect(found).toEqual([adapter, adapter, adapter, null, null]);
});

test('the first adapter that sees a packet ends the other probes', async () => {
  const { asked, probe } = probes({ en4: true });
  const selection = await selectInterface(adapters(A, B, C, D, E), probe, { defaultRoute: null });
  // Four workers take en1 to en4 at once. The answer of en4 cancels the round before a worker
  // comes to en5, which is therefore marked as aborted without having been asked.
  expect(asked).toEqual([A, B, C, D]);
  expect(selection).toMatchObject({ reason: 'probe', manual: null, selected: { name: D } });
  expect(selection.probes.map(({ sawPacket, aborted }) => [sawPacket, aborted])).toEqual([
    [false, true],
    [false, true],
    [false, true],
    [true, false],
    [false, true],
  ]);
});

test('the order decides between two adapters that see packets at once', async () => {
  // This probe ignores its cancel, so en1 still reports a packet 20 ms after en2 has ended the
  // round. The winner is the first in order, not the first to answer.
  const late: AdapterProbe = async ({ name }) => {
    if (name === A) await new Promise((resolve) => setTimeout(resolve, 20));
    return true;
  };
  const selection = await selectInterface(adapters(A, B), late, { defaultRoute: null });
  expect(selection.selected?.name).toBe(A);
});

test('with the game closed the adapter of the default route is taken', async () => {
  // The failure of en1 does not matter here, since the probe of the default route itself ran and
  // merely saw nothing.
  const silent = probes({ en1: refused(A), en2: false, en3: false, en4: false, en5: false });
  const options = { defaultRoute: C, manual: 'gone' };
  const selection = await selectInterface(adapters(A, B, C, D, E), silent.probe, options);
  expect(silent.asked).toHaveLength(5);
  expect(selection).toMatchObject({ reason: 'default-route', manual: 'missing', selected: { name: C } });

  // One of the two probes ran, so this is an empty result and not an error.
  const none = await selectInterface(adapters(A, B), silent.probe, { defaultRoute: null });
  expect(none).toMatchObject({ reason: 'none', selected: null });
  const empty = await selectInterface(adapters('lo0'), silent.probe, { defaultRoute: 'lo0' });
  expect(empty).toMatchObject({ reason: 'no-candidates', selected: null, probes: [] });
});

test('a choice of the player needs no probe', async () => {
  const { asked, probe } = probes({});
  // A choice is looked up among all adapters, so even the loopback, which is never probed, can be
  // taken by hand.
  const selection = await selectInterface(adapters('en1', 'lo0'), probe, { manual: '2', defaultRoute: A });
  expect(selection).toMatchObject({
    reason: 'manual',
    manual: 'applied',
    selected: { name: 'lo0' },
    order: [],
  });
  expect(asked).toEqual([]);
});

test('a cancelled selection ends its probes and is no failure', async () => {
  const { probe } = probes({});
  const cancel = new AbortController();
  const selecting = selectInterface(adapters(A, B), probe, { defaultRoute: A, signal: cancel.signal });
  // Both probes are already hanging, because the selection runs up to its first wait within the
  // call. The cancel is looked at before the default route, or en1 would be taken.
  cancel.abort();
  expect(await selecting).toMatchObject({ reason: 'aborted', selected: null });
});

test('the failed probe of the default route fails the choice in its own words', async () => {
  // The probe of en1 ran without trouble, yet en1 is not taken instead: a failure on the default
  // route decides alone, and no count of others is added.
  const { probe } = probes({ en1: false, en2: refused(B) });
  const selecting = selectInterface(adapters(A, B), probe, { defaultRoute: B });
  await expect(selecting).rejects.toMatchObject({
    name: 'SelectionError',
    message: 'Dumpcap could not capture on en2 (exit 2: permission denied).',
    key: 'probe-failed',
    params: { adapter: B },
    result: { reason: 'probe-failed', order: [B, A], selected: null },
  });
});

test('when every probe fails the first failure speaks, with the number of the others', async () => {
  const select = (first: Error, ...names: string[]) => {
    // Turning the rejection into a value lets each case look at the error's message and params.
    const { probe } = probes({ en1: first, en2: refused(B), en3: refused(C) });
    return selectInterface(adapters(...names), probe, { defaultRoute: null }).catch((error) => error);
  };
  const error = await select(refused(A), A, B, C);
  const first = 'Dumpcap could not capture on en1 (exit 2: permission denied).';
  expect(error.message).toBe(`${first} Dumpcap failed on 2 other adapters too.`);
  const words = captureText(error);
  expect(typeof words === 'object' && captureCoded(words)).toMatchObject({
    code: 'pipeline.capture.probe-failed-others',
    params: { n: 2, first: { code: 'pipeline.capture.probe-failed', text: first } },
  });
  // The plain message gets a full stop before the second sentence is joined to it. Alone, as in
  // the last case, it stays as it was.
  const plain = await select(new Error('no such luck'), A, B);
  expect(plain.message).toBe('no such luck. Dumpcap failed on 1 other adapter too.');
  expect(plain.params).toEqual({ first: 'no such luck.', n: 1 });
  expect(await select(new Error('no such luck'), A)).toMatchObject({ message: 'no such luck', key: null });
});
