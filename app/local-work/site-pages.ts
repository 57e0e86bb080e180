/** Reads the title of a website, and finds forms and requests that would need a server. */

/** Maximum number of files read in parallel: the operating system limits open files. */
const FILES_AT_ONCE = 64;
const PAGE = /\.x?html?$/i;
const SCRIPT = /\.[cm]?js$/i;
const FORM = /<form\b([^>]*)>([\s\S]*?)(?:<\/form\b|$)/gi;
const POSTS = /\bmethod\s*=\s*["']?post\b/i;
const ACTION = /\baction\s*=\s*["']?\s*([^"'\s>]*)/i;
/** Form fields for a message or for personal data. Search and sort forms have none. */
const PERSONAL =
  /<textarea\b|<input\b[^>]*\s(?:type\s*=\s*["']?(?:email|tel|password)\b|(?:name|autocomplete)\s*=\s*["']?[\w-]*(?:name|mail|phone))/i;
const TAKES_FORMS = /\bonsubmit\b|\(\s*["'`]submit["'`]/i;
/** URLs of other servers, and URLs that a script computes. */
const TO_OTHERS = /^(?:\w+:|\/\/|\$)/;
/** `fetch` calls that send data, with the URL or the name of the variable that contains it. */
const SENDS =
  /\bfetch\(\s*(?:["'`]([^"'`]*)["'`]|([\w$]+))\s*,(?:(?!\bfetch\()[^;]){0,300}?\bmethod["']?\s*:\s*["'`](?:POST|PUT|PATCH|DELETE)\b/gi;
/** Variables with a text value. Shorter names are minified, and reused for different values. */
const NAMED = /(?<![\w$])([\w$]{3,})\s*=\s*["'`]([^"'`\s]*)["'`]/g;

function requestsOwn(text: string): boolean {
  const sent = [...text.matchAll(SENDS)];
  const named = new Map(sent.length ? [...text.matchAll(NAMED)].map(([, name, address]) => [name, address!]) : []);
  return sent.some(([, address, name]) => {
    const whole = (address ?? `\${${name}}`).replace(/^\$\{([\w$]+)\}/, (unknown, name) => named.get(name) ?? unknown);
    return !TO_OTHERS.test(whole);
  });
}

/** Calls `read` for each path, in parallel batches. Returns the results in the order of the paths. */
export async function readAll<Result>(paths: readonly string[], read: (path: string) => Promise<Result>): Promise<Result[]> {
  const results: Result[] = [];
  for (let at = 0; at < paths.length; at += FILES_AT_ONCE)
    results.push(...(await Promise.all(paths.slice(at, at + FILES_AT_ONCE).map(read))));
  return results;
}

/**
 * Returns pages and scripts that send visitors' input to the site itself. A published site only serves files, so this input would be lost.
 */
export async function findSending(paths: string[], read: (path: string) => Promise<string>): Promise<string[]> {
  const sending = paths.filter((path) => PAGE.test(path) || SCRIPT.test(path));
  const texts = new Map(await readAll(sending, async (path) => [path, await read(path)] as const));
  const isTaken = [...texts.values()].some((text) => TAKES_FORMS.test(text));
  const isLost = ([, attributes = "", fields = ""]: string[]) => {
    const action = ACTION.exec(attributes)?.[1] ?? "";
    if (TO_OTHERS.test(action)) return false;
    // A form without a target URL may be handled by a script.
    return POSTS.test(attributes) || (PERSONAL.test(fields) && !(isTaken && /^(?:#|$)/.test(action)));
  };
  return [...texts].flatMap(([path, text]) => (requestsOwn(text) || [...text.matchAll(FORM)].some(isLost) ? [path] : []));
}

/** Returns the page's title, or "" if there is none. */
export const titleOf = (page: string): string =>
  (/<title\b[^>]*>([^<]*)/i.exec(page)?.[1] ?? "").replace(/&amp;/g, "&").replace(/\s+/g, " ").trim();
