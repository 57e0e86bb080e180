/** What the pages of a website say of it: its name, and what they would send to it though nobody is there to take it. */

/** A computer lets a program open only so many. */
const FILES_AT_ONCE = 64;
const PAGE = /\.x?html?$/i;
const SCRIPT = /\.[cm]?js$/i;
const FORM = /<form\b([^>]*)>([\s\S]*?)(?:<\/form\b|$)/gi;
const POSTS = /\bmethod\s*=\s*["']?post\b/i;
const ACTION = /\baction\s*=\s*["']?\s*([^"'\s>]*)/i;
/** Fields for a message, or for who writes it. What searches or sorts a page has none. */
const PERSONAL =
  /<textarea\b|<input\b[^>]*\s(?:type\s*=\s*["']?(?:email|tel|password)\b|(?:name|autocomplete)\s*=\s*["']?[\w-]*(?:name|mail|phone))/i;
const TAKES_FORMS = /\bonsubmit\b|\(\s*["'`]submit["'`]/i;
/** Or to an address that stands in no file. */
const TO_OTHERS = /^(?:\w+:|\/\/|\$)/;
/** A request that brings something, with its address or the name of that. */
const SENDS =
  /\bfetch\(\s*(?:["'`]([^"'`]*)["'`]|([\w$]+))\s*,(?:(?!\bfetch\()[^;]){0,300}?\bmethod["']?\s*:\s*["'`](?:POST|PUT|PATCH|DELETE)\b/gi;
/** Shorter names are a build's, and stand for many things. */
const NAMED = /(?<![\w$])([\w$]{3,})\s*=\s*["'`]([^"'`\s]*)["'`]/g;

function requestsOwn(text: string): boolean {
  const sent = [...text.matchAll(SENDS)];
  const named = new Map(sent.length ? [...text.matchAll(NAMED)].map(([, name, address]) => [name, address!]) : []);
  return sent.some(([, address, name]) => {
    const whole = (address ?? `\${${name}}`).replace(/^\$\{([\w$]+)\}/, (unknown, name) => named.get(name) ?? unknown);
    return !TO_OTHERS.test(whole);
  });
}

/** The pages and scripts that send what visitors enter to the site itself, which only shows files. */
export async function findSending(paths: string[], read: (path: string) => Promise<string>): Promise<string[]> {
  const sending = paths.filter((path) => PAGE.test(path) || SCRIPT.test(path));
  const texts = new Map<string, string>();
  for (let at = 0; at < sending.length; at += FILES_AT_ONCE) {
    const some = sending.slice(at, at + FILES_AT_ONCE);
    const found = await Promise.all(some.map(read));
    for (const [index, path] of some.entries()) texts.set(path, found[index]!);
  }
  const isTaken = [...texts.values()].some((text) => TAKES_FORMS.test(text));
  const isLost = ([, attributes = "", fields = ""]: string[]) => {
    const action = ACTION.exec(attributes)?.[1] ?? "";
    if (TO_OTHERS.test(action)) return false;
    // One that leads nowhere may be there for a script, which does with it what it will.
    return POSTS.test(attributes) || (PERSONAL.test(fields) && !(isTaken && /^(?:#|$)/.test(action)));
  };
  return [...texts].flatMap(([path, text]) => (requestsOwn(text) || [...text.matchAll(FORM)].some(isLost) ? [path] : []));
}

/** What a page calls itself; empty for one without a name. */
export const titleOf = (page: string): string =>
  (/<title\b[^>]*>([^<]*)/i.exec(page)?.[1] ?? "").replace(/&amp;/g, "&").replace(/\s+/g, " ").trim();
