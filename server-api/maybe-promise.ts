/** Result of an RPC method: implementations may be synchronous, but callers always get a promise. */
export type MaybePromise<T> = T | Promise<T>;
