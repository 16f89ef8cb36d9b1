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
   * What is known of the last battle frames outside any attempt: 'joined' if they were a boss fight that the capture
   * joined late, 'reported' if the session has warned that it left them out.
   */
  headless: 'joined' | 'reported' | null;
  /**
   * Whether the player has begun a fight on this connection. Other connections may show the standing of somebody else.
   */
  own: boolean;
  /** Standings that wait until the connection is known to be the player's own. */
  heldInfos: PveInfo[];
  /** The battle uid of the attempt that ended last. */
  lastEnded: string | null;
  /** Whether the client has logged in on this connection and begun no fight since. A lost fight can then go on here. */
  rejoinable: boolean;
  /** Whether the connection was lost during an attempt. */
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
  /** The connection that carries the attempt, or did so until that connection was lost. */
  connection: Connection;
  /** When the attempt's latest battle frame arrived. */
  lastTicks: bigint;
  interfaceId: number;
  tsResolution: number;
  draft: AttemptDraft | null;
}

/** The record of an attempt that is still open. */
export interface AttemptDraft extends PveAttemptInput {
  frames: HeldFrame[];
  /** The length of the bodies of all battle frames together. */
  bytes: number;
  lost: number;
}

/** Battle frames outside any attempt. The next battle end may explain what they were. After it, they are forgotten. */
interface Strays {
  count: number;
  load: UnconfirmedLoad | null;
  /** The latest give-up acknowledgement among these frames. */
  giveUp: HeldFrame | null;
}

/** A fight that was loaded although the capture never saw its start accepted. Only its end can tell what it was. */
interface UnconfirmedLoad {
  mode: PveMode;
  /** Null until the server has acknowledged the load. */
  uid: bigint | null;
  /** The load request and its acknowledgement. */
  opening: FrameEvent[];
  /** The battle frames that followed. */
  frames: FrameEvent[];
  /** The length of the bodies of all frames together. */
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
