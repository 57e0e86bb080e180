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

/** Why a file looks like a credential, by its path and, when given, by its text; null when it does not. */
export function looksSecret(file: string, text: string | null = null): string | null {
  if (SECRET_NAME.test(file.replaceAll("\\", "/"))) return "file name looks like a secrets file";
  if (text !== null && SECRET_CONTENT.test(text)) return "contains what looks like an API key or private key";
  return null;
}
