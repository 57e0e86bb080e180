/**
 * Serves one folder over HTTP on the loopback address, for GET and HEAD alone. A request's path is
 * decoded and joined to the folder, a directory is swapped for its index page, and `isShown` then
 * judges the result by file modes and the name patterns in the environment. Whatever throws on the
 * way, such as a missing file or a malformed escape, ends in the same 404 as a hidden file.
 */
const { readdir, readFile, stat } = require("node:fs/promises");
const { createServer } = require("node:http");
const { extname, join, normalize, relative } = require("node:path");

const [, port, folder] = process.argv;
const TYPES = {
  ".html": "text/html",
  ".htm": "text/html",
  ".css": "text/css",
  ".js": "text/javascript",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff2": "font/woff2",
};

async function isShown(file) {
  const path = relative(folder, file);
  let at = folder;
  let may = Number.parseInt(process.env.VELMO_OPEN, 8);
  for (const part of path.split("/")) {
    at = join(at, part);
    const found = await stat(at);
    // Entering a folder needs its execute bit, so the shift moves 1 onto 4, where a file has its
    // read bit. A folder of 0o755 keeps 4, one of 0o700 clears it for everything below.
    may &= found.isDirectory() ? found.mode << 2 : found.mode;
  }
  const matches = (kind) => new RegExp(process.env[kind], "i").test(path);
  // PHP files added later must not reveal their source.
  return !(matches("VELMO_HIDDEN") || /\.php$/i.test(path)) && Boolean(may & 4 || (may && matches("VELMO_SHOWN")));
}

createServer(async ({ method, url }, response) => {
  const end = (status, body, type = "text/plain") => {
    response.writeHead(status, { "content-type": type });
    response.end(method === "HEAD" ? undefined : body);
  };
  if (method !== "GET" && method !== "HEAD") return end(405);
  try {
    const path = decodeURIComponent(url.split("?")[0]);
    if (path.split("/").includes("..")) return end(403);
    let file = join(folder, normalize(`/${path}`));
    if ((await stat(file)).isDirectory()) {
      const names = await readdir(file);
      file = join(file, names.includes("index.html") ? "index.html" : "index.htm");
    }
    if (!(await isShown(file))) return end(404, "Not found");
    end(200, await readFile(file), TYPES[extname(file).toLowerCase()] ?? "application/octet-stream");
  } catch {
    end(404, "Not found");
  }
}).listen(Number(port), "127.0.0.1");
