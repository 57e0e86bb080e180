/*
 * Fetches a web page and reduces it to a title and plain text. `readWebPage` follows redirects
 * itself, so that each address goes through `request` and its restriction to public addresses. It
 * then decompresses the body up to a limit, decodes it, and passes HTML through `textOfHtml`,
 * while other text stays as it is. Failures while fetching and reading reach the caller as a
 * `PublicError`.
 */
import { get as getPlain, type IncomingMessage } from "node:http";
import { get as getSecure } from "node:https";
import { decodeHTML } from "entities/decode";
import { decompressed } from "../../app/common/decompress.ts";
import { publicOnly } from "../public-address.ts";
import { PublicError } from "../public-error.ts";
import type { OutsideService } from "./service.ts";

const MAX_BYTES = 3_000_000;
const MAX_TEXT = 100_000;
const MAX_REDIRECTS = 5;
/**
 * Milliseconds for the whole read, redirects included.
 */
const PATIENCE = 20_000;

type Options = { signal: AbortSignal; isPublic?: (address: string) => boolean };

/**
 * Resolves as soon as the headers arrive, with the body still unread. Node's `get` doesn't follow
 * redirects, so the caller sees them and must read or destroy each response.
 */
function request(url: URL, { signal, isPublic }: Options): Promise<IncomingMessage> {
  const get = url.protocol === "https:" ? getSecure : getPlain;
  const headers = { accept: "text/html, text/*;q=0.9, application/json;q=0.8", "accept-encoding": "identity" };
  return new Promise((resolve, reject) => {
    get(url, { ...publicOnly(url, isPublic), headers, signal }, resolve).on("error", reject);
  });
}

/** Reads a page's title and text, without cookies or a sign-in. */
export async function readWebPage(address: string, options: Options): Promise<{ url: string; title: string; text: string }> {
  let url = new URL(address);
  // The combined signal stops the request. The caller's own signal stays separate, so that the
  // `catch` below can tell a stop from a timeout.
  const signal = AbortSignal.any([options.signal, AbortSignal.timeout(PATIENCE)]);
  try {
    // With "<=", the first request and five redirects are allowed, six requests in all.
    for (let count = 0; count <= MAX_REDIRECTS; count++) {
      // Checked on every round, because a redirect can lead to another scheme.
      if (url.protocol !== "https:" && url.protocol !== "http:") throw new PublicError("Only web pages can be read.");
      const response = await request(url, { ...options, signal });
      const { statusCode = 0, headers } = response;
      // A redirect without a usable location falls through and is reported by its status code.
      if (statusCode >= 300 && statusCode < 400 && headers.location && URL.canParse(headers.location, url.href)) {
        response.destroy();
        url = new URL(headers.location, url);
        continue;
      }
      if (statusCode !== 200) {
        response.destroy();
        throw new PublicError(`${url.host} answered ${statusCode} for this page.`);
      }
      // "text/html; charset=iso-8859-1" gives the type "text/html" and one parameter. A missing
      // header counts as HTML.
      const [type = "", ...parameters] = (headers["content-type"] ?? "text/html").toLowerCase().split(";");
      // Besides text, this admits types such as "application/json" and "application/xhtml+xml".
      if (!/^(text\/|application\/(.+\+)?(json|xml))/.test(type)) {
        response.destroy();
        throw new PublicError(`This address leads to a file (${type.slice(0, 100)}), which can’t be read as a page.`);
      }
      const chunks: Buffer[] = [];
      let size = 0;
      for await (const chunk of decompressed(response) as AsyncIterable<Buffer>) {
        chunks.push(chunk);
        size += chunk.length;
        // Counts bytes after decompression, so a small packed body can't grow without bound. A
        // page that is too long is cut, not refused.
        if (size > MAX_BYTES) break;
      }
      const body = Buffer.concat(chunks);
      const isHtml = /html/.test(type);
      // The header's charset wins over the page's own. Without either, the decoder uses UTF-8.
      const charset = /charset="?([\w-]+)/.exec(parameters.join(";"))?.[1] ?? (isHtml ? charsetIn(body) : undefined);
      const source = decoderFor(charset).decode(body);
      const { title, text } = isHtml ? textOfHtml(source) : { title: "", text: source };
      return { url: url.href, title, text: text.slice(0, MAX_TEXT) };
    }
    throw new PublicError("This address leads from one to the next without end.");
  } catch (error) {
    if (error instanceof PublicError) throw error;
    if (options.signal.aborted) throw new PublicError("Stopped.");
    throw new PublicError(signal.aborted ? `${url.host} doesn’t answer.` : `${url.host} can’t be reached.`);
  }
}

/** The charset in a `meta` tag near the beginning of the page. */
const charsetIn = (html: Buffer) => /<meta\s[^>]*charset\s*=\s*["']?([\w-]+)/i.exec(html.toString("latin1", 0, 4_096))?.[1];

/**
 * `TextDecoder` throws on a label it doesn't know. Such pages are read as UTF-8.
 */
function decoderFor(charset: string | undefined) {
  try {
    return new TextDecoder(charset);
  } catch {
    return new TextDecoder();
  }
}

/**
 * Elements whose content is left out of the text. The title is among them because it is returned
 * separately.
 */
const UNSEEN = new Set(["script", "style", "noscript", "template", "svg", "title", "textarea", "iframe"]);
const LINES =
  /^(address|article|aside|blockquote|br|dd|div|dl|dt|figcaption|footer|form|h[1-6]|header|hr|li|main|nav|ol|p|pre|section|table|tr|ul)$/;
/**
 * Collapses white space before it decodes, so that spaces written as entities aren't merged.
 */
const plain = (text: string) => decodeHTML(text.replace(/\s+/g, " ")).replaceAll("\u00a0", " ");

/** The position of the ">" that ends a tag, or -1. Ignores ">" in quoted attribute values. */
function endOfTag(html: string, open: number): number {
  const next = />|=\s*(["'])/g;
  next.lastIndex = open;
  for (let found = next.exec(html); found; found = next.exec(html)) {
    if (!found[1]) return found.index;
    // Jumps past the closing quote, so the first ">" in `<p title="a > b">` is ignored. If the
    // quote is missing, -1 + 1 gives 0, which ends the search.
    next.lastIndex = html.indexOf(found[1], next.lastIndex) + 1;
    if (!next.lastIndex) break;
  }
  return -1;
}

/** Extracts title and text from HTML in linear time, also for pages built to slow down a parser. */
export function textOfHtml(html: string): { title: string; text: string } {
  let title = "";
  let text = "";
  let at = 0;
  while (at < html.length) {
    const open = html.indexOf("<", at);
    text += plain(html.slice(at, open < 0 ? undefined : open));
    if (open < 0) break;
    // Looks at 20 characters at most, which is enough for the names in both lists and avoids
    // copying the rest of the page for each tag.
    const [, closing, tag] = /^<(\/?)([a-z][a-z\d]*)/i.exec(html.slice(open, open + 20)) ?? [];
    // A "<" that begins no tag, comment or declaration is text, as in "4 < 5".
    if (!tag && !/[!?/]/.test(html[open + 1] ?? "")) {
      text += "<";
      at = open + 1;
      continue;
    }
    // Both branches give the position of the final ">"; the 2 skips the dashes of "-->".
    const end = html.startsWith("<!--", open) ? html.indexOf("-->", open) + 2 : endOfTag(html, open);
    if (end < open) break;
    at = end + 1;
    const name = tag?.toLowerCase() ?? "";
    if (LINES.test(name)) text += "\n";
    if (closing || !UNSEEN.has(name)) continue;
    const over = new RegExp(`</${name}`, "gi");
    over.lastIndex = at;
    const close = over.exec(html)?.index ?? html.length;
    if (name === "title") title ||= plain(html.slice(at, close)).trim();
    // Stops at the closing tag itself, which the next round reads like any other. Without a
    // closing tag, the rest of the page is skipped.
    at = close;
  }
  return { title, text: text.replace(/ *\n[ \n]*/g, "\n").trim() };
}

/** Public web pages, read without a sign-in. */
export const webPages: OutsideService = {
  abilities: () => ({
    read: {
      reads: true,
      description: "Gives the page’s title and text as they are now, without what its scripts add.",
      parameters: {},
      run: ({ url, caller }) => readWebPage(url, { signal: caller.signal }),
    },
  }),
  titleOf: (_connectionId, url) => {
    const { host, pathname } = new URL(url);
    return `${host}${pathname === "/" ? "" : pathname}`;
  },
};
