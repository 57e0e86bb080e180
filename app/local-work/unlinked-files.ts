/** Which files of a website's folder may be there for other reasons: those that none of its pages names. */
import { posix } from "node:path";

/** What browsers show or play. Everything else is a document, or a program with its data. */
const OF_PAGES =
  /\.(x?html?|s?css|less|map|wasm|vue|svelte|webmanifest|xsl|rss|atom|png|apng|jpe?g|jfif|gif|webp|avif|svg|ico|cur|bmp|woff2?|ttf|otf|eot|mp3|m4a|aac|ogg|oga|opus|wav|flac|mp4|m4v|webm|ogv|mov|vtt|glb|gltf|bin|hdr|ktx2|pck|unityweb|pf_\w+|license\.txt)(\.gz|\.br)?$/i;
/** Scripts and data. In a folder that is filled by hand they may as well belong to a program of the project's, which no visitor should see. */
const LOADED = /\.([cm]?[jt]sx?|json5?|geojson|topojson|xml)(\.gz|\.br)?$/i;
/** What search engines and hosts ask for by themselves. */
const ASKED_FOR =
  /^(\.well-known\/.*|(robots|humans|ads|llms)\.txt|sitemap[\w-]*\.xml|browserconfig\.xml|3rdpartylicenses\.txt|_headers|_redirects|CNAME)$/;
/** Tools keep these for a project. They tell nobody anything, and people don't know them. */
const OF_TOOLS = /^(package(-lock)?|[jt]sconfig)\.json$/;
const PAGE = /\.x?html?$/i;
/** After a word or a quotation mark it is part of an address, a type or the like. */
const COMMENTS = /<!--[\s\S]*?(?:-->|$)|(?<![\w:*"'`\\])\/(?:\*[\s\S]*?(?:\*\/|$)|\/.*)/g;
const LINKS = /\b(?:(?:href|src)["']?\s*[=:]|(?:fetch|csv|URL)\()\s*(?:"([^"]*)"|'([^']*)'|`([^`]*)`|([^\s"'`<>]+\.\w+))/gi;
/** A whole text that could be the address of something to load, wherever it stands. */
const NAMES = /(?<=["'`])[^"'`\n]+\.(?:[cm]?[jt]sx?|json5?|geojson|topojson|xml)(?=["'`?#])/gi;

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

/**
 * The files that no page names, and no script that a page loads, in their order. `isBuilt`: a build made the folder. It may load its scripts
 * and data by names that can't be read, so all of them belong to the site.
 */
export async function findUnlinked(
  paths: string[],
  read: (path: string) => Promise<string>,
  isBuilt: boolean,
): Promise<string[]> {
  const all = new Set(paths);
  const isNext = paths.some((path) => path.startsWith("_next/"));
  /** Next.js keeps what it loads of a page as a text beside it. */
  const isOfNext = (path: string) =>
    isNext && (/(^|\/)__next\.[^/]*\.txt$/.test(path) || (path.endsWith(".txt") && all.has(path.replace(/txt$/, "html"))));
  const isKnown = (path: string) => [OF_PAGES, ASKED_FOR, OF_TOOLS].some((known) => known.test(path)) || isOfNext(path);
  const left = new Set(paths.filter((path) => !isKnown(path) && !(isBuilt && LOADED.test(path))));
  const toRead = left.size ? paths.filter((path) => PAGE.test(path) || (isBuilt && LOADED.test(path))) : [];
  // It grows by what each of them loads.
  for (const page of toRead) {
    const text = (await read(page)).replace(COMMENTS, " ");
    const links = [...text.matchAll(LINKS)].map(([, ...found]) => found.find((link) => link !== undefined)!);
    for (const link of [...links, ...(text.match(NAMES) ?? [])]) {
      // What a script names, the page at the top loads.
      for (const folder of [posix.dirname(page), "."]) {
        const path = pathOf(link, folder);
        if (left.delete(path) && LOADED.test(path)) toRead.push(path);
      }
    }
  }
  return [...left];
}
