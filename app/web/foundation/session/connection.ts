import { createConnection, openRpcSession } from "./rpc-session.ts";

/** The page's only connection to the server. */
export const connection = createConnection(openRpcSession);
// Connect early, but not during module evaluation: Chromium records a stack trace when a WebSocket opens, and would parse all loaded
// scripts again for it.
queueMicrotask(connection.get);
