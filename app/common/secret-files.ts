import { readFile, stat } from "node:fs/promises";
import { join } from "node:path";

const SECRET_NAME =
  /(?:^|\/)(?:\.env(?:\.(?!(?:example|sample|template)$)[^/]+)?|id_rsa|id_ed25519|[^/]*\.(?:pem|key|p12|pfx)|credentials\.json|service-account.*\.json|\.npmrc)$/is;

const SECRET_CONTENT = new RegExp(
  [
    "-----BEGIN (?:(?:RSA|EC|OPENSSH|DSA) )?PRIVATE KEY-----",
    "\\bAKIA[0-9A-Z]{16}\\b",
    "\\bgh[pousr]_[0-9A-Za-z]{36,}\\b",
    "\\bsk-(?:proj-|ant-)?[0-9A-Za-z_-]{24,}\\b",
    "\\bsk_live_[0-9A-Za-z]{20,}\\b",
    "\\bxox[aboprs]-[0-9A-Za-z-]{20,}\\b",
    "\\bAIza[0-9A-Za-z_-]{35}\\b",
  ].join("|"),
);

const MAX_READ_BYTES = 1_000_000;

/** Why a file looks like a credential, by its path and, when given, by its text; null when it does not. */
export function looksSecret(file: string, text: string | null = null): string | null {
  if (SECRET_NAME.test(file.replaceAll("\\", "/"))) return "file name looks like a secrets file";
  if (text !== null && SECRET_CONTENT.test(text)) return "contains what looks like an API key or private key";
  return null;
}

/** Which of these files of a folder look like credentials. A file that cannot be read has nothing to leak. */
export async function findSecrets(dir: string, files: string[]): Promise<{ file: string; reason: string }[]> {
  const found: { file: string; reason: string }[] = [];
  for (const name of files) {
    const file = name.replaceAll("\\", "/");
    const reason = looksSecret(file) ?? looksSecret("", await readSmallFile(join(dir, file)));
    if (reason) found.push({ file, reason });
  }
  return found;
}

async function readSmallFile(file: string): Promise<string | null> {
  try {
    const info = await stat(file);
    return info.isFile() && info.size <= MAX_READ_BYTES ? await readFile(file, "utf8") : null;
  } catch {
    return null;
  }
}
