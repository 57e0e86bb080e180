/**
 * Converts URLs of custom schemes. Chromium has none, so each registered scheme gets a host name of its own: `velmo://app/x` becomes
 * `http://velmo-app.localhost/x`, a secure origin with its own storage that never reaches a network. The application only sees the original
 * URLs.
 */
const schemes = new Set<string>();

export function registerScheme(scheme: string) {
  schemes.add(scheme);
}

export function toChromium(address: string): string {
  const match = /^([a-z][a-z0-9+]*):\/\/([a-z0-9.-]+)(.*)$/i.exec(address);
  if (!match || !schemes.has(match[1]!.toLowerCase())) return address;
  return `http://${match[1]!.toLowerCase()}-${match[2]}.localhost${match[3] || "/"}`;
}

export function fromChromium(address: string): string {
  const match = /^(blob:)?http:\/\/([a-z][a-z0-9+]*)-([a-z0-9.-]+)\.localhost(?=[/?#]|$)(.*)$/i.exec(address);
  if (!match || !schemes.has(match[2]!)) return address;
  return `${match[1] ?? ""}${match[2]}://${match[3]}${match[4]}`;
}

/** Returns the registered scheme of a URL from Chromium, or null. */
export function schemeOf(address: string): string | null {
  const scheme = /^([a-z][a-z0-9+]*):\/\//.exec(fromChromium(address))?.[1];
  return scheme && schemes.has(scheme) ? scheme : null;
}
