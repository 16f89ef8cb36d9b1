// Tells by packet id and direction what a frame means to the session.
import {
  type FrameEvent,
  PID_ARENA_MATCHING_START_NOT,
  PID_ARENA_RECONNECT_ACK,
  PID_ARENA_RECONNECT_REQ,
  PID_BATTLE_INTERLUDE_NOT,
  PID_BATTLE_LOAD_COMPLETE_REQ,
  PID_PVP_START_BATTLE_NOT,
  PID_RANK_HISTORY_ACK,
  PID_RANK_PVP_DATA_ACK,
  PID_VERIFY_REQ,
} from '@orvane/capture';

/** Any frame that was not sent by a client counts as the server's. */
export function isServerFrame(frame: FrameEvent): boolean {
  return frame.direction !== 'client-to-server';
}

/** The request by which the client names the collecting player. */
export function isClientVerify(frame: FrameEvent): boolean {
  return frame.packetId === PID_VERIFY_REQ && !isServerFrame(frame);
}

export function opensMatch(frame: FrameEvent): boolean {
  const { packetId } = frame;
  const opens = packetId === PID_ARENA_MATCHING_START_NOT || packetId === PID_PVP_START_BATTLE_NOT;
  return opens && isServerFrame(frame);
}

export function isBattleStart(frame: FrameEvent): boolean {
  return frame.packetId === PID_PVP_START_BATTLE_NOT && isServerFrame(frame);
}

/** Whether the frame continues a fight on a new connection. */
export function resumesFight(frame: FrameEvent): boolean {
  const { packetId } = frame;
  return isServerFrame(frame)
    ? packetId === PID_BATTLE_INTERLUDE_NOT || packetId === PID_ARENA_RECONNECT_ACK
    : packetId === PID_BATTLE_LOAD_COMPLETE_REQ || packetId === PID_ARENA_RECONNECT_REQ;
}

/** Whether the frame carries a rating, a rotation list or a rank history. */
export function isObservable(frame: FrameEvent): boolean {
  const { packetId } = frame;
  return (packetId === PID_RANK_PVP_DATA_ACK || packetId === PID_RANK_HISTORY_ACK) && isServerFrame(frame);
}
