/** Which files of a website's folder may be there for other reasons: documents to which none of its pages links. */
import { posix } from "node:path";

/** What browsers make pages of, and the data that scripts load. Everything else is a document. */
const OF_PAGES =
  /\.(x?html?|s?css|less|[cm]?[jt]sx?|map|wasm|vue|svelte|json5?|geojson|topojson|webmanifest|xml|xsl|rss|atom|png|apng|jpe?g|jfif|gif|webp|avif|svg|ico|cur|bmp|woff2?|ttf|otf|eot|mp3|m4a|aac|ogg|oga|opus|wav|flac|mp4|m4v|webm|ogv|mov|vtt|glb|gltf|bin|hdr|ktx2|pck|unityweb|pf_\w+|license\.txt)(\.gz|\.br)?$/i;
/** What search engines and hosts ask for by themselves. */
const ASKED_FOR = /^(\.well-known\/.*|(robots|humans|ads|llms)\.txt|3rdpartylicenses\.txt|_headers|_redirects|CNAME)$/;
const LINKS_ON = /\.(x?html?|[cm]?jsx?)$/i;
/** After a word or a quotation mark it is part of an address, a type or the like. */
const COMMENTS = /<!--[\s\S]*?(?:-->|$)|(?<![\w:*"'`\\])\/(?:\*[\s\S]*?(?:\*\/|$)|\/.*)/g;
const LINKS = /\b(?:(?:href|src)["']?\s*[=:]|(?:fetch|csv|URL)\()\s*(?:"([^"]*)"|'([^']*)'|`([^`]*)`|([^\s"'`<>]+\.\w+))/gi;

/** The path that a link leads to from a folder; empty for one that leads out of the site. */
function pathOf(link: string, folder: string): string {
  const path = link.split(/[?#]/, 1)[0]!.replaceAll("&amp;", "&");
  if (/^(\w+:|\/\/)/.test(path)) return "";
  try {
    return posix.join("/", path.startsWith("/") ? "" : folder, decodeURIComponent(path)).slice(1);
  } catch {
    return "";
  }
}

/** The documents to which no page or script links, in their order. */
export async function findUnlinked(paths: string[], read: (path: string) => Promise<string>): Promise<string[]> {
  const all = new Set(paths);
  const isNext = paths.some((path) => path.startsWith("_next/"));
  /** Next.js keeps what it loads of a page as a text beside it. */
  const isOfNext = (path: string) =>
    isNext && (/(^|\/)__next\.[^/]*\.txt$/.test(path) || (path.endsWith(".txt") && all.has(path.replace(/txt$/, "html"))));
  const left = new Set(paths.filter((path) => !OF_PAGES.test(path) && !ASKED_FOR.test(path) && !isOfNext(path)));
  for (const page of left.size ? paths.filter((path) => LINKS_ON.test(path)) : []) {
    const text = (await read(page)).replace(COMMENTS, " ");
    for (const [, ...links] of text.matchAll(LINKS)) {
      const link = links.find((found) => found !== undefined)!;
      // What a script names, the page at the top loads.
      for (const folder of [posix.dirname(page), "."]) left.delete(pathOf(link, folder));
    }
  }
  return [...left];
}
