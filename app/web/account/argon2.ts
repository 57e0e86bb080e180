// A module of its own, so that the hash's code is fetched with the first password and not before.
export { argon2id } from "hash-wasm";
