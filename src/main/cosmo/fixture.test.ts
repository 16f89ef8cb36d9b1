import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCatalog, loadRaids } from '@orvane/catalog';
import { CosmoStore } from '@orvane/cosmo';
import type { CosmoAttemptRow } from '@orvane/shared';
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest';
import { createCatalogView } from '../catalog/view.ts';
import { type CosmoFixture, type CosmoFixtureOptions, openCosmoFixture } from './fixture.ts';

const NOW = new Date('2026-09-30T12:00:00.000Z');
const view = createCatalogView(createCatalog('en'));
const open = (options: CosmoFixtureOptions = {}) =>
  openCosmoFixture({ now: NOW, catalog: () => view, raids: loadRaids(), ...options });

function allAttempts({ source }: CosmoFixture): CosmoAttemptRow[] {
  return source.attempts({ limit: 500 }).attempts;
}

describe('the sample attempts', () => {
  const fixture = open();
  const { source } = fixture;
  const rows = allAttempts(fixture);
  afterAll(() => {
    fixture.dispose();
  });

  it('are stored like real ones, with one of each kind that was not seen whole', () => {
    expect(rows.length).toBeGreaterThanOrEqual(75);
    expect(rows.length).toBeLessThanOrEqual(147);
    expect(rows.filter(({ raidGroup }) => raidGroup === 90099)).toMatchObject([{ outcome: 'turn-limit' }]);
    const byStatus = { complete: rows.length - 2, unfinished: 1, 'end-only': 1 };
    expect(source.health()).toMatchObject({
      available: true,
      byStatus,
      checksFailing: 0,
      conflicts: 0,
      infos: 1,
    });
    expect(source.settings()).toMatchObject({ sectionEnabled: true, recording: true });
  });

  it('have a fight, cut where the player gave up and won where the boss fell', async () => {
    for (const { battleUid, status, outcome, raidGroup, turns } of rows) {
      const { log, unavailable } = await source.battleLog(battleUid);
      if (status !== 'complete' || raidGroup === 90099) {
        expect(unavailable?.code).toBe('battlelog.unavailable.cosmo.noFight');
        continue;
      }
      expect(log).toMatchObject({
        mode: 'pve',
        foe: 'boss',
        selfTeam: 'Ateam',
        defConstant: 3000,
        issues: [],
      });
      const turnSteps = log!.steps.filter(({ turn }) => turn !== null).map(({ turn }) => turn!);
      if (outcome === 'gave-up') expect(Math.max(0, ...turnSteps)).toBeLessThanOrEqual(turns!);
      const { self, opponent } = log!.summary;
      if (outcome === 'cleared') expect(self.unitsDown).toBe(0);
      if (outcome === 'wiped') expect(opponent.unitsDown).toBe(0);
    }
    const [first] = rows;
    expect(await source.battleLog(first!.battleUid)).toEqual(await source.battleLog(first!.battleUid));
    expect((await source.battleLog('1')).unavailable?.code).toBe('battlelog.unavailable.cosmo.gone');
  });

  it('tell the best scores that the game would tell', () => {
    const bosses = source.bosses();
    expect(bosses.map(({ raidGroup, boss }) => [raidGroup, boss?.name ?? null])).toEqual([
      [90099, null],
      [10543, 'Gravemaw'],
      [10544, 'Hollow Choir'],
      [10545, 'Cinder Colossus'],
    ]);
    for (const { record, bestScore } of bosses) expect(record?.score).toBe(bestScore);
  });
});

it('a seed and a moment fix everything, and another seed changes it', () => {
  const fixtures = [open({ seed: 5 }), open({ seed: 5 }), open({ seed: 6 })];
  const [first, same, other] = fixtures.map(allAttempts);
  expect(first).toEqual(same);
  expect(first).not.toEqual(other);
  for (const fixture of fixtures) fixture.dispose();
});

it('what was erased does not come back', async () => {
  const fixture = open();
  const { source } = fixture;
  const [{ battleUid }] = allAttempts(fixture) as [CosmoAttemptRow];
  const asked = source.erase({ scope: 'all' });
  if (asked.state !== 'confirm') throw new Error('erased without a question');
  expect(source.erase({ scope: 'all', token: asked.token })).toMatchObject({ state: 'erased' });
  expect(source.attempts()).toMatchObject({ total: 0 });
  expect((await source.battleLog(battleUid)).unavailable?.code).toBe('battlelog.unavailable.cosmo.gone');
  fixture.dispose();
});

describe('the folder', () => {
  // Other programs make and remove such folders in the common place.
  const own = mkdtempSync(join(tmpdir(), 'orvane-fixture-test-'));
  afterEach(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(own, { recursive: true });
  });

  it('goes with the fixture, and also when it cannot be filled', () => {
    vi.stubEnv('TMPDIR', own);
    const fixture = open();
    expect(readdirSync(own)).toHaveLength(1);
    fixture.source.close();
    fixture.dispose();
    expect(existsSync(fixture.directory)).toBe(false);

    vi.spyOn(CosmoStore.prototype, 'ingestInfo').mockImplementation(() => {
      throw new Error('the disk is full');
    });
    expect(() => open()).toThrow('the disk is full');
    expect(readdirSync(own)).toEqual([]);
  });
});
