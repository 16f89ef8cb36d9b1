// What the tracker knows of each connection and of each open attempt.
import { connectionKey, type Flow, type FrameEvent } from '@orvane/capture';
import { MAX_FIGHT_BYTES } from '../fight-limits.ts';
import type { HeldFrame, PveAttemptInput, PveInfo, PveMode } from './types.ts';

export interface Connection {
  key: string;
  opening: Opening | null;
  /** The attempt that the connection's battle frames belong to. */
  battle: OpenAttempt | null;
  strays: Strays;
  /**
   * What its last battle frames outside any attempt were: a boss fight that the capture joined late, or frames that the
   * session has reported as left out.
   */
  headless: 'joined' | 'reported' | null;
  /** Whether the player fights over it. Other connections may only show someone's standing. */
  own: boolean;
  /** Standings that wait until the connection is known to be the player's own. */
  heldInfos: PveInfo[];
  /** The battle uid of the attempt that ended last. */
  lastEnded: string | null;
  /** Whether it has logged in and not begun a fight since. */
  rejoinable: boolean;
  /** Whether it was lost amid an attempt. */
  gone: boolean;
}

/** The way into a fight: the client asks, the server accepts, and the fight is loaded. */
export interface Opening {
  mode: PveMode;
  step: 'asked' | 'accepted' | 'loading';
  /** Null when the attempt will not be recorded. */
  frames: HeldFrame[] | null;
}

export interface OpenAttempt {
  mode: PveMode;
  uid: bigint;
  /** The connection that carries it, or did when it was lost. */
  connection: Connection;
  /** The arrival of its latest battle frame. */
  lastTicks: bigint;
  interfaceId: number;
  tsResolution: number;
  draft: AttemptDraft | null;
}

/** An attempt's record in the making. */
export interface AttemptDraft extends PveAttemptInput {
  frames: HeldFrame[];
  /** The length of their bodies in all. */
  bytes: number;
  lost: number;
}

/** Battle frames outside any attempt. They can explain the next battle end, and no later one. */
interface Strays {
  count: number;
  load: UnconfirmedLoad | null;
  /** The latest give-up acknowledgement among them. */
  giveUp: HeldFrame | null;
}

/** A load whose start the capture never saw accepted: only its end can tell what it was. */
interface UnconfirmedLoad {
  mode: PveMode;
  /** Null until the server has acknowledged it. */
  uid: bigint | null;
  /** The load request and its acknowledgement. */
  opening: FrameEvent[];
  /** The battle frames that followed. */
  frames: FrameEvent[];
  /** The length of their bodies in all. */
  bytes: number;
}

export function newConnection(key: string): Connection {
  return {
    key,
    opening: null,
    battle: null,
    strays: noStrays(),
    headless: null,
    own: false,
    heldInfos: [],
    lastEnded: null,
    rejoinable: false,
    gone: false,
  };
}

export function noStrays(): Strays {
  return { count: 0, load: null, giveUp: null };
}

/** Whether there is room for one more frame of a fight. */
export function hasRoom(kept: { frames: readonly unknown[]; bytes: number }, maxFrames: number): boolean {
  return kept.frames.length < maxFrames && kept.bytes < MAX_FIGHT_BYTES;
}

const CONNECTION_KEYS = new WeakMap<Flow, string>();

/** All frames of a flow share its record, so the key's text is built once for them. */
export function connKeyOf({ flow }: FrameEvent): string {
  return CONNECTION_KEYS.getOrInsertComputed(flow, connectionKey);
}
