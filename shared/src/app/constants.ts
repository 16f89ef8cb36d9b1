// Fixed values that the main process and the page share.

export const APP_NAME = 'Orvane';

/** How many matches, or boss attempts, one request may ask for. */
export const MATCHES_LIST_LIMIT = { min: 1, max: 500, default: 50 } as const;

/** Lengths count UTF-16 code units, as an input field's own limit does. */
export const OPPONENT_NOTE_BOUNDS = { textLength: 2000, tags: 8, tagLength: 24 } as const;

/** The answers to the region question, in the order in which it offers them. */
export const PLAY_REGIONS = ['tw-hk-mo', 'kr', 'jp', 'cn', 'other'] as const;
export type PlayRegion = (typeof PLAY_REGIONS)[number];

/** The button that accepts sharing: the Share screen quotes it in every language. */
export const SHARE_ACCEPT_LABEL = 'Share my matches · 分享';

/** The limits of what the player types in the settings. `retention` is about the evidence slices of matches. */
export const SETTINGS_BOUNDS = {
  retentionDays: { min: 1, max: 3650 },
  retentionCount: { min: 1, max: 100_000 },
  feedUrlLength: { max: 2048 },
} as const;

/** For how many days, or of how many attempts, the frames of boss attempts may be kept, which is a setting of its own. */
export const RETENTION_BOUNDS = {
  'keep-days': { min: 1, max: 3650 },
  'keep-count': { min: 1, max: 1_000_000 },
} as const;

/** The game sends a unit's skill levels as a list: this is each skill slot's index in that list. */
export const WIRE_SKILL_LEVEL_POSITIONS = { basic: 1, special: 2, hyper: 3, astand: 4 } as const;
