// Counts wins and losses. A match without a known winner is neither.
import type { WinRecord } from '../../types.ts';

export const NO_RESULTS: WinRecord = { wins: 0, losses: 0, winRate: null };

export function countResult(record: Pick<WinRecord, 'wins' | 'losses'>, won: boolean | null): void {
  if (won === true) record.wins++;
  if (won === false) record.losses++;
}

/** Works out the rates once everything is counted. */
export function withWinRates<Row extends WinRecord>(rows: Iterable<Row>): Row[] {
  return Array.from(rows, (row) => {
    const decided = row.wins + row.losses;
    row.winRate = decided === 0 ? null : row.wins / decided;
    return row;
  });
}
