// A separate module, so that the Argon2 code is only loaded when the first password is entered.
export { argon2id } from "hash-wasm";
