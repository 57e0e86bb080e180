import { newWebSocketRpcSession } from "capnweb";
import { WebSocket } from "ws";
import type { PublicApi } from "../server-api/index.ts";

// The session library asks the global class what state a socket is in; Node has one only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

/** Makes an account on a running application's server, without the studio's forms, and gives its session token. */
export async function newAccount({ server }: { server: string }, name: string): Promise<string> {
  const api = newWebSocketRpcSession<PublicApi>(`${server.replace(/^http/, "ws")}/api`);
  try {
    const token = await api.createAccount(name, name, new Uint8Array(32).fill(7), `${name}@example.com`);
    if (!token) throw new Error(`The name ${name} is taken.`);
    return token;
  } finally {
    api[Symbol.dispose]();
  }
}
