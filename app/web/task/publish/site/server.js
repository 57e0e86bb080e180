// Stores the files of a website published from a folder, and serves them to visitors.
import { DurableObject } from "cloudflare:workers";

/** Maximum base64 characters in one stored chunk. Limits the size of a stored value. */
const CHUNK_CHARS = 64 * 1024;
const MAX_FILES = 2000;
const MAX_FILE_BYTES = 10 * 1024 * 1024;
const MAX_SITE_BYTES = 50 * 1024 * 1024;
const MAX_PATH = 512;
const MAX_PIECE = Math.ceil((MAX_FILE_BYTES * 4) / 3 / CHUNK_CHARS);
const AT_ONCE = 128;

/**
 * Key of the live version. Also contains the previous version, which is kept until the next publish for visitors who are still loading it.
 */
const LIVE_KEY = "site:live";
const UPLOAD_PREFIX = "upload:";
/** Prefix of the metadata records: one per file and version. */
const ENTRY_PREFIX = "e:";
const FILE_PREFIX = "f:";

const TEXT = "text/plain; charset=utf-8";
const TYPES = {
  html: "text/html; charset=utf-8",
  htm: "text/html; charset=utf-8",
  css: "text/css; charset=utf-8",
  js: "text/javascript; charset=utf-8",
  mjs: "text/javascript; charset=utf-8",
  json: "application/json",
  map: "application/json",
  txt: TEXT,
  md: "text/markdown; charset=utf-8",
  xml: "application/xml",
  svg: "image/svg+xml",
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  avif: "image/avif",
  ico: "image/x-icon",
  woff: "font/woff",
  woff2: "font/woff2",
  ttf: "font/ttf",
  otf: "font/otf",
  webmanifest: "application/manifest+json",
  mp4: "video/mp4",
  webm: "video/webm",
  mp3: "audio/mpeg",
  wav: "audio/wav",
  ogg: "audio/ogg",
  pdf: "application/pdf",
  wasm: "application/wasm",
  csv: "text/csv; charset=utf-8",
};

const NAMES_CHARSET = /<meta\s[^>]*\bcharset\s*=|^@charset "/i;

export function contentType(path) {
  const ending = path.split("/").at(-1).split(".").at(-1).toLowerCase();
  return Object.hasOwn(TYPES, ending) ? TYPES[ending] : "application/octet-stream";
}

/** Normalizes a path to a relative one. Returns null for invalid paths and for ".." (path traversal). */
export function cleanPath(path) {
  if (typeof path !== "string") return null;
  const parts = path.split("/").filter((part) => part && part !== ".");
  if (!parts.length || parts.some((part) => part === ".." || part.includes("\\") || part.includes("\0"))) return null;
  const clean = parts.join("/");
  return clean.length > MAX_PATH ? null : clean;
}

/**
 * Finds the file for a request's path. Returns it with the status to respond with, or null. `fileAt` returns the record of a stored path.
 * Status 302 redirects to a folder's URL with a trailing slash: otherwise relative links in its index.html would fail.
 */
export function resolveRequest(fileAt, pathname) {
  let path;
  try {
    path = decodeURIComponent(pathname).replace(/^\/+/, "");
  } catch {
    return null;
  }
  const answer = (name, status) => {
    const stored = cleanPath(name);
    const file = stored === null ? undefined : fileAt(stored);
    return file && { path: stored, file, status };
  };
  const names = !path || path.endsWith("/") ? [`${path}index.html`] : [path, `${path}/index.html`, `${path}.html`];
  for (const name of names) {
    const found = answer(name, name === `${path}/index.html` ? 302 : 200);
    if (found) return found;
  }
  // Fallback for single-page apps: unknown paths without a file extension get index.html, unless there is a 404.html.
  const isPage = !path.split("/").at(-1).includes(".");
  return answer("404.html", 404) || (isPage && answer("index.html", 200)) || null;
}

const say = (status, text, headers) => new Response(text, { status, headers: { "content-type": TEXT, ...headers } });
const isCount = (value, most) => Number.isInteger(value) && value >= 0 && value <= most;

export class Brimlo extends DurableObject {
  #kv = this.ctx.storage.kv;
  #turn = null;

  status() {
    const live = this.#kv.get(LIVE_KEY);
    return live ? { files: live.files, bytes: live.bytes, updated: live.updated } : { files: 0, bytes: 0, updated: null };
  }

  /** Starts an upload. Deletes all unfinished uploads. */
  beginUpload() {
    for (const [key] of [...this.#kv.list({ prefix: UPLOAD_PREFIX })]) {
      this.#drop(key.slice(UPLOAD_PREFIX.length));
      this.#kv.delete(key);
    }
    const version = Date.now().toString(36) + crypto.randomUUID().slice(0, 8);
    this.#kv.put(UPLOAD_PREFIX + version, { files: 0, bytes: 0, started: Date.now() });
    const limits = { files: MAX_FILES, fileBytes: MAX_FILE_BYTES, siteBytes: MAX_SITE_BYTES, chunkChars: CHUNK_CHARS };
    return { version, limits };
  }

  async putChunk(version, path, index, base64) {
    await this.#together();
    this.#store(version, path, index, base64);
  }

  #store(version, path, index, base64) {
    this.#upload(version);
    const clean = this.#path(path);
    if (!isCount(index, MAX_PIECE)) throw new Error("Bad piece number.");
    if (typeof base64 !== "string" || base64.length > CHUNK_CHARS || !/^[A-Za-z0-9+/]*={0,2}$/.test(base64))
      throw new Error("A piece must be base64, at most 64K characters.");
    this.#kv.put(`${FILE_PREFIX}${version}:${clean}:${index}`, base64);
  }

  /** `last` is the last chunk, unless `putChunk` has already stored it. */
  async finishFile(version, path, { bytes, chunks } = {}, last) {
    await this.#together();
    const upload = this.#upload(version);
    const clean = this.#path(path);
    if (!isCount(bytes, MAX_FILE_BYTES)) throw new Error(`${clean} is too big.`);
    if (!isCount(chunks, MAX_PIECE + 1)) throw new Error("Bad piece count.");
    if (last !== undefined) this.#store(version, path, chunks - 1, last);
    const key = `${ENTRY_PREFIX}${version}:${clean}`;
    const before = this.#kv.get(key);
    const files = upload.files + (before ? 0 : 1);
    const sum = upload.bytes + bytes - (before?.bytes ?? 0);
    if (files > MAX_FILES) throw new Error(`A site can hold at most ${MAX_FILES} files.`);
    if (sum > MAX_SITE_BYTES) throw new Error("The site is too big.");
    this.#kv.put(key, { bytes, chunks, type: this.#typeOf(`${FILE_PREFIX}${version}:${clean}`, clean, chunks) });
    this.#kv.put(UPLOAD_PREFIX + version, { ...upload, files, bytes: sum });
  }

  /**
   * The content type of a file. Omits the charset if the file isn't valid UTF-8: a charset in the header would override the one in the
   * HTML.
   */
  #typeOf(pieces, path, chunks) {
    const type = contentType(path);
    const [bare, charset] = type.split(";");
    if (!charset) return type;
    const decoder = new TextDecoder("utf-8", { fatal: true });
    try {
      for (let index = 0; index < chunks; index++) {
        const text = decoder.decode(Uint8Array.fromBase64(this.#kv.get(`${pieces}:${index}`) ?? ""), { stream: true });
        if (index === 0 && NAMES_CHARSET.test(text.slice(0, 1024))) return bare;
      }
      return type;
    } catch {
      return bare;
    }
  }

  /** Replaces the live version atomically. */
  commit(version) {
    const { files, bytes } = this.#upload(version);
    if (!this.#kv.get(`${ENTRY_PREFIX}${version}:index.html`)) throw new Error("A site needs an index.html at its top level.");
    const before = this.#kv.get(LIVE_KEY);
    this.#kv.put(LIVE_KEY, { version, files, bytes, updated: Date.now(), previous: before?.version });
    this.#kv.delete(UPLOAD_PREFIX + version);
    if (before?.previous) this.#drop(before.previous);
    return this.status();
  }

  fetch(request) {
    if (request.method !== "GET" && request.method !== "HEAD") return say(405, "Method not allowed", { allow: "GET, HEAD" });
    const live = this.#kv.get(LIVE_KEY);
    if (!live) return say(404, "This site has not been published yet.");
    const fileAt = (path) => this.#kv.get(`${ENTRY_PREFIX}${live.version}:${path}`);
    const { pathname, search } = new URL(request.url);
    const found = resolveRequest(fileAt, pathname);
    if (!found) return say(404, "Not found");
    const { path, file, status } = found;
    if (status === 302) {
      const folder = path.split("/").slice(0, -1).map(encodeURIComponent).join("/");
      return new Response(null, { status, headers: { location: `/${folder}/${search}` } });
    }
    const tag = `"${live.version}"`;
    const headers = {
      "content-type": file.type,
      "cache-control": "public, max-age=0, must-revalidate",
      etag: tag,
      "x-content-type-options": "nosniff",
    };
    // Servers that compress responses turn the ETag into a weak one (W/).
    const known = (request.headers.get("if-none-match") ?? "").split(",").map((one) => one.trim().replace(/^W\//, ""));
    if (status === 200 && known.includes(tag)) return new Response(null, { status: 304, headers });
    if (request.method === "HEAD")
      return new Response(null, { status, headers: { ...headers, "content-length": String(file.bytes) } });
    const pieceAt = (index) => this.#kv.get(`${FILE_PREFIX}${live.version}:${path}:${index}`);
    if (file.chunks && pieceAt(file.chunks - 1) === undefined) return say(503, "This file is damaged. Publish the site again.");
    return new Response(this.#read(file, pieceAt), { status, headers });
  }

  /**
   * Streams the chunks as the visitor reads them. A missing chunk aborts the response, so that a partial file isn't taken for a complete
   * one.
   */
  #read({ bytes, chunks }, pieceAt) {
    let next = 0;
    const pieces = new ReadableStream({
      pull(controller) {
        if (next === chunks) return controller.close();
        const piece = pieceAt(next++);
        if (piece === undefined) throw new Error("A piece of this file is missing.");
        controller.enqueue(Uint8Array.fromBase64(piece));
      },
    });
    const { readable, writable } = new FixedLengthStream(bytes);
    // Ignore errors when the visitor disconnects.
    pieces.pipeTo(writable).catch(() => {});
    return readable;
  }

  /** Groups calls that arrive together, so that they are written to disk at once. */
  #together() {
    this.#turn ??= new Promise((go) => {
      setTimeout(() => {
        this.#turn = null;
        go();
      });
    });
    return this.#turn;
  }

  #upload(version) {
    const upload = typeof version === "string" ? this.#kv.get(UPLOAD_PREFIX + version) : undefined;
    if (!upload) throw new Error("No such upload; start again.");
    return upload;
  }

  #path(path) {
    const clean = cleanPath(path);
    if (clean === null) throw new Error(`Not a site path: ${path}`);
    return clean;
  }

  #drop(version) {
    for (const kind of [ENTRY_PREFIX, FILE_PREFIX]) {
      const some = () => [...this.#kv.list({ prefix: `${kind}${version}:`, limit: AT_ONCE })];
      for (let found = some(); found.length; found = some()) for (const [key] of found) this.#kv.delete(key);
    }
  }
}
