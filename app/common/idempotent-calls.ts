/**
 * A method beside those of every app: `connection[ONCE](key, name, ...values)` calls the app's method of that name. However often it is
 * sent with the same key, the app does it once, and each is answered: a page that lost its connection can't know what arrived.
 */
export const IDEMPOTENT_CALL = "velmo:once";
