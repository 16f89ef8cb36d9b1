// The potentials that mark a unit's trajectory, and their short codes.

const TRAJECTORY_MIN = 40_000;
const TRAJECTORY_MAX = 41_999;
/** From this id on, all trajectories belong to one last series: "XX0", "XX1" and so on. */
const LAST_SERIES = 41_000;
const LAST_SERIES_FINAL = 41_004;
/** The series by the hundreds of the id: 40100 to 40199 are "BX". */
const TRAJECTORY_SERIES = ['AX', 'BX', 'CX', 'DX', 'EX', 'FX', 'GX', 'HX'];

export function isTrajectoryId(id: number): boolean {
  return id >= TRAJECTORY_MIN && id <= TRAJECTORY_MAX;
}

export function trajectoryCode(id: number): string {
  if (!isTrajectoryId(id)) return `#${id}`;
  if (id === LAST_SERIES_FINAL) return 'XXX';
  if (id >= LAST_SERIES) return `XX${id - LAST_SERIES}`;
  const series = TRAJECTORY_SERIES[Math.floor((id - TRAJECTORY_MIN) / 100)];
  return series ? `${series}${id % 100}` : `#${id}`;
}
