/** Hashes passwords with Argon2id in the page, salted with the account's login id. The server never receives a password. */
const MEMORY_KIB = 64 * 1024;

/** Prefix of every salt, 16 bytes. Must be the same as when the accounts were created. */
function saltPrefix(hex: string): Uint8Array {
  if (!/^[0-9a-f]{32}$/i.test(hex)) throw new Error("This build has no password salt, so nobody can sign in with it.");
  return Uint8Array.from(hex.match(/../g)!, (byte) => Number.parseInt(byte, 16));
}

/** Returns the 32-byte Argon2id hash. Doesn't change the case of the login id. Needs 64 MiB of memory and a fraction of a second. */
export async function argon2idPasswordHash(
  loginId: string,
  password: string,
  salt = import.meta.env.VITE_PASSWORD_SALT ?? "",
): Promise<Uint8Array> {
  const prefix = saltPrefix(salt);
  const { argon2id } = await import("./argon2.ts");
  // Hashing blocks the page, so first let it render the busy state.
  await new Promise((resolve) => setTimeout(resolve, 20));
  return argon2id({
    password: new TextEncoder().encode(password),
    salt: new Uint8Array([...prefix, ...new TextEncoder().encode(loginId)]),
    parallelism: 1,
    iterations: 3,
    memorySize: MEMORY_KIB,
    hashLength: 32,
    outputType: "binary",
  });
}

/** Returns the hash that all calls send as the password. The case of the login id doesn't matter. */
export const prehashPassword = (loginId: string, password: string) => argon2idPasswordHash(loginId.toLowerCase(), password);

/** Returns the hash of old accounts, which depends on the case in which the username was typed. */
export const legacyPasswordHash = (name: string, password: string) => argon2idPasswordHash(name, password);
