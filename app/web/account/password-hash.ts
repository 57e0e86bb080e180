/** No password leaves this page: the server gets a hash, salted with the account's login id. */
const MEMORY_KIB = 64 * 1024;

/** The 16 bytes that begin every salt; the server's accounts were made with the same. */
function saltPrefix(hex: string): Uint8Array {
  if (!/^[0-9a-f]{32}$/i.test(hex)) throw new Error("This build has no password salt, so nobody can sign in with it.");
  return Uint8Array.from(hex.match(/../g)!, (byte) => Number.parseInt(byte, 16));
}

/** The 32-byte Argon2id hash for a login id exactly as given. It takes 64 MiB and part of a second. */
export async function argon2idPasswordHash(
  loginId: string,
  password: string,
  salt = import.meta.env.VITE_PASSWORD_SALT ?? "",
): Promise<Uint8Array> {
  const prefix = saltPrefix(salt);
  const { argon2id } = await import("./argon2.ts");
  // The page stands still while it hashes: let it first draw that it is busy.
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

/** What every call sends in place of a password. The letter case of the login id doesn't matter. */
export const prehashPassword = (loginId: string, password: string) => argon2idPasswordHash(loginId.toLowerCase(), password);

/** As old accounts were hashed: over the name in the letter case that its owner typed. */
export const legacyPasswordHash = (name: string, password: string) => argon2idPasswordHash(name, password);
