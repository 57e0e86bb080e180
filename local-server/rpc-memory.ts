import type { createJsonTransport } from "./json-transport.ts";

/** Estimated memory in bytes of each call or result, in addition to its length. */
const EACH_CALL = 10_000;

type Transport = ReturnType<typeof createJsonTransport>;
type Call = { bytes: number; isAnswered: boolean; isReleased: boolean };

/**
 * Measures the memory that an RPC client occupies: the message of each running call, then the call's result until the client releases it.
 *
 * Clients needn't request a result, but only a sent result has a length. So all results are sent, requested or not. The client's RPC library
 * accepts them, and releases them at once.
 */
export function measureMemory(
  transport: Transport,
  /** The memory in bytes that the last message in each direction needs. */
  last: { received: number; sent: number },
  /** Called with the difference in bytes when the client occupies more or less memory. */
  addMemory: (bytes: number) => void,
): Transport {
  /** The calls that still occupy memory, by their number in the session. */
  const calls = new Map<unknown, Call>();
  let lastId = 0;
  let isRequested = true;

  function update(id: unknown, changes: Partial<Call>) {
    const call = calls.get(id);
    if (!call) return;
    const { bytes } = call;
    Object.assign(call, changes);
    if (call.isAnswered && call.isReleased) {
      calls.delete(id);
      call.bytes = 0;
    }
    addMemory(call.bytes - bytes);
  }
  return {
    ...transport,
    async receive() {
      if (!isRequested) {
        isRequested = true;
        return ["pull", lastId];
      }
      const message = await transport.receive();
      const [kind, id, count] = Array.isArray(message) ? message : [];
      if (kind === "push" || kind === "stream" || kind === "pipe") {
        // The library releases a streamed call itself. A pipe has no result.
        calls.set(++lastId, { bytes: 0, isAnswered: kind === "pipe", isReleased: kind === "stream" });
        update(lastId, { bytes: last.received + EACH_CALL });
        isRequested = kind !== "push";
      } else if (kind === "release" && count === 1) update(id, { isReleased: true });
      // The client resolves its main object (0), or one that it passed to the server. The server may keep both as long as the connection.
      else if ((kind === "resolve" || kind === "reject") && id <= 0) addMemory(last.received);
      return message;
    },
    send(message) {
      const length = transport.send(message);
      const [kind, id] = message as unknown[];
      if (kind === "resolve" || kind === "reject") update(id, { isAnswered: true, bytes: last.sent + EACH_CALL });
      return length;
    },
  };
}
