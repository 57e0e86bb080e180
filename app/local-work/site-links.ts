/** Which files of a folder belong to the website in it, and which only lie beside it. */
import { posix } from "node:path";

/** What browsers and search engines ask for by themselves. */
const ASKED_FOR = /^(index\.html|404\.html|favicon\.ico|apple-touch-icon\.png|robots\.txt|sitemap\.xml|\.well-known\/.*)$/;
/** What may name other files. */
const LEADS_ON = /\.(html?|css|m?js|json|webmanifest|svg|xml)$/i;
const LONGEST_NAME = 512;
/** Where a name may begin and end: only within quotes does it have spaces. */
const ENDS = [/"/, /'/, /`/, /["'`()<>\s,;=]+/];
const HREF = /\bhref=["']?([^"'\s<>]+)/gi;

/** The path that a name leads to from a folder; null for one that leads out of the site. */
function pathOf(name: string, folder: string): string | null {
  const path = name.split(/[?#]/, 1)[0]!.replaceAll("&amp;", "&");
  if (!path || path.length > LONGEST_NAME || /^(\w+:|\/\/)/.test(path)) return null;
  try {
    return posix.join("/", path.startsWith("/") ? "" : folder, decodeURIComponent(path)).slice(1);
  } catch {
    return null;
  }
}

/** The files to which nothing leads from the site's first page, in their order: visitors need none of them. */
export async function findUnlinked(paths: string[], read: (path: string) => Promise<string>): Promise<string[]> {
  const left = new Set(paths);
  const names = new Set(paths.map((path) => posix.basename(path)));
  let met = paths.filter((path) => ASKED_FOR.test(path));
  const meet = (path: string) => left.delete(path) && met.push(path);
  for (const path of met) left.delete(path);
  while (met.length) {
    const pages = met.filter((path) => LEADS_ON.test(path));
    met = [];
    const texts = await Promise.all(pages.map(read));
    for (const [at, text] of texts.entries()) {
      const own = posix.dirname(pages[at]!);
      // What a script or a list names, the page at the top loads.
      const folders = new Set([own, "."]);
      for (const end of ENDS)
        for (const name of text.split(end)) {
          // Most are words of a text.
          const last = name.length <= LONGEST_NAME ? name.slice(name.lastIndexOf("/") + 1) : "";
          if (names.has(last) || /[%&?#]/.test(last)) for (const folder of folders) meet(pathOf(name, folder) ?? "");
        }
      // Only a link may leave out how the file's name ends: a word of a text says nothing.
      for (const [, name] of text.matchAll(HREF)) {
        const page = pathOf(name!, own)?.replace(/\/$/, "");
        if (page !== undefined) for (const end of [".html", "/index.html"]) meet(page + end);
      }
    }
  }
  return [...left];
}
