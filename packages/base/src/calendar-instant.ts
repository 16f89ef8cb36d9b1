// Tells whether a text names a moment of the calendar, as the signed files write it.

/** A UTC moment that exists as written, to the second or up to three digits finer. */
export function isCalendarInstant(text: string): boolean {
  const whole = text.replace(/(?:\.(\d{1,3}))?Z$/, (_, digits = '') => `.${digits.padEnd(3, '0')}Z`);
  const moment = new Date(whole);
  // The 30th of February comes back as a day in March.
  return !Number.isNaN(moment.getTime()) && moment.toISOString() === whole;
}
