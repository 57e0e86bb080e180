/**
 * Name of a method that each app has in addition to its own: `connection[IDEMPOTENT_CALL](key, name, ...values)` calls the method `name`.
 * `key` is an idempotency key: the app runs repeated calls once and returns the same result. Pages retry calls after a lost connection.
 */
export const IDEMPOTENT_CALL = "velmo:once";
