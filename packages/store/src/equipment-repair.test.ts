/*
 * Ingests matches whose gear lacks names, slots and sets, runs the store's equipment repair with
 * small made-up tables, and compares the report and the stored rows with what is expected. The
 * in-memory store is new for each test, so the revision that one repair records cannot make the
 * next test's repair skip its work. Within a test the order of repairs matters, because each
 * report names the revision before it.
 */
import type { SideRecord, UnitRecord } from '@orvane/engine';
import { beforeEach, expect, test } from 'vitest';
import type { Store } from './store.ts';
import { memoryStore, sessionMatch } from './test-matches.ts';

let store: Store;
beforeEach(() => {
  store = memoryStore({ now: () => 'now' });
});

const SLOTS = ['WEAPON', 'GLOVES', 'ARMOR', 'SHOES', 'NECKLACE', 'RING'];

/** An equipment table that knows the six pieces of gear of the given units. */
function tableOf(...templates: number[]) {
  // The id is the template times ten plus the slot's index, so 1101 gives 11010 for the weapon up
  // to 11015 for the ring.
  const pieces = templates.flatMap((template) =>
    SLOTS.map((slot, index) => [`${template * 10 + index}`, slot] as const),
  );
  return {
    items: Object.fromEntries(pieces.map(([id]) => [id, 12])),
    sets: { 12: { name: 'Aurora', needParts: 4 } },
    itemInfo: Object.fromEntries(
      pieces.map(([id, slot]) => [id, { model: `AURORA_TIER_1_${slot}`, grade: 'legendary' }]),
    ),
    models: Object.fromEntries(
      SLOTS.map((slot) => [`AURORA_TIER_1_${slot}`, { name: { en: `Aurora ${slot}` } }]),
    ),
    grades: { legendary: { en: 'Legendary' } },
  };
}

/** Stores a match with gear that the equipment table did not know at that time. */
function ingestUnknownGear(matchId: string, selfTeam: 'Ateam' | null = 'Ateam') {
  // Only the first unit of Ateam loses its lookups, and it keeps its template ids, without which
  // the repair could not find its pieces. This has to happen before the ingest, so that the stored
  // issues reflect the gaps.
  const session = sessionMatch({ matchId, selfTeam });
  const { units } = session.decoded!.sides.Ateam as SideRecord;
  for (const piece of (units[0] as UnitRecord).equipment) {
    Object.assign(piece, { name: null, slot: null, set: { id: null, name: null, pieces_required: null } });
  }
  store.ingest(session);
}

/**
 * Sorted by match, so index 0 is match 1 and index 1 is match 2.
 */
const issues = () =>
  store.driver
    .prepare<{ issues: string }>('SELECT issues FROM matches ORDER BY match_id')
    .all()
    .map((row) => row.issues);

test('gear that only a newer table knows gets its name, and the issues are worked out again', () => {
  ingestUnknownGear('1');
  ingestUnknownGear('2', null);
  expect(issues()[0]).toBe('["self_equipment_fields_unknown","self_equipment_slots_unknown"]');
  const unplaced = issues()[1];
  // The slot and set of this piece stay null, so its row still counts as a gap, while its name
  // must survive the repair.
  store.driver.exec("UPDATE match_equipment SET name = 'own name' WHERE template_id = 11010");

  // Table 999 fits none of the gaps, yet its revision is recorded, which is why the next report
  // has 'a' as previous.
  const none = { rowsFilled: 0, matchesTouched: 0, matchesChanged: 0, matchesWithoutSides: 0, sidesKept: 0 };
  expect(store.repairEquipmentLookups({ equipment: tableOf(999), revision: 'a' })).toEqual({
    revision: 'a',
    previous: null,
    ran: true,
    ...none,
  });
  // Six pieces in each of two matches make 12 rows. Match 2 has no known own side, so its gear is
  // filled but its issues stay.
  const table = { equipment: tableOf(1101), revision: 'b' };
  expect(store.repairEquipmentLookups(table)).toEqual({
    revision: 'b',
    previous: 'a',
    ran: true,
    rowsFilled: 12,
    matchesTouched: 2,
    matchesChanged: 1,
    matchesWithoutSides: 1,
    sidesKept: 0,
  });
  expect(issues()).toEqual(['[]', unplaced]);
  expect(
    store.driver
      .prepare('SELECT name, slot_name, set_id FROM match_equipment WHERE template_id IN (11010, 11015)')
      .all(),
  ).toEqual([
    { name: 'own name', slot_name: 'Weapon', set_id: 12 },
    { name: 'Aurora RING', slot_name: 'Ring', set_id: 12 },
    { name: 'own name', slot_name: 'Weapon', set_id: 12 },
    { name: 'Aurora RING', slot_name: 'Ring', set_id: 12 },
  ]);
  expect(store.repairEquipmentLookups(table)).toEqual({ revision: 'b', previous: 'b', ran: false, ...none });
});

test('a side without four units of six pieces each keeps its issues', () => {
  ingestUnknownGear('1');
  // Piece 11020 belongs to another unit of the same side. With five pieces left there, the side is
  // no longer whole: the six gaps are filled, but the issues are not worked out again.
  store.driver.exec('DELETE FROM match_equipment WHERE template_id = 11020');
  const before = issues();
  const report = store.repairEquipmentLookups({ equipment: tableOf(1101), revision: 'a' });
  expect(report).toMatchObject({ rowsFilled: 6, matchesTouched: 1, matchesChanged: 0, sidesKept: 1 });
  expect(issues()).toEqual(before);
});

test('a table that cannot be read changes nothing and is tried again', () => {
  ingestUnknownGear('1');
  expect(() => store.repairEquipmentLookups({ equipment: [], revision: 'a' })).toThrow();
  expect(() => store.repairEquipmentLookups({ equipment: {}, revision: ' ' })).toThrow(
    /revision is required/,
  );
  // The revision is written last, in the same transaction as the rows, so a failed run leaves it
  // null and the same revision runs again.
  expect(store.getSetting('equip_sets_sha256')).toBeNull();
});
