// Reads the time of the game's server from the ids that it gives to matches and boss attempts.

/** Milliseconds since 1970, whatever this computer's clock showed; 0 for an id that carries no time. */
export function serverTimeMs(id: string | number | bigint): number {
  return Number(BigInt(id) >> 32n) * 1000;
}
