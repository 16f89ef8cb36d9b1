// Keeps the ratings of past weeks with what their sightings told together, as reading these anew takes long.
import { PAST_RATINGS, type Store, wholeText, withChecksum } from '@orvane/store';
import type { RatingSighting } from '@orvane/store/types';
import { RatingMoments } from './rating-moments.ts';

/** Raise it with every change to how sightings are joined. */
const READING = { setting: PAST_RATINGS, revision: 1 };
const MOMENTS_AT_ONCE = 5_000;

/** All ratings in the order of time. Each step reads a page of sightings, or some of the ratings that were kept. */
export function* readRatingMoments(store: Store): Generator<void, readonly RatingSighting[]> {
  const version = store.recordVersion;
  const kept = store.keptPast(READING);
  yield;
  const past = kept && (yield* momentsIn(kept.text));
  const newest = store.newestWeek();
  let merged = RatingMoments.after(past ?? []);
  let from = past ? kept!.until : '';
  if (newest !== null && newest !== from) {
    yield* addSightings(store, merged, { from, to: newest });
    const moments = merged.inOrder();
    const text = yield* textOf(moments);
    try {
      const mayKeep = yield* store.ratingPlayersKnown();
      // What was stored since may be missing in it.
      if (mayKeep && store.recordVersion === version) store.keepPast(READING, { until: newest, text });
    } catch {
      // A locked database or a full disk takes nothing from the answer.
    }
    yield;
    merged = RatingMoments.after(moments);
    from = newest;
  }
  yield;
  yield* addSightings(store, merged, { from, to: '~' });
  return merged.inOrder();
}

function* addSightings(
  store: Store,
  merged: RatingMoments,
  span: { from: string; to: string },
): Generator<void, void> {
  for (const sightings of store.ratingSightings(span)) {
    merged.add(sightings);
    yield;
  }
}

// ---- As text: a line for some thousand ratings, each a short list. ----

type Line = { names: (string | null)[]; moments: Moment[] };
type Moment = [
  observedAt: string,
  rating: number,
  matchId: string | null,
  sourcePacket: number | null,
  sequence: string | null,
  ofMatch: 0 | 1,
  selfWon: boolean | null,
  /** The places of these two among the names, as they seldom change. */
  connection: number,
  account: number,
];

function* textOf(moments: readonly RatingSighting[]): Generator<void, string> {
  const lines: string[] = [];
  for (let from = 0; from === 0 || from < moments.length; from += MOMENTS_AT_ONCE) {
    const names = new Map<string | null, number>();
    const place = (name: string | null) => names.getOrInsertComputed(name, () => names.size);
    const line = moments.slice(from, from + MOMENTS_AT_ONCE).map((moment): Moment => {
      const { observedAt, rating, matchId, sourcePacket, sequence, ofMatch, selfWon } = moment;
      const [connection, account] = [place(moment.connection), place(moment.account)];
      return [
        observedAt,
        rating,
        matchId,
        sourcePacket,
        sequence,
        ofMatch ? 1 : 0,
        selfWon,
        connection,
        account,
      ];
    });
    lines.push(withChecksum(JSON.stringify({ names: [...names.keys()], moments: line })));
    yield;
  }
  return lines.join('\n');
}

/** Null for a damaged text. */
function* momentsIn(text: string): Generator<void, RatingSighting[] | null> {
  const moments: RatingSighting[] = [];
  for (const line of text.split('\n')) {
    const whole = wholeText(line);
    if (whole === null) return null;
    const { names, moments: some } = JSON.parse(whole) as Line;
    for (const [
      observedAt,
      rating,
      matchId,
      sourcePacket,
      sequence,
      ofMatch,
      selfWon,
      connection,
      account,
    ] of some) {
      moments.push({
        id: 0,
        observedAt,
        rating,
        matchId,
        sourcePacket,
        sequence,
        connection: names[connection] ?? null,
        ofMatch: ofMatch === 1,
        selfWon,
        account: names[account] ?? null,
      });
    }
    yield;
  }
  return moments;
}
