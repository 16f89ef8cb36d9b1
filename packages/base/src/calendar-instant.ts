// Tells whether a text names a moment of the calendar, as the signed files write it.

/**
 * Whether the text is a UTC time that exists, such as "2026-02-28T10:00:00Z", with at most three decimals of a second.
 */
export function isCalendarInstant(text: string): boolean {
  const whole = text.replace(/(?:\.(\d{1,3}))?Z$/, (_, digits = '') => `.${digits.padEnd(3, '0')}Z`);
  const moment = new Date(whole);
  // `Date` turns the 30th of February into a day in March, which no longer reads like the text.
  return !Number.isNaN(moment.getTime()) && moment.toISOString() === whole;
}
