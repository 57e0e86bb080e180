import { type FileHandle, open, readdir, readFile, realpath, stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import { isIP, type Socket } from "node:net";
import { extname, join, relative, resolve, sep } from "node:path";
import { pipeline } from "node:stream/promises";
import { isOwnClient } from "../../common/is-own-client.ts";
import { isKeynote } from "../../common/keynote.ts";
import { isSecretFile } from "../../common/looks-secret.ts";
import { isLoopbackHost } from "../../common/loopback.ts";
import { mediaTypeOf, mediaTypeOfText } from "../../common/media-type.ts";
import { contains } from "../files/resolve-path.ts";

type Found =
  { status: 200 | 404; file: string } | { status: 404; file?: undefined } | { status: 301; to: string } | { status: 403 };

/**
 * Serves the folder of a static site on 127.0.0.1 only, and not to other accounts of this computer. Rejects if the port is in use. Files are
 * never cached.
 */
export async function startStaticServer(root: string, port: number): Promise<Server> {
  const own = new WeakMap<Socket, Promise<boolean>>();
  const server = createServer(async (request, response) => {
    try {
      if (await own.get(request.socket)) await handleRequest(root, request, response);
      else response.writeHead(403).end("Forbidden");
    } catch {
      response.destroy();
    }
  });
  server.on("connection", (client) => own.set(client, isOwnClient(client)));
  await new Promise<void>((listening, failed) => server.on("error", failed).listen(port, "127.0.0.1", listening));
  return server;
}

async function handleRequest(root: string, request: IncomingMessage, response: ServerResponse) {
  let path: string;
  let query: string;
  let host: string;
  try {
    const url = new URL(request.url ?? "/", "http://localhost");
    path = decodeURIComponent(url.pathname);
    query = url.search;
    host = new URL(`http://${request.headers.host ?? "localhost"}`).hostname;
  } catch {
    response.writeHead(400).end("Bad request");
    return;
  }
  // Prevents DNS rebinding: a website could point its own domain name to this computer and read the project. Requests by IP address are
  // safe.
  if (!isLoopbackHost(host) && !isIP(host.replace(/^\[|\]$/g, ""))) {
    response.writeHead(403).end("Forbidden");
    return;
  }
  const found = await resolveStatic(root, path, request.headers["sec-fetch-dest"] === "empty");
  if (found.status === 403) {
    response.writeHead(403).end("Forbidden");
  } else if (found.status === 301) {
    const location = encodeURI(found.to).replace(/[?#]/g, encodeURIComponent) + query;
    response.writeHead(301, { location, "cache-control": "no-store" }).end();
  } else {
    const sent = found.file !== undefined && (await sendFile(found.file, found.status, request, response));
    if (!sent) {
      const page = builtInNotFound(path);
      const headers = { "content-type": mediaTypeOf(".html"), "content-length": Buffer.byteLength(page) };
      response.writeHead(404, { ...headers, "cache-control": "no-store" }).end(page);
    }
  }
}

/** Maximum number of bytes that are read to detect a text's charset. */
const MAX_READ_BYTES = 1024 * 1024;
async function typeOf(file: string, opened: FileHandle): Promise<string> {
  const type = mediaTypeOf(file);
  if (!type.startsWith("text/")) return type;
  const { buffer, bytesRead } = await opened.read({ buffer: Buffer.alloc(MAX_READ_BYTES), position: 0 });
  return mediaTypeOfText(file, buffer.subarray(0, bytesRead));
}

/** Sends a file or the requested range of it, as used for videos and PDF files. Returns false if the file can't be read. */
async function sendFile(file: string, status: number, { method, headers }: IncomingMessage, response: ServerResponse) {
  const opened = await open(file).catch(() => null);
  const size = (await opened?.stat().catch(() => null))?.size;
  if (!opened || size === undefined) return false;
  const general = { "content-type": await typeOf(file, opened), "cache-control": "no-store", "accept-ranges": "bytes" };
  const range = status === 200 ? rangeOf(headers.range, size) : null;
  if (range === "none") {
    await opened.close();
    response.writeHead(416, { "content-range": `bytes */${size}`, "content-length": 0 }).end();
    return true;
  }
  const { start, end } = range ?? { start: 0, end: size - 1 };
  response.writeHead(range ? 206 : status, {
    ...general,
    "content-length": end - start + 1,
    ...(range ? { "content-range": `bytes ${start}-${end}/${size}` } : {}),
  });
  if (method === "HEAD" || end < start) {
    await opened.close();
    response.end();
  } else {
    await pipeline(opened.createReadStream({ start, end }), response).catch(() => response.destroy());
  }
  return true;
}

/** Parses a Range header. Returns null for the whole file, or "none" for a range that the file doesn't have. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | "none" | null {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header?.trim() ?? "") ?? [];
  if (!from && !to) return null;
  const start = from ? Number(from) : Math.max(0, size - Number(to));
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1;
  return start < size && start <= end ? { start, end } : "none";
}

/**
 * Finds the file for a decoded URL path, like common static hosts. `forScript`: a script requests data, and must not get a page instead.
 */
async function resolveStatic(root: string, path: string, forScript: boolean): Promise<Found> {
  const base = resolve(root);
  const file = join(base, path);
  if (!contains(base, file)) return { status: 403 };
  const hidden = isHidden(base, relative(base, file));
  if (!hidden) {
    const found = await lookUp(base, file, path);
    if (found) return found;
  }
  const own = await sendable(base, join(base, "404.html"));
  if (own === "file") return { status: 404, file: join(base, "404.html") };
  // A missing image or script returns 404. Only a path without extension can be a route of a single-page app.
  if (!hidden && !forScript && !extname(path) && (await singlePageSite(base)))
    return { status: 200, file: join(base, "index.html") };
  return { status: 404 };
}

async function lookUp(base: string, file: string, path: string): Promise<Found | null> {
  const kind = await sendable(base, file);
  if (kind === "outside") return { status: 403 };
  if (kind === "file") return { status: 200, file };
  if (kind === "folder") {
    // Without the trailing slash, relative links on the page would lead to the wrong folder.
    if (!path.endsWith("/")) return { status: 301, to: `/${path.replace(/^\/+/, "")}/` };
    const index = join(file, "index.html");
    const inside = await sendable(base, index);
    return inside === "outside" ? { status: 403 } : inside === "file" ? { status: 200, file: index } : null;
  }
  if (extname(path) || path.endsWith("/")) return null;
  const page = await sendable(base, `${file}.html`);
  return page === "outside" ? { status: 403 } : page === "file" ? { status: 200, file: `${file}.html` } : null;
}

/** Dotfiles and secrets are hidden: the agent may have written the page, which must not read files that the agent may not read. */
const isHidden = (base: string, way: string) =>
  way.split(sep).some((part) => part.startsWith(".")) || (isSecretFile(way) && !isKeynote(join(base, way)));

/** Returns what is at a path, after resolving symbolic links. Prevents path traversal: a link may lead to any file of the user. */
async function sendable(base: string, path: string): Promise<"file" | "folder" | "outside" | null> {
  try {
    const [home, real] = await Promise.all([realpath(base), realpath(path)]);
    if (!contains(home, real)) return "outside";
    // Packages are often linked to a hidden store. Everything else that is hidden stays hidden behind a link.
    if (isHidden(home, relative(home, real).split(`node_modules${sep}`)[0]!)) return null;
    const found = await stat(real);
    return found.isDirectory() ? "folder" : found.isFile() ? "file" : null;
  } catch {
    return null;
  }
}

/** Whether the site is a single-page app, whose script shows all routes. */
async function singlePageSite(base: string): Promise<boolean> {
  const index = join(base, "index.html");
  if ((await sendable(base, index)) !== "file") return false;
  const html = await readFile(index, "utf8").catch(() => "");
  const shell = /<script\b[^>]*\btype\s*=\s*["']?module\b/i.test(html) || /\bid\s*=\s*(["'])(?:root|app)\1/i.test(html);
  return shell && (await countPages(base, 4, 2)) === 1;
}

/** Counts HTML pages, and stops at `enough`. */
async function countPages(folder: string, depth: number, enough: number): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  let pages = 0;
  for (const entry of entries) {
    if (entry.name.startsWith(".") || entry.name === "node_modules") continue;
    if (entry.isDirectory()) pages += depth ? await countPages(join(folder, entry.name), depth - 1, enough - pages) : 0;
    else if (/\.html?$/i.test(entry.name)) pages++;
    if (pages >= enough) break;
  }
  return pages;
}

const ENTITIES: Readonly<Record<string, string>> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", "'": "&#39;" };

function builtInNotFound(path: string): string {
  const shown = path.replace(/[&<>']/g, (character) => ENTITIES[character]!);
  return `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Page not found</title>
<h1>Page not found</h1>
<p>This site has no page at <code>${shown}</code>.</p>
<p><a href="/">Go to the home page</a></p>
</html>
`;
}
