/** Time in ms that one client may use before the next group takes its turn. A single message may take longer. */
const SLICE = 10;

/**
 * Round-robin scheduler for messages that block the event loop while they are processed. Groups take turns, and so do the clients within a
 * group: many connections of one account get no more time than one. The returned function resolves when the client may process its next
 * message.
 */
export function createFairQueue() {
  const groups = new Map<string, Map<object, () => void>>();
  let isRunning = false;
  async function run() {
    isRunning = true;
    for (const [group, waiting] of groups) {
      const [client] = waiting.keys();
      const end = performance.now() + SLICE;
      while (client && waiting.has(client) && performance.now() < end) {
        const start = waiting.get(client)!;
        waiting.delete(client);
        start();
        // The client processes the message in microtasks, which run before the next tick, and may then ask for another turn.
        await new Promise<void>((resolve) => process.nextTick(resolve));
      }
      // Let the server read and send data.
      await new Promise((resolve) => setImmediate(resolve));
      // Move the group to the end. The loop also visits groups that are added while it runs.
      groups.delete(group);
      if (waiting.size) groups.set(group, waiting);
    }
    isRunning = false;
  }
  return (group: string, client: object) =>
    new Promise<void>((start) => {
      const waiting = groups.get(group) ?? new Map<object, () => void>();
      groups.set(group, waiting.set(client, start));
      if (!isRunning) void run();
    });
}
