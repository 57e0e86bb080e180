const SECRET_NAME =
  /(?:^|\/)(?:\.env(?:\.(?!(?:example|sample|template)$)[^/]+)?|id_rsa|id_ed25519|[^/]*\.(?:pem|key|p12|pfx)|credentials\.json|service-account.*\.json|\.npmrc)$/is;

/** What a project may well hold, and nobody is to be shown without the person's word. */
const KEPT_FROM_OTHERS =
  /(?:^|\/)(?:\.netrc|\.pgpass|\.pypirc|\.htpasswd|\.git-credentials|\.velmo\/keys(?:\/.*)?|\.(?:ssh|aws|gnupg|kube|docker)\/.+|id_(?:dsa|ecdsa)|(?!(?:example|sample|template)\.)[^/]+\.env|[^/]*\.(?:keystore|jks|kdbx)|secrets?\.(?:json|ya?ml|toml))$/is;

export const SECRET_BY_NAME = "file name looks like a secrets file";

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

/** Why a file looks like a credential, by its path and, when given, by its text; null when it does not. */
export function looksSecret(file: string, text: string | null = null): string | null {
  if (SECRET_NAME.test(file.replaceAll("\\", "/"))) return SECRET_BY_NAME;
  if (text !== null && SECRET_CONTENT.test(text)) return "contains what looks like an API key or private key";
  return null;
}

/** Whether a path names a file that the agent reads, and hands on, only with the person's word. */
export const isSecretFile = (path: string) => looksSecret(path) !== null || KEPT_FROM_OTHERS.test(path.replaceAll("\\", "/"));

/** Passwords, credentials and settings under any ending, copies too. */
const PASSWORDS = new RegExp(
  [
    "(?:^|[/ _])(?:passwords|credentials|secrets|client_secret)(?:[^a-z/][^/]*)?$",
    "(?:^|[/ _])(?:password|passwd|credential)\\.[^/]+$",
    "(?:^|/)(?:[^/]+\\.)?env\\.(?!json$)[^/]+$",
  ].join("|"),
  "i",
);
/** A page may be about passwords, and a script may ask for them. */
const SHOWN_OR_RUN = /\.(?:html?|css|m?js|map|svg|png|jpe?g|gif|webp|avif|ico)$/i;
const IS_EXAMPLE = /(?:^|[/._-])(?:example|sample|template)(?:\.[^/]*)?$/i;

/** Whether a path names a file that nobody would put on a public address. */
export const isNeverPublic = (path: string) =>
  isSecretFile(path) || (PASSWORDS.test(path) && !SHOWN_OR_RUN.test(path) && !IS_EXAMPLE.test(path));
