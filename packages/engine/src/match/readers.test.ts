/*
 * Checks the readers that turn decoded packets into the parts of a match record, and those that
 * order frames and relate them to a battle. Most cases build a decoded object by field position
 * with the shared `object`, `sparse` and `member` helpers and compare what the reader makes of it.
 * Two kinds of outcome are kept apart: a value that cannot be used becomes null, while a shape
 * that is not recognized throws an error with a fixed text. The frame cases use plain frame
 * objects that differ only in offset, time and connection.
 */
import type { Decoded, FrameEvent, ProtocolSchema } from '@orvane/capture';
import { describe, expect, it } from 'vitest';
import { member, testObjects } from '../test-objects.ts';
import {
  battleEndMatchId,
  battleEndPositions,
  decodeKnownFrame,
  draftSnapshot,
  knownSelfSide,
  normalizeEvent,
  normalizeGear,
  normalizeRankPvpDataAck,
  normalizeStat,
  normalizeUnit,
  observedRelation,
  rotationList,
  streamOrder,
} from './readers.ts';

/**
 * `object` takes the values in field order. `sparse` takes the number of fields and the values at
 * chosen positions, and the remaining fields are null.
 */
const { schema, object, sparse } = testObjects();

/**
 * By default all frames belong to one connection and one interface. The packet index follows the
 * arrival time unless `more` replaces one of them.
 */
function frame(offset: number, arrival: bigint, more: Partial<FrameEvent> = {}): FrameEvent {
  return {
    src: '10.0.0.9',
    dst: '10.0.0.2',
    sport: 9301,
    dport: 50000,
    offset,
    arrivalTicks: arrival,
    packetIndexes: [Number(arrival)],
    frameLen: 100,
    interfaceId: 0,
    ...more,
  } as FrameEvent;
}

describe('stats', () => {
  // A rate is stored in hundredths of a percent, so 1234 reads as 12.34. The raw values 12.5 and
  // 37.5 fall exactly between two results and go to the even digit, 0.12 and 0.38, as with
  // Python's `round`. Rounding halves up would give 0.13 for the first. Stats that are no rates
  // keep their value, bigints included.
  it.each([
    ['NST_RATE_CRITICAL', 1234, { value: 12.34, unit: '%', name: 'CRIT Rate' }],
    ['NST_RATE_CRITICAL', 12.5, { value: 0.12, unit: '%' }],
    ['NST_RATE_CRITICAL', 37.5, { value: 0.38, unit: '%' }],
    ['NST_ATK', 1234, { value: 1234, unit: null, name: 'ATK' }],
    ['NST_SOMETHING', 7n, { value: 7n, unit: null, name: 'NST_SOMETHING' }],
    [null, 1234, { value: 1234, unit: null, name: null, stat: null, stat_id: 4 }],
  ])('reads %s of %s', (name, raw, expected) => {
    expect(normalizeStat(object(member(4, name), raw), schema)).toMatchObject({
      ...expected,
      value_raw: raw,
    });
  });

  it('reads null from a stat with too few fields', () => {
    // Both stats of one field lack a value. As main stat it becomes null, but among the substats
    // it is left out, so the list holds one entry and not two.
    const gear = normalizeGear(
      sparse(9, { 5: object(1), 6: [object(1), object(member(2, 'NST_ATK'), 5)] }),
      schema,
    );
    expect(gear).toMatchObject({ main_stat: null, substats: [{ stat: 'NST_ATK', value: 5 }] });
  });
});

describe('units', () => {
  // Nineteen fields are still too few, and the next test shows that twenty are enough. The error
  // is the one Python raises for an index past the end of a list.
  it.each([9, 17, 19])('refuses a unit of %i fields', (length) => {
    const unit = sparse(length, { 1: 1001 });
    expect(() => normalizeUnit(unit, schema)).toThrow(
      expect.objectContaining({ name: 'IndexError', message: 'list index out of range' }),
    );
  });

  it('names the fields that no member holds, from the twentieth on', () => {
    const team = member(1, 'Ateam');
    // With twenty fields there is no f20, so the adjust type is null. With 23 it is read from f20,
    // and the fields after it join f17 and f19 under `unmapped`. f18 is not listed there because
    // it holds the stat vector.
    const short = normalizeUnit(sparse(20, { 16: team }), schema);
    expect(short).toMatchObject({ team_side: team, adjust_type: null, derived_stat_vector: null });
    expect(short).toHaveProperty('unmapped', { f17: null, f19: null });
    const long = normalizeUnit(sparse(23, { 20: member(3, 'Force'), 22: 9 }), schema);
    expect(long).toMatchObject({ adjust_type: { value: 3, name: 'Force' } });
    expect(long).toHaveProperty('unmapped', { f17: null, f19: null, f21: null, f22: 9 });
  });

  it('reads gear, journey and stat vector, with null rates past the end of the vector', () => {
    // The vector has 14 entries. HP, ATK and DEF come from positions 0, 2 and 3, and 1250 at
    // position 12 gives an HP rate of 12.5. The rates expected as null lie beyond the last entry.
    const vector = [100, 90, 80, 70, 0, 0, 0, 0, 0, 0, 0, 0, 1250, 0];
    // The 5 in place of the skill list reads as an empty list. In the gear list null and 0 are
    // dropped, while an object with too few fields is kept in its raw form.
    const unit = sparse(21, { 7: 5, 8: [null, 0, object(1)], 9: object([1, 2]), 18: object(vector) });
    expect(normalizeUnit(unit, schema)).toMatchObject({
      skill_levels: [],
      equipment: [{ raw: { f0: 1 } }],
      stellar_archive_journey_stats: { strength: 1, vitality: 2, endurance: null, raw: [1, 2] },
      derived_stat_vector: { hp: 100, atk: 80, def: 70, hp_rate: 12.5, atk_rate: null, def_rate_raw: null },
    });
  });

  it('fails on a gear list that is no list', () => {
    // Gear is stricter than skill levels: a number in place of the list is an error here, not an
    // empty list.
    expect(() => normalizeUnit(sparse(21, { 8: 7 }), schema)).toThrow("'int' object is not iterable");
  });
});

describe('events and ratings', () => {
  it('finds the first payload that is there', () => {
    // The payload slots start after the id and the type and are counted from 0. The first two are
    // null, so the payload is found in slot 2.
    const event = normalizeEvent(object(5n, member(9, null), null, null, [1]), 77n, schema);
    expect(event).toEqual({
      event_id: 5n,
      type_id: 9,
      type: null,
      frame_sequence: 77n,
      payload_slot: 2,
      payload: [1],
    });
  });

  // Whatever Python counts as an integer is taken unchanged, which includes `true`. Digits in a
  // text and fractions are not converted and give null.
  it.each<[Decoded, Decoded]>([
    [1540, 1540],
    [1540n, 1540n],
    [true, true],
    ['1540', null],
    [1.5, null],
  ])('takes the rating %s as %s', (value, rating) => {
    const ack = sparse(9, { 2: object(1, value) });
    expect(normalizeRankPvpDataAck(ack, schema).rating).toBe(rating);
  });
});

describe('the draft', () => {
  // The default picks test the limits of a 32-bit integer: 2147483648 is one too large and becomes
  // null, while -2147483648 is the lowest that fits and is kept.
  const participant = (units: Decoded, picks: Decoded = [1001, 2147483648, -2147483648]) =>
    object(member(1, 'Ateam'), null, picks, units, [], member(3, 'X'), 2n, null);
  const snapshot = (...participants: Decoded[]) =>
    sparse(7, { 1: member(2, 'PickUnit_1'), 4: member(2, 'Bteam'), 6: participants });

  it('keeps small integers and numbers the candidates', () => {
    // The candidate's seventh value, 9, is not in the result, and the bare number 4 becomes an
    // empty object that keeps its place in the list. The bigint 2n comes back as the plain number
    // 2.
    const draft = draftSnapshot(snapshot(participant([object(1001, 5, 1, 2, 3, [7, 8], 9), 4])), schema);
    expect(draft).toEqual({
      phase: 'PickUnit_1',
      active_team: 'Bteam',
      participants: [
        {
          team: 'Ateam',
          f2: [1001, null, -2147483648],
          f5: 3,
          f6: 2,
          f3: [{ f0: 1001, f1: 5, f2: 1, f3: 2, f4: 3, f5: [7, 8] }, {}],
          f4: [],
        },
      ],
    });
    expect(draftSnapshot(null, schema)).toBeNull();
  });

  // In order: three participants, a snapshot one field short, a participant with a single value,
  // and eleven entries in the unit list and then in the pick list.
  it.each<[string, Decoded]>([
    ['Unrecognized draft snapshot shape', snapshot(participant([]), participant([]), participant([]))],
    ['Unrecognized draft snapshot shape', sparse(6, {})],
    ['Unrecognized draft participant shape', snapshot(object(1))],
    ['Oversized or missing draft unit candidate list', snapshot(participant(Array(11).fill(1)))],
    ['Oversized or missing draft candidate list', snapshot(participant([], Array(11).fill(1)))],
  ])('refuses another shape: %s', (message, draft) => {
    expect(() => draftSnapshot(draft, schema)).toThrow(
      expect.objectContaining({ name: 'DecodeError', message }),
    );
  });
});

describe('the rotation list', () => {
  const ack = (rows: Decoded, result = 'NEC_OK') => sparse(9, { 0: member(0, result), 8: object(rows) });
  // The ids fall from 3000, so 16 rows end at 2985. That id comes first in the result only if the
  // reader sorts.
  const rows = (count: number) => Array.from({ length: count }, (_, index) => object(3000 - index, 2, 0));

  it('takes 16 rows in any order and sorts them', () => {
    const entries = rotationList(ack(rows(16)), schema);
    expect(entries).toHaveLength(16);
    expect(entries[0]).toEqual({ game_id: 2985, level: 2 });
  });

  // `true` as a level is refused for its type, before any range applies. The cases with the shared
  // message have a level of 0 or 5, an id of 999 or 3101, a third value other than 0, or the same
  // id twice.
  it.each<[string, Decoded]>([
    ['Rotation response is not a recognized successful ACK', ack([], 'NEC_FAIL')],
    ['Rotation list missing or unrecognized', ack(rows(17))],
    ['Unrecognized rotation entry', ack([object(1000, true, 0)])],
    ...[
      [object(1000, 0, 0)],
      [object(1000, 5, 0)],
      [object(999, 1, 0)],
      [object(3101, 1, 0)],
      [object(1000, 1, 1)],
      [object(1000, 1, 0), object(1000, 2, 0)],
    ].map((list): [string, Decoded] => ['Invalid rotation entry; check catalog/schema drift', ack(list)]),
  ])('refuses %s', (message, packet) => {
    expect(() => rotationList(packet, schema)).toThrow(message);
  });
});

describe('the battle end', () => {
  it('finds the enums of the end by the members they name', () => {
    // The class and field names give no hint here, so the positions must come from the enum
    // members. Field `a` of `State` names the winner's enum but is no enum field, so the winner is
    // at position 1 and not 0. The spaces around ` State ` must not keep the class from being
    // found.
    const ends: ProtocolSchema = {
      packet_ids: { 612: { class: 'End', name: 'END' } },
      classes: {
        End: {
          fields: { a: 'int', b: ' State ' },
          order: [
            ['a', 'value'],
            ['b', 'value'],
          ],
        },
        State: {
          fields: { a: 'Winner', b: 'Winner', c: 'Type', d: 'Reason' },
          order: [
            ['a', 'value'],
            ['b', 'enum'],
            ['c', 'enum'],
            ['d', 'enum'],
          ],
        },
      },
      enums: {
        Winner: { 0: 'AteamWin' },
        Type: { 4: 'NBT_PVP_RANK_SINGLE' },
        Reason: { 0: 'GiveUpBattle' },
      },
    };
    expect(battleEndPositions(ends)).toEqual({ winner: 1, battleType: 2, reason: 3 });
    expect(battleEndPositions(schema)).toEqual({ winner: null, battleType: null, reason: null });
  });

  // The id is the second value of the end's second field. The large one does not fit a signed
  // 64-bit integer and must come through without loss. Zero counts as no id.
  it.each<[Decoded, Decoded]>([
    [12345678901234567890n, 12345678901234567890n],
    [0n, null],
    ['7', null],
  ])('reads the match id %s as %s', (value, id) => {
    expect(battleEndMatchId(object(null, object(1, value)), schema)).toBe(id);
  });
});

describe('frames', () => {
  it('decodes nothing of a packet without a class, even when its body is damaged', () => {
    // Three bytes marked as compressed would fail if anything tried to unpack them, so the nulls
    // show that the body is left alone.
    const damaged = { packetId: 5, compressed: true, body: new Uint8Array(3) };
    expect(decodeKnownFrame(damaged, schema)).toEqual([null, null]);
  });

  it('reads late frames in offset order, and a stream that begins again after the first', () => {
    // Both groups use the same connection. The first arrives out of order and must be sorted by
    // offset. The second starts again at offset 0 and must follow as a whole, not be mixed in with
    // the first.
    const first = [frame(100, 1n), frame(0, 2n), frame(200, 3n)];
    const second = [frame(0, 10n), frame(100, 11n)];
    const ordered = streamOrder([...second, ...first]);
    expect(ordered).toEqual([first[1], first[0], first[2], ...second]);
    // With all arrival times at 0, only the packet indexes 10 and 11 still show that these frames
    // came later.
    const clockSetBack = second.map((late) => ({ ...late, arrivalTicks: 0n }));
    expect(streamOrder([...clockSetBack, ...first])).toEqual([...ordered.slice(0, 3), ...clockSetBack]);
  });

  it('sorts the frames of very many connections quickly', () => {
    // Each frame begins again at offset 0 on the same connection. Comparing every pair would take
    // about 450 million steps, which the time limit is there to catch.
    const streams = Array.from({ length: 30_000 }, (_, index) => frame(0, BigInt(index)));
    const started = performance.now();
    expect(streamOrder(streams)).toHaveLength(streams.length);
    expect(performance.now() - started).toBeLessThan(3000);
  });

  it('keeps both copies of a frame', () => {
    const copies = [frame(0, 1n), frame(0, 1n), frame(100, 2n)];
    expect(streamOrder(copies)).toEqual(copies);
  });

  it('compares by offset on one stream and by time across streams of one interface', () => {
    const start = frame(500, 50n);
    const key = '10.0.0.9:9301>10.0.0.2:50000';
    const elsewhere = { sport: 9302 };
    // On the battle's own connection the offset decides: 400 is before 500, although the frame
    // arrived later. On another port the time decides, and an equal time counts as after the
    // start. Times from different interfaces are not compared, so the answer there is unknown.
    expect(observedRelation(frame(400, 60n), start, key)).toBe('before-battle');
    expect(observedRelation(frame(400, 40n, elsewhere), start, key)).toBe('before-battle');
    expect(observedRelation(frame(400, 50n, elsewhere), start, key)).toBe('after-battle-start');
    expect(observedRelation(frame(400, 40n, { ...elsewhere, interfaceId: 1 }), start, key)).toBe('unknown');
  });
});

describe('the side that is known to be the player', () => {
  const side = (uid: Decoded) => ({
    team: null,
    profile: { uid, name: null, profile_text: null, region: null, guild: null },
    units: [],
  });
  // The first uid is 2^53 + 1, which a plain number cannot hold. Converted to one, it would equal
  // 9007199254740992, which the third case requires to be no match.
  const [a, b, nobody] = [side(9007199254740993n), side(7), side(0)];

  // Two known uids leave open which side is the player, so the result is null. A side with uid 0
  // also gives null, even if the other side's uid is known.
  it.each([
    [a, b, ['9007199254740993'], a],
    [a, b, ['1', '7'], b],
    [a, b, ['9007199254740992'], null],
    [a, b, ['7', '9007199254740993'], null],
    [a, nobody, ['9007199254740993'], null],
    [a, b, [], null],
    [a, b, null, null],
  ])('is found when exactly one uid is known (%#)', (sideA, sideB, known, expected) => {
    expect(knownSelfSide(sideA, sideB, known)).toBe(expected);
  });
});
