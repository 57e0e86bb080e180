import { existsSync } from "node:fs";
import { parseCertSha256 } from "./inspect.ts";
import { ALIAS, KeyPasswordError, type KeySecrets, readKeyPassword } from "./key-files.ts";
import { MissingTool, run, ToolFailure } from "./run.ts";

/** `sha256` is the certificate's fingerprint, in the format of `inspectApk` and `inspectAab`. */
export type OpenedKey = { password: string; plain: boolean; sha256: string };
/** A key exists but can't be used. The message is for the person. */
export class Unreadable extends Error {}

/** `signal` ends the tools that open a key. */
export type KeyTools = { env: NodeJS.ProcessEnv; signal?: AbortSignal | undefined };
export type KeyAccess = KeyTools & {
  secrets: KeySecrets | null;
  /** Fingerprint to return if `keytool` is missing. Without it, a missing `keytool` is an error. */
  assumedSha256?: string;
};

export const withPassword = (env: NodeJS.ProcessEnv, password: string) => ({ ...env, VELMO_KEY_PASSWORD: password });

/** Returns the certificate fingerprint of a key pair. Null if the password is wrong or the file contains no certificate. */
export async function keySha256(file: string, password: string, { env, signal }: KeyTools): Promise<string | null> {
  const listing = ["-list", "-v", "-storetype", "PKCS12", "-keystore", file, "-alias", ALIAS];
  try {
    const { stdout } = await run("keytool", [...listing, "-storepass:env", "VELMO_KEY_PASSWORD"], {
      env: withPassword(env, password),
      signal,
    });
    return parseCertSha256(stdout);
  } catch (error) {
    // keytool exited with an error: the file is damaged or has another password.
    if (error instanceof ToolFailure && error.code !== null) return null;
    throw error;
  }
}

type Place = { file: string; props: string };

/** Opens the key and returns its password and fingerprint. Null if the file doesn't exist. */
export async function openKey(
  { file, props }: Place,
  { secrets, assumedSha256, ...tools }: KeyAccess,
): Promise<OpenedKey | Unreadable | null> {
  if (!existsSync(file)) return null;
  if (!existsSync(props)) {
    return new Unreadable(`${file} exists but its password file is missing; restore ${props} from your backup.`);
  }
  try {
    const { password, plain } = readKeyPassword(props, { secrets });
    const sha256 = await keySha256(file, password, tools).catch((error) => {
      if (assumedSha256 && error instanceof MissingTool) return assumedSha256;
      throw error;
    });
    return sha256
      ? { password, plain, sha256 }
      : new Unreadable(`${file} does not open with its password; restore it from your backup.`);
  } catch (error) {
    if (error instanceof KeyPasswordError) return new Unreadable(error.message);
    throw error;
  }
}
