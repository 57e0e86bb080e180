/** The server may answer at once or later; over the session both are a promise. */
export type MaybePromise<T> = T | Promise<T>;
