import { createConnection, openRpcSession } from "./rpc-session.ts";

/** The page's only connection to the server. */
export const connection = createConnection(openRpcSession);
// Connect early, but not during module evaluation: Chromium records a stack trace when a WebSocket opens, and would parse all loaded
// scripts again for it.
queueMicrotask(connection.get);
// The old session is dead after the network was away, but looks open for up to a minute.
window.addEventListener("online", connection.reconnect);
