// The orders in which attempts are listed. Instants are texts of one form, which sort as the instants do.

/** When an attempt began, as far as it is known. */
export const ATTEMPT_ORDER_KEY = "COALESCE(requested_at, started_at, ended_at, '')";

/** When an attempt was over, as far as it is known. */
export const LAST_SEEN = 'COALESCE(ended_at, started_at, requested_at)';
