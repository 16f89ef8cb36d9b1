// Formats numbers, dates, lists and ratings, and sorts texts, in the player's language.
export * from './formatters/dates.ts';
export * from './formatters/lists.ts';
export { current } from './formatters/locale-formatters.ts';
export * from './formatters/numbers.ts';
export * from './formatters/ratings.ts';
export * from './formatters/text.ts';
