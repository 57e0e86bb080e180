import { WebSocket } from "ws";

// The session library asks the global class what state a socket is in; Node has one only since version 22.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket });

export { WebSocket };
