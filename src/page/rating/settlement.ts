// When the ladder settles: once a week, for some hours.
import { DAY, formatCountdown, HOUR, utcClock, weekdayName } from '../kit/formatters.ts';
import { t } from '../kit/messages.tsx';

/** The settlement is on Sundays. When it ends, a new ranked week starts. */
const SETTLEMENT_DAY_UTC = 0;
const SETTLEMENT_START_HOUR_UTC = 14;
const SETTLEMENT_END_HOUR_UTC = 19;

interface SettlementWindow {
  start: number;
  end: number;
  active: boolean;
}

/** The settlement that is under way at this time, or else the next one. */
export function settlementWindow(now: number): SettlementWindow {
  const daysAhead = (7 + SETTLEMENT_DAY_UTC - new Date(now).getUTCDay()) % 7;
  const length = (SETTLEMENT_END_HOUR_UTC - SETTLEMENT_START_HOUR_UTC) * HOUR;
  const coming = new Date(now).setUTCHours(SETTLEMENT_START_HOUR_UTC, 0, 0, 0) + daysAhead * DAY;
  const start = coming + length > now ? coming : coming + 7 * DAY;
  return { start, end: start + length, active: start <= now };
}

export function settlementText(now: number): { headline: string; note: string } {
  const { start, end, active } = settlementWindow(now);
  const headline = active
    ? t('rating.settlement.now', { span: formatCountdown(end - now) })
    : t('rating.settlement.in', { span: formatCountdown(start - now) });
  return { headline, note: t('rating.settlement.note', windowParams()) };
}

function windowParams(): { day: string; start: string; end: string } {
  return {
    day: weekdayName(SETTLEMENT_DAY_UTC, 'long'),
    start: utcClock(SETTLEMENT_START_HOUR_UTC),
    end: utcClock(SETTLEMENT_END_HOUR_UTC),
  };
}

export function settlementHours(): string {
  return t('rating.settlement.window', windowParams());
}
