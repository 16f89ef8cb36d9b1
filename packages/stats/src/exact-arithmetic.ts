// Whole-number arithmetic for figures that must not depend on how doubles round.

export const MILLION = 1_000_000n;

/** A rate in whole millionths, the nearest one, halves upward. What is not finite is 0. */
export function quantRate(value: number): bigint {
  const millionths = value * 1_000_000;
  return Number.isFinite(millionths) ? BigInt(Math.round(millionths)) : 0n;
}

/** The whole part of a value. What is not finite is 0. */
export function quantInt(value: number): bigint {
  return Number.isFinite(value) ? BigInt(Math.trunc(value)) : 0n;
}

/** The quotient, rounded down. */
export function floorDiv(dividend: bigint, divisor: bigint): bigint {
  const quotient = dividend / divisor;
  const roundedUp = dividend < 0n !== divisor < 0n && dividend % divisor !== 0n;
  return roundedUp ? quotient - 1n : quotient;
}
