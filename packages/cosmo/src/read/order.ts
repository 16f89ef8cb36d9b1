// The orders in which attempts are listed. Instants are texts of one form, which sort as the instants do.

/** When an attempt began, as far as it is known. */
export const ATTEMPT_ORDER_KEY = "COALESCE(requested_at, started_at, ended_at, '')";

/** When an attempt was over, as far as it is known. */
export const LAST_SEEN = 'COALESCE(ended_at, started_at, requested_at)';

/**
 * The second of 1970 in which an attempt began: by the clock of the game's server, which the battle uid carries, since
 * the one of this computer may have stood anywhere. What has no time at all counts as new.
 */
export const SERVER_SECOND = `COALESCE(NULLIF(battle_uid >> 32, 0), unixepoch(${LAST_SEEN}), unixepoch('9999-12-31'))`;
