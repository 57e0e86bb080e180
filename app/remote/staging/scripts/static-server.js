const { readFile, stat } = require("node:fs/promises");
const { createServer } = require("node:http");
const { extname, join, normalize } = require("node:path");

const [, port, folder] = process.argv;
const TYPES = {
  ".html": "text/html; charset=utf-8",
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

createServer(async ({ method, url }, response) => {
  const end = (status, body, type = "text/plain") => {
    response.writeHead(status, { "content-type": type });
    response.end(method === "HEAD" ? undefined : body);
  };
  if (method !== "GET" && method !== "HEAD") return end(405);
  try {
    const path = decodeURIComponent(url.split("?")[0]);
    if (path.split("/").includes("..")) return end(403);
    if (path.includes("/.")) return end(404, "Not found");
    let file = join(folder, normalize(`/${path}`));
    if ((await stat(file)).isDirectory()) file = join(file, "index.html");
    end(200, await readFile(file), TYPES[extname(file).toLowerCase()] ?? "application/octet-stream");
  } catch {
    end(404, "Not found");
  }
}).listen(Number(port), "127.0.0.1");
