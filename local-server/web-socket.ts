import { WebSocket } from "ws";

// The RPC library reads constants of the global `WebSocket` class, which Node.js has only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

export { WebSocket };
