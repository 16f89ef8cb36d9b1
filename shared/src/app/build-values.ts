// The addresses and the trusted keys that are fixed when Orvane is built. Code and texts take them only from here.

/** The service that takes uploaded contributions. */
export const INTAKE_ORIGIN = 'https://intake.orvane.example';

/** The host from which game data packs are downloaded. */
export const PACK_ORIGIN = 'https://packs.orvane.example';

/** The keys that vouch for game data packs and updates. Without one, no download is trusted. */
export const RELEASE_PUBLIC_KEYS: readonly string[] = [];

/** The folder of the update feed; null for a build without one of its own. */
export const UPDATE_FEED_URL: string | null = null;

export const PRIVACY_EMAIL = 'privacy@orvane.example';
export const PRIVACY_NOTICE = {
  en: 'https://orvane.example/privacy',
  zhTW: 'https://orvane.example/zh-tw/privacy',
} as const;

/** The values of {intakeHost} and the other hosts in message texts. */
export const TEXT_HOSTS = {
  intakeHost: hostOf(INTAKE_ORIGIN),
  packHost: hostOf(PACK_ORIGIN),
  wiresharkHost: 'www.wireshark.org',
  npcapHost: 'npcap.com',
} as const;

function hostOf(origin: string): string {
  return origin.slice('https://'.length);
}
