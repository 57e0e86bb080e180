import { createConnection, openRpcSession } from "./rpc-session.ts";

/** The page's only connection to the server. */
export const connection = createConnection(openRpcSession);
// Connect early, but not during module evaluation: Chromium records a stack trace when a WebSocket opens, and would parse all loaded
// scripts again for it.
queueMicrotask(connection.get);
// After a network outage, a dead session looks open for up to a minute. A session with a server on this computer still works.
window.addEventListener("online", () => void connection.check());
