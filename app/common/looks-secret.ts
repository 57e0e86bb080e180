const SECRET_NAME =
  /(?:^|\/)(?:\.env(?:\.(?!(?:example|sample|template)$)[^/]+)?|id_rsa|id_ed25519|[^/]*\.(?:pem|key|p12|pfx)|credentials\.json|service-account.*\.json|\.npmrc)$/is;

/** Files that may be in a project, but that the agent reads only with the person's approval. */
const SENSITIVE_FILE =
  /(?:^|\/)(?:\.netrc|\.pgpass|\.pypirc|\.htpasswd|\.git-credentials|\.git\/(?:.*\/)?config[^/]*|wp-config\.php|\.velmo\/keys(?:\/.*)?|\.(?:ssh|aws|gnupg|kube|docker)\/.+|id_(?:dsa|ecdsa)|(?!(?:example|sample|template)\.)[^/]+\.env|[^/]*\.(?:keystore|jks|kdbx)|secrets?\.(?:json|ya?ml|toml))$/is;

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

/** Returns why a file looks like it contains credentials, based on its path and optionally its text. Null if it doesn't. */
export function looksSecret(file: string, text: string | null = null): string | null {
  if (SECRET_NAME.test(file.replaceAll("\\", "/"))) return SECRET_BY_NAME;
  if (text !== null && SECRET_CONTENT.test(text)) return "contains what looks like an API key or private key";
  return null;
}

/** Whether the agent needs the person's approval to read or share this file. */
export const isSecretFile = (path: string) => looksSecret(path) !== null || SENSITIVE_FILE.test(path.replaceAll("\\", "/"));

/** Names of files with passwords or credentials, with any extension, including copies. */
const PASSWORDS = new RegExp(
  [
    "(?:^|[/ _])(?:passwords|credentials|secrets|client_secret)(?:[^a-z/][^/]*)?$",
    "(?:^|[/ _])(?:password|passwd|credential)\\.[^/]+$",
    "(?:^|/)(?:[^/]+\\.)?env\\.(?!json$)[^/]+$",
  ].join("|"),
  "i",
);
/** Web pages and scripts may have "password" in their name without containing one. */
const WEB_ASSET = /\.(?:html?|css|m?js|map|svg|png|jpe?g|gif|webp|avif|ico)$/i;
const IS_EXAMPLE = /(?:^|[/._-])(?:example|sample|template)(?:\.[^/]*)?$/i;

/** Whether a file must never be published on a website. */
export const isNeverPublic = (path: string) =>
  isSecretFile(path) || (PASSWORDS.test(path) && !WEB_ASSET.test(path) && !IS_EXAMPLE.test(path));
