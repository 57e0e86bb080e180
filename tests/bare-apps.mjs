/**
 * The baseline for calls of apps: a server that only forwards calls to another process. The argument is a folder for its files. Prints its
 * port.
 */
import { spawn } from "node:child_process";
import { copyFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { newWebSocketRpcSession, RpcTarget } from "capnweb";
import { WebSocket, WebSocketServer } from "ws";

/**
 * The name of the imported module has to match the one in the configuration below.
 */
const PROGRAM = `import { newWorkersRpcResponse, RpcTarget } from "./capnweb.js";
class Program extends RpcTarget {
  answer() {
    return 42;
  }
}
export default { fetch: (request) => newWorkersRpcResponse(request, new Program()) };`;
/**
 * Port 0 lets the system choose a free port, which is why the port is later read from the output.
 * The embedded files are found relative to the configuration, so they have to lie in the same
 * folder.
 */
const CONFIG = `using Workerd = import "/workerd/workerd.capnp";
const config :Workerd.Config = (
  services = [(name = "program", worker = (
    modules = [(name = "program.js", esModule = embed "program.js"), (name = "capnweb.js", esModule = embed "capnweb.js")],
    compatibilityDate = "2026-11-01"))],
  sockets = [(name = "http", address = "127.0.0.1:0", http = (), service = "program")]);`;

// The session library reads constants from the global `WebSocket` class, which Node has only since version 22.
globalThis.WebSocket ??= WebSocket;
const require = createRequire(import.meta.url);
const folder = process.argv[2];
writeFileSync(join(folder, "program.js"), PROGRAM);
writeFileSync(join(folder, "config.capnp"), CONFIG);
// The library's build for Workers lies next to the entry that Node resolves.
copyFileSync(join(dirname(require.resolve("capnweb")), "index-workers.js"), join(folder, "capnweb.js"));
const workerd = require.resolve(
  `@cloudflare/workerd-${process.platform}-${process.arch === "x64" ? "64" : process.arch}/bin/workerd`,
);
/**
 * Only the error output is piped, because the port is read from it.
 */
const child = spawn(workerd, ["serve", "--verbose", join(folder, "config.capnp")], { stdio: ["ignore", "ignore", "pipe"] });
// When the parent disconnects, this process exits, and its exit handler takes workerd along.
// Without this, both would outlive the benchmark.
process.on("disconnect", () => process.exit());
process.on("exit", () => child.kill("SIGKILL"));

const port = await new Promise((resolve) => {
  let text = "";
  child.stderr.on("data", (piece) => {
    text += piece;
    const listening = /Listening on \S*?:(\d+)\s/i.exec(text);
    if (listening) resolve(listening[1]);
  });
});
/**
 * All clients share this one connection to the program, as it is opened before the first of them
 * arrives.
 */
const program = newWebSocketRpcSession(new WebSocket(`ws://127.0.0.1:${port}/`, { perMessageDeflate: false }));
class Server extends RpcTarget {
  async answer() {
    return await program.answer();
  }
}
/**
 * The port goes to the parent as a message, so this script has to be started with fork.
 */
const server = new WebSocketServer({ host: "127.0.0.1", port: 0 }, () => process.send(server.address().port));
server.on("connection", (client) => newWebSocketRpcSession(client, new Server()));
