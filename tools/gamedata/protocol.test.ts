/*
 * Checks the schema files and the protocol objects from which they are written. One test writes
 * the files to a temporary folder and compares them with those in the repository; the others run
 * once for each generation. They reach types by packet number and field position, because the
 * names of classes and fields carry no meaning. Moving one of the listed fields in the tables
 * therefore fails here.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { ProtocolSchema } from '@orvane/capture';
import { describe, expect, test } from 'vitest';
import { GENERATIONS, PROTOCOL_DIR, protocolOf, writeProtocol } from './protocol.ts';

const generations = GENERATIONS.map((_, index) => protocolOf(index + 1));

/** The type text at a path of field positions, as readers of packets follow it. */
function typeAt(protocol: ProtocolSchema, packetId: number, ...path: number[]): string | undefined {
  let type = protocol.packet_ids[packetId]?.class;
  // Each step takes the element type out of `List<...>` or `[]`, finds its class and turns the
  // position into a field name through `order`. So 1609 with the path 0, 4, 0 goes from the match
  // to its battle and on to the battle's uid, a `long`. A position that does not exist gives
  // undefined instead of throwing.
  for (const position of path) {
    const element = /^(?:List<)?([\w.]+)/.exec(type ?? '')?.[1] ?? '';
    const declared = protocol.classes[element];
    type = declared?.fields[declared.order[position]?.[0] ?? ''];
  }
  return type;
}

/**
 * The members come in the order of their numbers. `Battle.PlayState` is looked up as `PlayState`,
 * and an unknown type gives an empty list.
 */
const members = (protocol: ProtocolSchema, type = '') =>
  Object.values(protocol.enums[type.slice(type.lastIndexOf('.') + 1)] ?? {});

test('the schema files in the repository are what the table gives', () => {
  const root = mkdtempSync(join(tmpdir(), 'protocol-'));
  writeProtocol(root);
  for (const { file } of GENERATIONS) {
    const written = readFileSync(join(root, PROTOCOL_DIR, file), 'utf8');
    expect(written).toBe(readFileSync(new URL(`../../${PROTOCOL_DIR}/${file}`, import.meta.url), 'utf8'));
  }
  rmSync(root, { recursive: true });
});

describe.each(generations)('$schema_version', (protocol) => {
  test('has the fields that readers look up, where they look', () => {
    // Positions count from 0 and the first lies in the packet itself: 604 with 0, 4, 5, 5, 66 runs
    // through actions, skill, hits and context to accuracy.
    const places: [type: string, packetId: number, ...path: number[]][] = [
      ['long', 1609, 0, 4, 0],
      ['long', 1609, 0, 4, 5, 1, 0, 1],
      ['int', 1609, 0, 4, 5, 2, 1],
      ['int[]', 1609, 0, 4, 5, 2, 18, 0],
      ['bool', 1609, 0, 4, 5, 2, 24],
      ['int', 1609, 0, 4, 6, 10, 3],
      ['List<int>', 1609, 0, 3, 6, 2],
      ['int', 1609, 0, 3, 6, 7, 1],
      ['int', 1609, 0, 6, 1],
      ['int', 601, 1, 8],
      ['List<int>', 601, 1, 6, 5],
      ['long', 601, 1, 5, 1, 0, 1],
      ['int', 604, 0, 4, 5, 5, 66],
      ['double', 607, 2, 4, 5, 5, 61],
      ['int', 608, 0, 3, 4, 1, 4],
      ['int', 608, 0, 7, 0, 2],
      ['int', 630, 3, 11, 1],
      ['long', 612, 1, 1],
      ['int', 612, 1, 15, 7, 3],
      ['int', 617, 1, 8],
      ['int', 1673, 2, 1],
      ['int', 1673, 8, 0, 2],
      ['long', 1681, 1, 0],
      ['long', 1687, 0],
    ];
    for (const [type, packetId, ...path] of places) {
      expect(typeAt(protocol, packetId, ...path), `${packetId} ${path}`).toBe(type);
    }
    expect(protocol.classes[protocol.packet_ids[1673]!.class]!.order).toHaveLength(9);
  });

  test('has the names that readers compare', () => {
    const names: [name: string, packetId: number, ...path: number[]][] = [
      ['NBT_PVP_RANK_SINGLE', 1609, 0, 4, 2],
      ['NBT_PVE_RANKING_RAID', 601, 1, 2],
      ['NBT_PVE_CLOISTER', 601, 1, 2],
      ['RankingRaid', 1216, 0, 0],
      ['PickUnit_1', 1628, 0, 1],
      ['NUPS_DIE', 604, 0, 4, 8, 1, 0],
      ['NSI_SKILL_ORBITAL', 610, 2],
      ['NEC_OK', 1673, 0],
    ];
    for (const [name, packetId, ...path] of names) {
      expect(members(protocol, typeAt(protocol, packetId, ...path))).toContain(name);
    }
    const packets = Object.values(protocol.packet_ids).map(({ name }) => name);
    for (const page of ['PREVIEW', 'TOTAL_RANKING_LIST', 'BOSS_RANKING_LIST', 'PROFILE']) {
      expect(packets).toContain(`kNetPacket_RANKING_RAID_${page}_REQ`);
      expect(packets).toContain(`kNetPacket_RANKING_RAID_${page}_ACK`);
    }
  });

  test('numbers the 93 stats as stat vectors do', () => {
    const stats = members(protocol, 'StatType');
    // Counted as a set, so that a name entered twice cannot make up for a missing one.
    expect(new Set(stats).size).toBe(93);
    expect(stats.slice(0, 8)).toEqual([
      'NST_HP',
      'NST_TURN_SPEED',
      'NST_ATK',
      'NST_DEF',
      'NST_RATE_CRITICAL',
      'NST_RATE_CRITICAL_DAMAGE',
      'NST_RATE_EFFECT_HIT',
      'NST_RATE_EFFECT_EVADE',
    ]);
    expect(stats.slice(12, 16)).toEqual([
      'NST_NV_RATE_HP',
      'NST_NV_RATE_TURN_SPEED',
      'NST_NV_RATE_ATK',
      'NST_NV_RATE_DEF',
    ]);
  });

  test('has no class that contains itself', () => {
    // Walks down from a packet's class, with the classes above it in `path`. A class may occur on
    // two branches, but not below itself; the failed check at the first repeat also ends the
    // recursion.
    const contains = (name: string, path: string[]): void => {
      expect(path).not.toContain(name);
      for (const type of Object.values(protocol.classes[name]!.fields)) {
        for (const word of type.match(/\w+/g) ?? []) {
          if (Object.hasOwn(protocol.classes, word)) contains(word, [...path, name]);
        }
      }
    };
    for (const { class: name } of Object.values(protocol.packet_ids)) contains(name, []);
  });
});
