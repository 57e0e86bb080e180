import { createConnection, openRpcSession } from "./rpc-session.ts";

/** The page's one session with the server. */
export const connection = createConnection(openRpcSession);
// At once, but not while the scripts still load: Chromium notes where a socket was opened, and would read them all again for that.
queueMicrotask(connection.get);
