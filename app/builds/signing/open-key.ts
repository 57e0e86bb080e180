import { existsSync } from "node:fs";
import { parseCertSha256 } from "./inspect.ts";
import { ALIAS, KeyPasswordError, type KeySecrets, readKeyPassword } from "./key-files.ts";
import { run, ToolFailure } from "./run.ts";

/** `sha256` is the fingerprint of its certificate, as `inspectApk` and `inspectAab` give it. */
export type OpenedKey = { password: string; plain: boolean; sha256: string };
/** A key is there, and can't be used as it is; its message is for the person. */
export class Unreadable extends Error {}

export const withPassword = (env: NodeJS.ProcessEnv, password: string) => ({ ...env, VELMO_KEY_PASSWORD: password });

/** The fingerprint of a key pair's certificate; null when its password doesn't open it, or it holds none. */
export async function fingerprintOf(file: string, password: string, env: NodeJS.ProcessEnv): Promise<string | null> {
  const listing = ["-list", "-v", "-storetype", "PKCS12", "-keystore", file, "-alias", ALIAS];
  try {
    const { stdout } = await run("keytool", [...listing, "-storepass:env", "VELMO_KEY_PASSWORD"], {
      env: withPassword(env, password),
    });
    return parseCertSha256(stdout);
  } catch (error) {
    // It ended by itself: the file is damaged, or was sealed with another password.
    if (error instanceof ToolFailure && error.code !== null) return null;
    throw error;
  }
}

type Place = { file: string; props: string };

/** Opens a key where it lies; null when there is none. */
export async function openKey(
  { file, props }: Place,
  { secrets, env }: { secrets: KeySecrets | null; env: NodeJS.ProcessEnv },
): Promise<OpenedKey | Unreadable | null> {
  if (!existsSync(file)) return null;
  if (!existsSync(props)) {
    return new Unreadable(`${file} exists but its password file is missing; restore ${props} from your backup.`);
  }
  try {
    const { password, plain } = readKeyPassword(props, { secrets });
    const sha256 = await fingerprintOf(file, password, env);
    return sha256
      ? { password, plain, sha256 }
      : new Unreadable(`${file} does not open with its password; restore it from your backup.`);
  } catch (error) {
    if (error instanceof KeyPasswordError) return new Unreadable(error.message);
    throw error;
  }
}
