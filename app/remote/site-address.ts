import type { Result } from "../bridge/records.ts";

/** The longest address that is taken, in characters. */
export const MAX_PREVIEW_URL = 2_000;
const WITH_SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/** A host with a port looks like a scheme, too. */
const HOST_AND_PORT = /^[^\s/:]+:\d+(?:$|[/?#])/;

/** Reads the address of a site as a person writes it: with or without its scheme. */
export function parsePreviewUrl(input: unknown): Result<{ url: string }> {
  const refuse = (error: string) => ({ ok: false as const, error });
  const text = typeof input === "string" ? input.trim() : "";
  if (!text) return refuse("No address was given.");
  if (text.length > MAX_PREVIEW_URL) return refuse("That address is too long.");
  const address = WITH_SCHEME.test(text) && !HOST_AND_PORT.test(text) ? text : `https://${text}`;
  if (!URL.canParse(address)) return refuse("That is not a web address.");
  const url = new URL(address);
  if (!/^https?:$/.test(url.protocol)) return refuse("Only http and https addresses can be shown.");
  if (url.username || url.password) return refuse("The address must not contain a user name or password.");
  if (!url.hostname) return refuse("That is not a web address.");
  return { ok: true, url: url.href };
}
