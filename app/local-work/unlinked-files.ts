/** Finds files in a website's folder that no page links to, and that may not belong to the site. */
import { posix } from "node:path";

/** File types that browsers display or play. Everything else is a document, or a program with its data. */
const OF_PAGES =
  /\.(x?html?|s?css|less|map|wasm|vue|svelte|webmanifest|xsl|rss|atom|png|apng|jpe?g|jfif|gif|webp|avif|svg|ico|cur|bmp|woff2?|ttf|otf|eot|mp3|m4a|aac|ogg|oga|opus|wav|flac|mp4|m4v|webm|ogv|mov|vtt|glb|gltf|bin|hdr|ktx2|pck|unityweb|pf_\w+|license\.txt)(\.gz|\.br)?$/i;
/**
 * Scripts and data. In a manually filled folder, they may belong to a program of the project, such as a server, that visitors must not see.
 */
const LOADED = /\.([cm]?[jt]sx?|json5?|geojson|topojson|xml)(\.gz|\.br)?$/i;
/** Files that search engines and hosts request by convention. */
const ASKED_FOR =
  /^(\.well-known\/.*|(robots|humans|ads|llms)\.txt|sitemap[\w-]*\.xml|browserconfig\.xml|3rdpartylicenses\.txt|_headers|_redirects|CNAME)$/;
/** Configuration files of build tools. They contain nothing private, and most people don't know them, so asking about them is useless. */
const OF_TOOLS = /^(package(-lock)?|[jt]sconfig)\.json$/;
const PAGE = /\.x?html?$/i;
/** Comments. After a word, a colon or a quotation mark, "//" and "/*" are part of a URL, a MIME type or a pattern instead. */
const COMMENTS = /<!--[\s\S]*?(?:-->|$)|(?<![\w:*"'`\\])\/(?:\*[\s\S]*?(?:\*\/|$)|\/.*)/g;
const LINKS = /\b(?:(?:href|src)["']?\s*[=:]|(?:fetch|csv|URL)\()\s*(?:"([^"]*)"|'([^']*)'|`([^`]*)`|([^\s"'`<>]+\.\w+))/gi;
/** String literals that look like the path of a script or a data file. */
const NAMES = /(?<=["'`])[^"'`\n]+\.(?:[cm]?[jt]sx?|json5?|geojson|topojson|xml)(?=["'`?#])/gi;

/** Resolves a link to a path in the site. Returns "" for links to other sites. */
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
 * Returns files that are linked by no page, and by no script that a page loads. `isBuilt`: the folder is build output. Scripts and data
 * then always belong to the site, because built code may load them by computed names.
 */
export async function findUnlinked(
  paths: string[],
  read: (path: string) => Promise<string>,
  isBuilt: boolean,
): Promise<string[]> {
  const all = new Set(paths);
  const isNext = paths.some((path) => path.startsWith("_next/"));
  /** Next.js stores data of each page in a text file beside the page. */
  const isOfNext = (path: string) =>
    isNext && (/(^|\/)__next\.[^/]*\.txt$/.test(path) || (path.endsWith(".txt") && all.has(path.replace(/txt$/, "html"))));
  const isKnown = (path: string) => [OF_PAGES, ASKED_FOR, OF_TOOLS].some((known) => known.test(path)) || isOfNext(path);
  const left = new Set(paths.filter((path) => !isKnown(path) && !(isBuilt && LOADED.test(path))));
  const toRead = left.size ? paths.filter((path) => PAGE.test(path) || (isBuilt && LOADED.test(path))) : [];
  // The loop also reads the scripts that it finds, since they are appended to `toRead`.
  for (const page of toRead) {
    const text = (await read(page)).replace(COMMENTS, " ");
    const links = [...text.matchAll(LINKS)].map(([, ...found]) => found.find((link) => link !== undefined)!);
    for (const link of [...links, ...(text.match(NAMES) ?? [])]) {
      // Paths in a script may be relative to the script or to the page at the top level.
      for (const folder of [posix.dirname(page), "."]) {
        const path = pathOf(link, folder);
        if (left.delete(path) && LOADED.test(path)) toRead.push(path);
      }
    }
  }
  return [...left];
}
