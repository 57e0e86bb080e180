/** What the pages of a website say of it: its name, and what they would send to it though nobody is there to take it. */

const PAGE = /\.x?html?$/i;
const SCRIPT = /\.[cm]?js$/i;
const FORM = /<form\b[^>]*/gi;
const POSTS = /\bmethod\s*=\s*["']?post\b/i;
const TO_OTHERS = /\baction\s*=\s*["']?\s*(?:\w+:|\/\/)/i;
/** A script that sends to an address of the site's own, as far as the address stands there. */
const SENDS =
  /\bfetch\(\s*["'`](?!\w+:|\/\/|\$)[^"'`]*["'`]\s*,(?:(?!\bfetch\()[^;]){0,300}?\bmethod["']?\s*:\s*["'`](?:POST|PUT|PATCH|DELETE)\b/i;

const sends = (text: string) =>
  SENDS.test(text) || (text.match(FORM) ?? []).some((form) => POSTS.test(form) && !TO_OTHERS.test(form));

/** The pages and scripts that send what visitors enter to the site itself, which only shows files. */
export async function findSending(paths: string[], read: (path: string) => Promise<string>): Promise<string[]> {
  const found: string[] = [];
  for (const path of paths) if ((PAGE.test(path) || SCRIPT.test(path)) && sends(await read(path))) found.push(path);
  return found;
}

/** What a page calls itself; empty for one without a name. */
export const titleOf = (page: string): string =>
  (/<title\b[^>]*>([^<]*)/i.exec(page)?.[1] ?? "").replace(/&amp;/g, "&").replace(/\s+/g, " ").trim();
