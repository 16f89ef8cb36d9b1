// The orders in which attempts are listed. Instants are texts of one form, which sort as the instants do.

/** When an attempt began, as far as it is known. Never null, as `IS_EARLIER` could not compare that. */
export const ATTEMPT_ORDER_KEY = "COALESCE(requested_at, started_at, ended_at, '')";

/** When an attempt was over, as far as it is known. Null if nothing is: no number of days makes such an attempt old. */
export const LAST_SEEN = 'COALESCE(ended_at, started_at, requested_at)';

/** Holds for the attempts before the one of the given battle uid, and for none when that one is gone. */
export const IS_EARLIER = `(${ATTEMPT_ORDER_KEY}, battle_uid) <
  (SELECT ${ATTEMPT_ORDER_KEY}, battle_uid FROM cosmo_attempts WHERE battle_uid = ?)`;
