import { createConnection, openRpcSession } from "./rpc-session.ts";

/** The page's one session with the server, open from its first moment. */
export const connection = createConnection(openRpcSession);
