// Packets stand here by their ids: `tools/gamedata/protocol.ts` has their names.
import { expect, test } from 'vitest';
import { captureBytes } from './capture.ts';
import { decodeCapture } from './decode.ts';
import { withUndecodable, withUnknown } from './faults.ts';
import { playScenario, playSeason, SCENARIOS, type ScenarioName } from './scenarios.ts';

/**
 * Taken from the table itself, so a new scenario is tested without being listed here.
 */
const names = Object.keys(SCENARIOS) as ScenarioName[];

test.each(names)('%s is played the same way every time, in the order of its times', (name) => {
  // Two separate plays, so state that leaked from one into the next would show as different bytes.
  const [once, again] = [playScenario(name), playScenario(name)];
  expect(Buffer.compare(captureBytes(once), captureBytes(again))).toBe(0);
  // Shows that the seed has an effect; without this, a player that ignored it would pass the
  // comparison above.
  expect(playScenario(name, { seed: 2 }).frames.at(-1)!.at).not.toBe(once.frames.at(-1)!.at);
  const times = once.frames.map(({ at }) => at);
  // `toSorted` returns a copy, so the frames are compared with their own sorted order. Equal times
  // are allowed.
  expect(times).toEqual(times.toSorted((a, b) => a - b));
});

test('ids carry the second of their start and lose digits as doubles', () => {
  for (const { matches } of playSeason({ matches: 40 })) {
    for (const { matchId, startedAt, sides } of matches) {
      // The upper 32 bits of the id are read as whole seconds, while `startedAt` is in
      // microseconds. The two may differ by less than three minutes.
      expect(Math.abs(Number(matchId >> 32n) - startedAt / 1e6)).toBeLessThan(180);
      for (const id of [matchId, sides.Ateam.uid, sides.Bteam.uid]) {
        // Above 2^53 a double cannot hold every integer, so code that turns such an id into a
        // number may change it; below 2^63 it still fits a signed 64-bit integer.
        expect(id > 2n ** 53n && id < 2n ** 63n).toBe(true);
      }
    }
  }
});

test('the standard match is complete', () => {
  const played = playScenario('match');
  const [match] = played.matches;
  const count = (id: number) => played.frames.filter(({ packetId }) => packetId === id).length;
  expect([1609, 612, 1687, 1690, 1691, 1694].map(count)).toEqual([1, 1, 1, 1, 1, 1]);
  expect(count(1673)).toBe(2);
  expect(count(1681)).toBe(1);
  expect(played.frames.every(({ captured }) => captured)).toBe(true);
  expect(match!.ratingAfter).not.toBe(match!.ratingBefore);
  for (const { units, roster, banned, preBan } of Object.values(match!.sides)) {
    // As sets, because the units stand leader first and the roster in pick order. The four that
    // fought and the banned one must make up the whole roster.
    expect(new Set([...units.map(({ templateId }) => templateId), banned])).toEqual(new Set(roster));
    expect(roster).not.toContain(preBan);
    for (const { build } of units) {
      // Takes the eighth digit from the right: 123456789 gives 12, then 2. The expected list also
      // fixes the order of the pieces.
      const slots = build.gear.map(({ templateId }) => Math.floor(templateId / 10_000_000) % 10);
      expect(slots).toEqual([1, 2, 3, 4, 5, 6]);
      expect(build.gear.every(({ subs }) => new Set(subs.map(({ statId }) => statId)).size === 4)).toBe(true);
      expect(build.account).toHaveLength(93);
    }
  }
});

test('mishaps leave the traces they should', () => {
  const idsOf = (name: ScenarioName) => {
    const played = playScenario(name);
    // `seen` leaves out frames that were sent but not captured, while `frames` still has them.
    return {
      ...played,
      seen: played.frames.filter(({ captured }) => captured).map(({ packetId }) => packetId),
    };
  };
  const surrender = idsOf('surrender');
  expect(surrender.matches[0]).toMatchObject({ surrendered: true, endReason: 'GiveUpBattle' });
  expect(surrender.matches[0]!.winner).not.toBe(surrender.matches[0]!.selfTeam);
  expect(surrender.seen).toContain(617);
  expect(idsOf('opponent-surrender').seen).not.toContain(617);
  expect(idsOf('lost-start').seen).not.toContain(1609);
  expect(idsOf('unverified').seen).not.toContain(1687);

  const unfinished = idsOf('unfinished');
  expect(unfinished.matches.map(({ winner }) => winner === null)).toEqual([true, false]);
  // Two matches but one end: the first breaks off without sending any.
  expect(unfinished.seen.filter((id) => id === 612)).toHaveLength(1);

  const reconnect = idsOf('reconnect');
  const { connection, resumedOn } = reconnect.matches[0]!;
  expect(reconnect.connections[connection]!.closedBy).toBe('rst');
  // 608 carries steps that are not the player's own, so finding it here shows the fight going on
  // over the new connection.
  expect(
    reconnect.frames.filter((frame) => frame.connection === resumedOn).map(({ packetId }) => packetId),
  ).toContain(608);

  const late = idsOf('late-start');
  expect(late.connections[0]!.openCaptured).toBe(false);
  expect(late.seen[0]).not.toBe(402);
});

test('an attempt stands on the connection that was asked for', () => {
  const beside = playScenario('cosmo-beside');
  expect(beside.connections[beside.attempts[0]!.connection]!.role).toBe('lobby');
  const shared = playScenario('cosmo-same-connection');
  expect(shared.attempts[0]!.connection).toBe(shared.matches[0]!.connection);
  expect(playScenario('cosmo').attempts.map(({ outcome }) => outcome)).toContain('gave-up');
});

test('a season meets many opponents and every Champion often enough', () => {
  // Spreading the generator plays the whole season at once.
  const sides = [...playSeason({ matches: 300 })].flatMap(({ matches }) =>
    matches.map((match) => match.sides),
  );
  expect(sides).toHaveLength(300);
  // Sets of player ids by Champion, so a player who brings the same Champion again counts once.
  const players = new Map<number, Set<bigint>>();
  for (const side of sides.flatMap(({ Ateam, Bteam }) => [Ateam, Bteam])) {
    for (const { templateId } of side.units) {
      players.getOrInsertComputed(templateId, () => new Set()).add(side.uid);
    }
  }
  const counts = [...players.values()].map(({ size }) => size);
  expect(counts.filter((count) => count >= 30).length).toBeGreaterThan(3);
  expect(counts.filter((count) => count >= 10).length).toBeGreaterThan(20);
});

test('a season in one file can be read even if the protocol changes during it', () => {
  // Months count from 0, so this is 11 November, two days before `SEASON_START`. With `perEvening`
  // 1 each evening has exactly one match, which puts the second on the next day.
  const season = [...playSeason({ start: Date.UTC(2026, 10, 11), matches: 2, perEvening: 1 })];
  const played = season.flatMap(({ matches }) => matches.map(({ matchId }) => matchId));
  const read = decodeCapture(captureBytes(season)).matches;
  expect(read.map(({ matchId }) => BigInt(matchId!))).toEqual(played);
});

test('faults change only what they name', () => {
  const played = playScenario('match');
  const spoiled = withUndecodable(played, 612);
  // Compares by identity and place: untouched frames must be the same objects at the same index,
  // and a mere copy would count as changed.
  const changed = spoiled.frames.filter((frame, index) => frame !== played.frames[index]);
  expect(changed.map(({ packetId }) => packetId)).toEqual([612]);
  expect(changed[0]!.bytes.length).toBeGreaterThan(20);

  const noisy = withUnknown(played, 51, { after: 1609, seconds: 50 });
  const added = noisy.frames.filter(({ packetId }) => packetId === 9001);
  expect(added).toHaveLength(51);
  // Times are in microseconds, so all 51 added frames must lie within a minute.
  expect(added.at(-1)!.at - added[0]!.at).toBeLessThan(60e6);
});
