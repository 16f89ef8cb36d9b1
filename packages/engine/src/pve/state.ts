// What the tracker knows of each connection and of each open attempt.
import { connectionKey, type Flow, type FrameEvent } from '@orvane/capture';
import type { HeldFrame, PveInfo, PveLoad, PveMode } from './types.ts';

/** The way into a fight: a start request, its acknowledgement, then the load. */
export interface PendingStart {
  mode: PveMode;
  /** Whether the server has accepted it. */
  ok: boolean;
  draft: StartDraft | null;
}

/** The frames of a start whose attempt will be recorded. */
export interface StartDraft {
  raidGroup: number | null;
  frames: HeldFrame[];
}

/** A load whose start the capture never saw acknowledged: only its end can tell what it was. */
interface UnconfirmedLoad {
  mode: PveMode;
  request: FrameEvent;
  ack: FrameEvent | null;
  uid: bigint | null;
  frames: FrameEvent[];
  /** The length of their bodies in all. */
  bytes: number;
}

export interface OpenAttempt {
  mode: PveMode;
  uid: bigint;
  /** The connection that carries it, or did when it was lost. */
  connection: PveConnectionState;
  /** The arrival of its latest battle frame. */
  lastTicks: bigint;
  /** The latest reading of its interface's clock. */
  clockTicks: bigint;
  interfaceId: number;
  tsResolution: number;
  draft: AttemptDraft | null;
}

export interface AttemptDraft {
  load: PveLoad;
  frames: HeldFrame[];
  /** The length of their bodies in all. */
  bytes: number;
  overflow: number;
  otherIds: Record<string, number>;
  unknownIds: number;
  lost: number;
}

export interface PveConnectionState {
  key: string;
  start: PendingStart | null;
  /** The accepted start whose load request has gone out. */
  load: PendingStart | null;
  /** The attempt that the connection's battle frames belong to. */
  battle: OpenAttempt | null;
  /** Battle frames that belonged to none. */
  unattributed: number;
  unconfirmed: UnconfirmedLoad | null;
  /** The latest give-up acknowledgement outside any attempt. */
  tailGiveUp: HeldFrame | null;
  /** Whether its headless run was an attempt that the capture joined in the middle. */
  joined: boolean;
  /** Whether the session has told of its headless run as left out. */
  reported: boolean;
  /** Whether the player fights over it. Other connections may only show someone's standing. */
  own: boolean;
  /** Standings that wait for the connection to prove its own. */
  heldInfos: PveInfo[];
  lastEnded: string | null;
  /** Whether it has logged in and not begun a fight since. */
  rejoinable: boolean;
  /** Whether it ended while it still had open attempts. */
  gone: boolean;
}

export function newConnection(key: string): PveConnectionState {
  return {
    key,
    start: null,
    load: null,
    battle: null,
    unattributed: 0,
    unconfirmed: null,
    tailGiveUp: null,
    joined: false,
    reported: false,
    own: false,
    heldInfos: [],
    lastEnded: null,
    rejoinable: false,
    gone: false,
  };
}

const connectionKeys = new WeakMap<Flow, string>();

/** All frames of a flow share its record, so the key's text is built once for them. */
export function connKeyOf({ flow }: FrameEvent): string {
  return connectionKeys.getOrInsertComputed(flow, connectionKey);
}

export function forgetOpening(state: PveConnectionState): void {
  state.start = null;
  state.load = null;
  state.unconfirmed = null;
}

/** Battle frames outside any attempt explain the next end, and no later one. */
export function forgetUnattributed(state: PveConnectionState): void {
  state.unattributed = 0;
  state.unconfirmed = null;
  state.tailGiveUp = null;
}
