import { randomBytes, scrypt, timingSafeEqual } from "node:crypto";
import { promisify } from "node:util";
import { createKeyedQueue } from "../../app/common/keyed-queue.ts";
import { PublicError } from "../public-error.ts";

const hashOnThread = promisify<Uint8Array, Uint8Array, number, { N: number; r: number; p: number; maxmem: number }, Buffer>(
  scrypt,
);
/** scrypt parameters: 16 MiB of memory for each attempt. The page has already hashed the password once. */
const COST = { N: 2 ** 14, r: 8, p: 1, maxmem: 32 * 1024 * 1024 };
const inQueue = createKeyedQueue();
/** Attempts from browsers in which the person has signed in before don't wait for those of strangers. */
type Queue = "stranger" | "known browser";
/**
 * Hashes one password at a time in each queue. In parallel, sign-in attempts would take all threads that Node.js reads and writes files
 * with.
 */
const slowHash = (hash: Uint8Array, salt: Uint8Array, queue: Queue = "stranger") =>
  inQueue(queue, () => hashOnThread(hash, salt, 32, COST));
const NOBODY = `${Buffer.alloc(16).toString("base64")}.${Buffer.alloc(32).toString("base64")}`;

/** Checks the 32-byte hash that the page sends. This hash is enough to sign in, so the server hashes it again before storing it. */
export function checkedHash(hash: unknown): Uint8Array {
  if (!(hash instanceof Uint8Array) || hash.length !== 32) throw new PublicError("Invalid password. Update Velmo and try again.");
  return hash;
}

export async function seal(hash: Uint8Array): Promise<string> {
  const salt = randomBytes(16);
  return `${salt.toString("base64")}.${(await slowHash(hash, salt)).toString("base64")}`;
}

/** Compares in constant time, also if the account doesn't exist: the response time must not reveal which accounts exist. */
export async function matches(hash: Uint8Array, sealed: string | null | undefined, queue?: Queue): Promise<boolean> {
  const [salt = "", kept = ""] = (sealed ?? NOBODY).split(".");
  const same = timingSafeEqual(await slowHash(hash, Buffer.from(salt, "base64"), queue), Buffer.from(kept, "base64"));
  return same && typeof sealed === "string";
}
