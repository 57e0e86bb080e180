/*
 * Decides which web addresses may be shown or opened, and supplies the wording and reload timing
 * for a page preview. Typed text becomes a normalized http or https URL, or a refusal with a
 * sentence for the person. Site comparison and the GitHub check parse addresses with `URL` instead
 * of matching text, so a lookalike host or a user name before the host does not pass. The
 * functions are independent of each other, apart from `isConfirmed`, which relies on `isSameSite`;
 * the one state that lasts between calls is the debouncer's timer.
 */
import type { Result } from "../bridge/records.ts";
import { refuse } from "../common/refuse.ts";

/** Maximum length of a URL in characters. */
export const MAX_PREVIEW_URL = 2_000;
const WITH_SCHEME = /^[a-z][a-z0-9+.-]*:/i;
/** Matches "host:port", which `WITH_SCHEME` would take for a URL scheme. */
const HOST_AND_PORT = /^[^\s/:]+:\d+(?:$|[/?#])/;

/** Parses a website address with or without its scheme. */
export function parsePreviewUrl(input: unknown): Result<{ url: string }> {
  // Input that is not a string takes the same path as blank text.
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

const siteOf = (address: unknown) => {
  const url = typeof address === "string" && URL.canParse(address) ? new URL(address) : null;
  // `URL` leaves `port` empty for the scheme's default, so http on 80 and https on 443 both give
  // "shop.example:", while port 8080 gives "shop.example:8080".
  return url && { web: /^https?:$/.test(url.protocol), name: `${url.hostname.toLowerCase().replace(/^www\./, "")}:${url.port}` };
};

/** Whether two URLs have the same host and port. Scheme, path and "www." are ignored. */
export function isSameSite(base: unknown, address: unknown): boolean {
  const [one, other] = [siteOf(base), siteOf(address)];
  // The web check applies to `other`, the address being tested. An address that cannot be parsed
  // matches nothing, not even itself.
  return one !== null && other?.web === true && one.name === other.name;
}

/** Whether the person has already confirmed this site. */
export const isConfirmed = (saved: unknown, address: unknown): boolean => Boolean(saved) && isSameSite(saved, address);

export const describePreviewQuestion = ({ name }: { name: string }, url: string) => ({
  message: `Show ${url} in the Preview?`,
  detail:
    `Velmo Code asked to show this page for ${name}. It opens in Velmo’s Preview panel, in a window of its own with no access to your Velmo account, and reloads when Velmo changes a file on ${name}.\n\n` +
    "Only choose Show if this is your site. You are asked once for this server and address.",
});

type Timers = { delayMs?: number; schedule?: (run: () => void, delay: number) => unknown; cancel?: (timer: never) => void };

/** Debounce: reloads once, `delayMs` after the last change. */
export function createReloadDebouncer(
  reload: () => void,
  { delayMs = 500, schedule = setTimeout, cancel = clearTimeout }: Timers = {},
) {
  let waiting: unknown = null;
  function stop() {
    if (waiting !== null) cancel(waiting as never);
    waiting = null;
  }
  return {
    trigger() {
      // Drops the timer of the previous change; without this, every change would cause its own
      // reload.
      stop();
      waiting = schedule(() => {
        // Cleared before `reload` runs, so `pending` is already false inside it and a trigger from
        // there starts a new delay.
        waiting = null;
        reload();
      }, delayMs);
    },
    stop,
    get pending() {
      return waiting !== null;
    },
  };
}

const LATE = "The site did not answer in time. The server may be down, slow or blocked by a firewall.";
const LOAD_FAILURES: Record<number, string> = {
  [-105]: "The address could not be found. Check how it is spelled, and that the domain points to the server.",
  [-102]: "The site refused the connection. The web server may be stopped, or not listening there.",
  [-118]: LATE,
  [-7]: LATE,
  [-101]: "The connection to the site was reset. Try again in a moment.",
  [-100]: "The connection to the site was closed. Try again in a moment.",
  [-106]: "This computer is not connected to the internet.",
  [-109]: "The site could not be reached from this network.",
  [-310]: "The site redirects in a loop (too many redirects). Its address or redirect rules may be wrong.",
  [-107]: "A secure connection to the site could not be made (SSL error).",
};

/** Converts a Chromium network error code and name to a sentence for the person. */
export function describeLoadFailure(code: number, description = ""): string {
  // The table goes first; codes outside it fall through to the certificate range, then to the
  // general sentence.
  const known = LOAD_FAILURES[code];
  if (known) return known;
  if (code <= -200 && code >= -299)
    return "The site’s security certificate is not valid (expired, for another name, or not trusted), so it is not shown.";
  // "ERR_SOMETHING_ODD" becomes "something odd". Without a name, the brackets are left out too.
  const name = description.replace(/^ERR_/, "").replaceAll("_", " ").toLowerCase();
  return `The page could not be loaded${name && ` (${name})`}.`;
}

/** Whether a URL is on github.com, not on a host such as `github.com.example`. */
export function isGithubPage(address: unknown): address is string {
  if (typeof address !== "string" || !URL.canParse(address)) return false;
  const { protocol, host, username, password } = new URL(address);
  return protocol === "https:" && host === "github.com" && !username && !password;
}
