import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterFile } from "./test-cleanup.ts";

/** Serves pages of a test, on every host name of this computer. */
export async function startPageServer() {
  const pages = new Map<string, { html: string; type: string }>();
  /** The bodies of POST requests. */
  const posted: string[] = [];
  const server = createServer(async (request, response) => {
    if (request.method === "POST") posted.push(await text(request));
    // Like most websites, redirect after a form submission. `?stay` prevents this.
    if (!request.url?.endsWith("?stay") && request.headers["content-type"] === "application/x-www-form-urlencoded")
      return void response.writeHead(303, { location: request.url }).end();
    const { html, type = "text/plain" } = pages.get(request.url?.replace("?stay", "") ?? "") ?? {};
    // The response never ends.
    if (html === "") return void response.writeHead(200).write(" ");
    response.writeHead(html === undefined ? 404 : 200, { "content-type": `${type}; charset=utf-8` });
    response.end(html ?? "Nothing here");
  });
  await new Promise<void>((resolve) => server.listen(0, resolve));
  const { port } = server.address() as AddressInfo;
  function close() {
    server.closeAllConnections();
    server.close();
  }
  afterFile(close);
  return {
    port,
    posted,
    /** Adds a page and returns its URL. A page with an empty text never finishes loading. */
    page(html: string, host = "127.0.0.1", type = "text/html") {
      const path = `/${pages.size}`;
      pages.set(path, { html, type });
      return `http://${host}:${port}${path}`;
    },
    close,
  };
}
