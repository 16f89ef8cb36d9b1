// An opened match as the player sees it: played, captured, stored, and read back with names, pictures and stat sheets.
import { existsSync } from 'node:fs';
import { CATALOG_LOCALES, createCatalog, DEFAULT_ICON_BASE_URL } from '@orvane/catalog';
import type { SessionMatch } from '@orvane/engine';
import { reconstructRanked, type SheetUnit, unitFromDetail } from '@orvane/stats';
import type { Store } from '@orvane/store';
import { beforeAll, expect, test } from 'vitest';
import { normalize } from '../packages/store/src/make-record.ts';
import { memoryStore } from '../packages/store/src/test-matches.ts';
import { createCatalogView } from '../src/main/catalog/catalog-view.ts';
import { decorateDetail, decorateSummary } from '../src/main/catalog/decorate.ts';
import { redecodeSlice } from '../src/main/evidence/slices.ts';
import { loadProtocol } from '../src/main/pipeline/protocol.ts';
import { captureBytes } from '../tools/traffic/capture.ts';
import { playEvening } from '../tools/traffic/evening.ts';
import type { PlayedMatch } from '../tools/traffic/types.ts';

let store: Store;
let played: PlayedMatch;
let captured: SessionMatch;

beforeAll(() => {
  const protocol = loadProtocol();
  store = memoryStore({ unitName: protocol.unitName });
  const evening = playEvening({ seed: 5, activities: [{ kind: 'match' }] });
  played = evening.matches[0]!;
  captured = redecodeSlice(captureBytes(evening), `${played.matchId}`, protocol, [], 'evening')!;
  store.ingest(captured);
});

/** Every icon address in a record. */
function iconsOf(value: unknown): string[] {
  if (typeof value === 'string') return value.startsWith(DEFAULT_ICON_BASE_URL) ? [value] : [];
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(iconsOf) : [];
}

test.each(CATALOG_LOCALES)('a match opens with names, pictures and eight full sheets in %s', (locale) => {
  const catalog = createCatalog(locale);
  const view = createCatalogView(catalog);
  const facts = { selfRating: played.ratingBefore, ratingDelta: played.ratingAfter - played.ratingBefore };
  const match = decorateDetail(store.getMatch(`${played.matchId}`)!, view, facts);
  const [row] = store.listMatches({ limit: 1 });
  expect(match).toMatchObject(decorateSummary(row!, view, facts));

  const sides = [match.sides.self, match.sides.opponent];
  expect(match.sides.self.team).toBe(played.selfTeam);
  const units = sides.flatMap((side) => side.units);
  expect(units).toHaveLength(8);
  for (const unit of units) {
    expect(unit.sheet).toMatchObject({ held: false, holds: [], status: 'candidate' });
    expect(unit.gearDamage).toMatchObject({ unavailable: null, unit: expect.any(Number) });
    const named = [unit, ...unit.equipment, ...unit.potentials, ...unit.skills, ...unit.sheet.potentials];
    expect(named.filter((thing) => !thing.name)).toEqual([]);
    expect(unit.name).toContain(catalog.unit(unit.templateId)!.displayName);
    expect([unit.portrait, ...unit.equipment.map((piece) => piece.icon)]).not.toContain(null);
  }
  for (const side of sides) {
    expect(side.displayName).toBe(played.sides[side.team].name);
    const { available, covered, formDependent, lacking, removed } = side.coverage!;
    expect([available, covered.length + formDependent.length + lacking.length]).toEqual([true, 35]);
    expect(removed?.unit.templateId).toBe(played.sides[side.team].banned);
  }
  const { rotation } = match.sides.self.units[0]!.sheet;
  expect(rotation.tier).toEqual(view.tierFor(played.ratingBefore));
  expect(rotation.tier?.label).toBeTruthy();
  const missing = new Set(
    iconsOf(match).filter((url) => !existsSync(url.replace(DEFAULT_ICON_BASE_URL, catalog.iconsDir!))),
  );
  expect([...missing]).toEqual([]);
});

test('a unit has the same sheet by its record document as by the store', () => {
  const { self, opponent, mode } = normalize(captured.decoded, new Uint8Array(32));
  const recorded: SheetUnit[] = [...self.units, ...opponent.units];
  const { sides } = store.getMatch(`${played.matchId}`)!;
  const stored = [...sides.self.units, ...sides.opponent.units].map((unit) => unitFromDetail(unit));
  const sheets = recorded.map((unit) => reconstructRanked(unit, mode));
  expect(sheets.map(({ status }) => status)).toEqual(Array(8).fill('candidate'));
  expect(sheets).toEqual(stored.map((unit) => reconstructRanked(unit, mode)));
});
