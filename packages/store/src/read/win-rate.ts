// Works out the win rate.
import type { WinRecord } from '../../types.ts';

/** A match without a known winner is neither a win nor a loss. */
export function winRecord({ wins, losses }: Pick<WinRecord, 'wins' | 'losses'>): WinRecord {
  return { wins, losses, winRate: wins + losses === 0 ? null : wins / (wins + losses) };
}
