import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { atEnd } from "./test-cleanup.ts";

/** Serves the pages that a test writes, on every name of this computer. */
export async function startPageServer() {
  const pages = new Map<string, { html: string; type: string }>();
  /** What was sent to it by POST. */
  const posted: string[] = [];
  const server = createServer(async (request, response) => {
    if (request.method === "POST") posted.push(await text(request));
    // Most sites lead a form on to the page that says what became of it.
    if (!request.url?.endsWith("?stay") && request.headers["content-type"] === "application/x-www-form-urlencoded")
      return void response.writeHead(303, { location: request.url }).end();
    const { html, type = "text/plain" } = pages.get(request.url?.replace("?stay", "") ?? "") ?? {};
    // It never ends.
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
  atEnd(close);
  return {
    port,
    posted,
    /** Puts a page on the server and gives its address; one without any text never finishes loading. */
    page(html: string, host = "127.0.0.1", type = "text/html") {
      const path = `/${pages.size}`;
      pages.set(path, { html, type });
      return `http://${host}:${port}${path}`;
    },
    close,
  };
}
