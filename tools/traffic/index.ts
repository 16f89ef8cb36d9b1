// The traffic maker: plays scenarios of the game into capture files or over real sockets.

export { captureBytes, writeCapture } from './capture.ts';
export { hearingOnlyThis } from './deaf-dumpcap.ts';
export { playEvening } from './evening.ts';
export { withUndecodable, withUnknown } from './faults.ts';
export { PLAYED_HERE, playLive } from './live.ts';
export { playScenario, playSeason, SCENARIOS, type ScenarioName } from './scenarios.ts';
export type * from './types.ts';
