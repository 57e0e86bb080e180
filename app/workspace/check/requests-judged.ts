import type { FailedRequest } from "./quality.ts";

/** Stylesheets and scripts of the project that the page asked for in vain: without them it is not the page that was written. */
export function ownFailures(failed: readonly FailedRequest[], isOwn: (url: string) => boolean): string[] {
  const missing = failed.filter(({ url, kind }) => (kind === "stylesheet" || kind === "script") && isOwn(url));
  const lines = missing.map(({ url, status, error, kind }) => {
    const { pathname } = new URL(url);
    return status === 404
      ? `The ${kind} ${pathname} was not found (404).`
      : `The ${kind} ${pathname} could not be loaded (${status ?? error}).`;
  });
  return [...new Set(lines)];
}

/** Data of the project that the page asked for in vain, where it then fell over the answer. */
export function missingData(failed: readonly FailedRequest[], isOwn: (url: string) => boolean, errors: readonly string[]) {
  if (!errors.some((error) => /is not valid JSON|end of JSON input/.test(error))) return [];
  const missing = failed.filter(({ url, status = 0, kind }) => kind === "xhr" && (status === 404 || status >= 500) && isOwn(url));
  const lines = missing.map(({ url, status }) => {
    const wrong = status === 404 ? "is not there (404)" : `fails with an error (${status})`;
    return `The page asks for ${new URL(url).pathname}, which ${wrong}.`;
  });
  return [...new Set(lines)];
}

/** Addresses outside the project that could not be reached at all. */
export function outsideFailures(failed: readonly FailedRequest[], isOwn: (url: string) => boolean): string[] {
  const unreached = failed.filter(({ url, error }) => error && /^https?:/.test(url) && !isOwn(url));
  return [...new Set(unreached.map(({ url }) => url.split(/[?#]/)[0]!.slice(0, 160)))];
}

/** What a page says when a script or an answer from outside is missing: no fault of its code while nothing outside can be reached. */
const FROM_OUTSIDE =
  /is not defined|Failed to fetch|NetworkError|Load failed|Failed to load resource|Cannot read properties of undefined|is not a (?:function|constructor)|Failed to fetch dynamically imported module/i;

/** What every browser brings along is never missing for want of a connection. */
const BROWSERS_OWN = /\b(?:document|window|navigator|console|localStorage|Math|JSON|Object|Array)\.\w+ is not a function/;

export const withoutOutsideErrors = (errors: readonly string[]) =>
  errors.filter((error) => !FROM_OUTSIDE.test(error) || BROWSERS_OWN.test(error));
