/** Reads the engine's global event stream, and reconnects with backoff until it is stopped. */
import { setTimeout as pause } from "node:timers/promises";
import type { EngineClient } from "../client.ts";

const FIRST_WAIT = 1_000;
const LONGEST_WAIT = 15_000;

type Collaborators = {
  engine: Pick<EngineClient, "getOrigin" | "headers">;
  /** Called after each connect. Events during an interruption aren't sent again, so the listener must fetch the current state. */
  onConnected: () => void;
  onEvent: (event: unknown) => void;
  /** Called when the stream breaks, and after each failed attempt to reconnect. */
  onSilence?: () => void;
};

export function createEngineStream({ engine, onConnected, onEvent, onSilence = () => {} }: Collaborators) {
  let running: AbortController | null = null;
  let lastEventAt = 0;

  function take(data: string) {
    try {
      onEvent(JSON.parse(data));
    } catch (error) {
      console.warn("[velmo] an engine event was dropped:", (error as Error).message);
    }
  }

  async function readStream(signal: AbortSignal, connected: () => void) {
    const origin = await engine.getOrigin(null);
    if (!origin) throw new Error("no engine");
    const answer = await fetch(`${origin}/global/event`, { headers: engine.headers({ accept: "text/event-stream" }), signal });
    if (!answer.ok || !answer.body) throw new Error(`the engine answered ${answer.status}`);
    connected();
    const decoder = new TextDecoder();
    let pieces: string[] = [];
    for await (const chunk of answer.body) {
      const piece = decoder.decode(chunk, { stream: true });
      pieces.push(piece);
      // A message with images arrives in hundreds of chunks. Searching the whole buffer after each chunk would take minutes.
      if (!/[\r\n]/.test(piece)) continue;
      const { events, rest } = takeSseEvents(pieces.join(""));
      pieces = [rest];
      if (signal.aborted) return;
      if (events.length) lastEventAt = performance.now();
      events.forEach(take);
    }
  }

  async function loop({ signal }: AbortController) {
    let wait = FIRST_WAIT;
    while (!signal.aborted) {
      try {
        await readStream(signal, () => {
          wait = FIRST_WAIT;
          lastEventAt = performance.now();
          onConnected();
        });
      } catch {
        // Reconnect after any error.
      }
      if (!signal.aborted) onSilence();
      await pause(wait, undefined, { signal, ref: false }).catch(() => {});
      wait = Math.min(wait * 2, LONGEST_WAIT);
    }
  }

  function followEvents() {
    if (running) return;
    running = new AbortController();
    void loop(running);
  }

  function stop() {
    running?.abort();
    running = null;
  }

  return {
    follow: followEvents,
    stop,
    /** Connects to the stream of a new engine. */
    serverRestarted() {
      stop();
      followEvents();
    },
    /** Returns the time in ms since the last event, or 0 while no stream is read. */
    quietFor: () => (running ? performance.now() - lastEventAt : 0),
  };
}

/** Splits a buffer into the complete server-sent events at its start and the rest. */
export function takeSseEvents(buffer: string): { events: string[]; rest: string } {
  // A CR at the end may be the first half of a CR LF.
  const held = buffer.endsWith("\r") ? "\r" : "";
  const blocks = buffer
    .slice(0, buffer.length - held.length)
    .replace(/\r\n?/g, "\n")
    .split("\n\n");
  const rest = blocks.pop() + held;
  const data = (block: string) =>
    block
      .split("\n")
      .filter((line) => line.startsWith("data:"))
      .map((line) => line.slice(5).trim())
      .join("\n");
  return { events: blocks.map(data).filter((text) => text.trim()), rest };
}
