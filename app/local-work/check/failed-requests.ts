import { isThisComputer } from "../project/local-url.ts";
import type { FailedRequest } from "./quality.ts";

type IsOwn = (url: string) => boolean;

export const isData = ({ kind }: Pick<FailedRequest, "kind">) => kind === "xhr" || kind === "fetch";
const pathOf = (url: string) => new URL(url).pathname;
const each = (lines: string[]) => [...new Set(lines)];

/** Returns an error for each stylesheet or script of the project that failed to load. */
export function missingFiles(failed: readonly FailedRequest[], isOwn: IsOwn): string[] {
  const missing = failed.filter(({ url, kind }) => (kind === "stylesheet" || kind === "script") && isOwn(url));
  return each(
    missing.map(({ url, status, error, kind }) =>
      status === 404
        ? `The ${kind} ${pathOf(url)} was not found (404).`
        : `The ${kind} ${pathOf(url)} could not be loaded (${status ?? error}).`,
    ),
  );
}

/** Returns an error for each request for data that failed at the project's server. */
export function missingData(failed: readonly FailedRequest[], isOwn: IsOwn, heard: readonly string[]): string[] {
  // A page may handle a 404 as a normal response. It is an error only if the page tried to parse the response.
  const fellOver = heard.some((error) => /is not valid JSON|end of JSON input/.test(error));
  const own = failed.filter((request) => isData(request) && isOwn(request.url));
  const lines = own.map(({ url, status = 0 }) => {
    if (status >= 500) return `The page asks for ${pathOf(url)}, which fails with an error (${status}).`;
    return status === 404 && fellOver ? `The page asks for ${pathOf(url)}, which is not there (404).` : "";
  });
  return each(lines.filter(Boolean));
}

/**
 * Adds an error for each other program on this computer that the page needs and that doesn't respond. The page's own errors come first, and
 * errors that only say that a request failed come last.
 */
export function withMissingPrograms(errors: readonly string[], failed: readonly FailedRequest[], isOwn: IsOwn): string[] {
  const silent = failed.filter(
    (request) => isData(request) && request.error && !isOwn(request.url) && isThisComputer(request.url),
  );
  const missing = silent.map(
    ({ url }) => `The page asks for ${url.split(/[?#]/)[0]}, where nothing answers: that program has to run as well.`,
  );
  const isOfRequest = (error: string) => REQUESTS.test(error);
  return [...errors.filter((error) => !isOfRequest(error)), ...each(missing), ...errors.filter(isOfRequest)];
}

/** Resources that failed to load from the internet, and the errors that they explain. */
export type Missing = ReturnType<typeof missingFromOutside>;

/** Errors because the names that a script defines are missing. */
const NAMES =
  /is not defined|Cannot read properties of undefined|is not a (?:function|constructor)|Failed to (?:fetch dynamically imported|resolve) module/i;
/** Built-in names. They are never missing because of a script that failed to load. */
const BROWSERS_OWN = /\b(?:document|window|navigator|console|localStorage|Math|JSON|Object|Array)\.\w+ is not a function/;
const REQUESTS = /Failed to fetch(?! dynamically)|NetworkError|Network Error|Load failed/i;

/** `hasOutside`: other resources did load from the internet, so a URL that fails is the app's own mistake. */
export function missingFromOutside(failed: readonly FailedRequest[], isOwn: IsOwn, hasOutside: boolean) {
  const outside = failed.filter(({ url }) => /^https?:/.test(url) && !isOwn(url) && !isThisComputer(url));
  const unreached = outside.filter(({ error }) => error);
  const isCutOff = unreached.length > 0 && !hasOutside;
  const lacks = (kind: string) => isCutOff && unreached.some((request) => request.kind === kind);
  const lacksScript = lacks("script");
  const lacksData = isCutOff && unreached.some(isData);
  return {
    isCutOff,
    addresses: each(unreached.map(({ url }) => url.split(/[?#]/)[0]!.slice(0, 160))),
    /** Whether the page can't look as intended without these resources. */
    needed: lacksScript || lacksData || lacks("stylesheet"),
    /** Whether the missing resources, and not the page, may have caused an error. */
    explains: (error: string) =>
      (lacksScript && NAMES.test(error) && !BROWSERS_OWN.test(error)) || (lacksData && REQUESTS.test(error)),
    /** Returns an error for each script with a wrong URL, if the page misses names. */
    wrongScripts: (errors: readonly string[]) =>
      isCutOff || !errors.some((error) => NAMES.test(error))
        ? []
        : each(
            outside
              .filter(({ kind }) => kind === "script")
              .map(({ url, status, error }) => `The script ${url.slice(0, 160)} could not be loaded (${status ?? error}).`),
          ),
  };
}
