/**
 * A web server that the shell starts in place of the built-in server. It reports what it received. To use it, copy it as `run.js` into a
 * folder and set VELMO_LOCAL_SERVER_DIR.
 */
import { createHash } from "node:crypto";
import { createServer } from "node:http";

const server = createServer(async (request, response) => {
  const url = new URL(request.url, "http://localhost");
  if (url.pathname === "/api/away" || url.pathname === "/gatekeeper/connect") {
    response.writeHead(302, { location: url.searchParams.get("to") }).end();
    return;
  }
  if (url.pathname === "/api/events") {
    response.writeHead(200, { "content-type": "text/event-stream" });
    response.write("data: first\n\n");
    // The response stays open after the first event, so this line is logged when the connection
    // closes.
    response.on("close", () => console.log("events closed"));
    return;
  }
  if (url.pathname === "/api/broken") {
    // Announces 100 bytes but cuts the connection after 4, so the client gets an incomplete body.
    response.writeHead(200, { "content-length": 100 }).write("half", () => request.socket.destroy());
    return;
  }
  if (url.pathname === "/downloads/large") {
    response.writeHead(200, { "content-type": "application/octet-stream" });
    // Sends 64 MiB in blocks of 1 MiB, each filled with its own number, so a lost or swapped block
    // changes the content.
    for (let megabyte = 0; megabyte < 64; megabyte++) {
      // Waiting for "drain" keeps the blocks from piling up in memory when the client reads
      // slowly.
      if (!response.write(Buffer.alloc(1 << 20, megabyte))) await new Promise((resolve) => response.once("drain", resolve));
    }
    response.end();
    return;
  }
  const hash = createHash("sha256");
  let length = 0;
  // Reads the body to its end before replying, but hashes it chunk by chunk, so a large upload
  // isn't held in memory.
  for await (const chunk of request) {
    hash.update(chunk);
    length += chunk.length;
  }
  const { method, headers } = request;
  if (url.pathname.startsWith("/coworkers"))
    console.log(`${method} ${request.url} ${headers.authorization ?? "without a token"}`);
  response.writeHead(201, { "content-type": "application/json", "x-from": "server" });
  response.end(JSON.stringify({ method, url: request.url, headers, length, hash: hash.digest("hex") }));
});
server.on("upgrade", (request, socket) => {
  console.log(`socket ${request.url} ${request.headers.authorization ?? "without a token"}`);
  // An upgrade comes with a bare socket and no response object, so the refusal is written as raw
  // HTTP.
  socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
});
process.on("message", ({ type, port }) => {
  // "ready" is sent from the listen callback, when the port already accepts connections.
  if (type === "start") server.listen(port, "127.0.0.1", () => process.send({ type: "ready", url: `http://127.0.0.1:${port}` }));
  // With VELMO_PLAIN_SERVER_STAYS, "stop" is ignored: the shell must kill the process.
  if (type === "stop" && !process.env.VELMO_PLAIN_SERVER_STAYS) process.exit(0);
});
// The channel closes when the parent process ends, so the server doesn't outlive it.
process.on("disconnect", () => process.exit(0));
