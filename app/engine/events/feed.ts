/** The engine's events for the rest of the application: parsed, sent to all listeners, and corrected after missed events. */
import { EventEmitter } from "node:events";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import { emitSafely } from "../../common/emit-safely.ts";
import { folderKey } from "../../common/folders.ts";
import { isRecord } from "../../common/is-record.ts";
import type { EngineClient } from "../client.ts";
import type { CommandRun } from "../commands/commands.ts";
import { createEngineStream } from "./event-stream.ts";
import { parseEvent } from "./parse-event.ts";
import { createTurns, type SessionStatus, works } from "./turns.ts";

/** Timeout in ms. A stream without any event for this long, not even a heartbeat, may have missed the end of a task. */
const QUIET_LIMIT = 45_000;
const QUIET_CHECK = 15_000;
const STATUS_TIMEOUT = 5_000;
/** Interval in ms of the heartbeat checks. The engine sends a heartbeat every ten seconds. */
const HEARTBEAT_CHECK = 5_000;
/** Number of checks in a row without any event after which the engine counts as not responding: half a minute. */
const MAX_SILENT_CHECKS = 6;

type Collaborators = {
  client: EngineClient;
  /** Called while there is no stream: the engine's process may have ended. */
  onSilence?: () => void;
  /** Handles each event first. Returning false hides the event from the listeners. */
  screen?: (event: EngineEvent) => boolean;
  /** Called for each folder with working tasks after events may have been missed. */
  onGap?: (dir: string) => Promise<unknown>;
};

type FeedEvents = {
  event: [event: EngineEvent];
  command: [run: CommandRun];
  /** The engine stopped or started responding. */
  responding: [isResponding: boolean];
};

export function createEngineFeed({ client, onSilence, screen = () => true, onGap = async () => {} }: Collaborators) {
  // Disables Node's warning about more than ten listeners: many modules subscribe.
  const events = new EventEmitter<FeedEvents>().setMaxListeners(0);
  const turns = createTurns();
  const stream = createEngineStream({
    engine: client,
    onConnected: () => void resync(),
    onEvent(raw) {
      const event = parseEvent(raw);
      if (event) take(event);
    },
    onSilence,
  });
  let resyncing: Promise<void> | null = null;
  let quietCheck: NodeJS.Timeout | undefined;
  let heartbeatCheck: NodeJS.Timeout | undefined;
  let silentChecks = 0;
  const isResponding = () => silentChecks < MAX_SILENT_CHECKS;

  /** Listeners get an event before `turns` acts on it. */
  function take(event: EngineEvent) {
    if (screen(event)) emitSafely(events, "event", event);
    turns.take(event);
  }

  /** Fetches the status of the working tasks in each folder, and replays the status events that were missed. */
  async function compareWithEngine() {
    const dirs = new Map<string, string>();
    for (const dir of turns.working().map((id) => turns.folders.folderOf(id))) if (dir) dirs.set(folderKey(dir), dir);
    for (const dir of dirs.values()) {
      void onGap(dir);
      const known = turns.statusesIn(dir);
      // If the request fails, the folder's known status stays.
      const answer = await client.call("GET", "/session/status", { dir, timeout: STATUS_TIMEOUT }).catch(() => null);
      for (const properties of statusCorrections(known, answer)) {
        const { sessionID: id, status } = properties;
        // A newer event for this session arrived during the request.
        if (turns.statusesIn(dir).get(id) !== known.get(id)) continue;
        console.log(`[velmo] task ${id}: the engine says ${status.type}; correcting a missed update`);
        take({ type: "session.status", directory: dir, properties });
      }
    }
  }

  function resync(): Promise<void> {
    resyncing ??= compareWithEngine()
      .catch((error) => console.warn("[velmo] task status:", (error as Error).message))
      .finally(() => {
        resyncing = null;
      });
    return resyncing;
  }

  function checkQuietStream(quietFor = stream.quietFor()) {
    if (quietFor > QUIET_LIMIT && turns.working().length) void resync();
  }

  /** Counts checks and not time, which also passes while the computer sleeps. */
  function setSilentChecks(count: number) {
    const before = isResponding();
    silentChecks = count;
    if (isResponding() !== before) emitSafely(events, "responding", isResponding());
  }

  return {
    on: events.on.bind(events) as (typeof events)["on"],
    turns,
    take,
    /** Sends listeners an event that the engine didn't send. */
    tell: (event: EngineEvent) => void emitSafely(events, "event", event),
    tellOfCommand: (run: CommandRun) => void emitSafely(events, "command", run),
    resync,
    checkQuietStream,
    /** Returns false if the engine has sent nothing for half a minute. It may be frozen, or only busy. */
    isResponding,
    /** Connects to the event stream of an engine that has just started. */
    start() {
      stream.serverRestarted();
      setSilentChecks(0);
      quietCheck ??= setInterval(checkQuietStream, QUIET_CHECK).unref();
      heartbeatCheck ??= setInterval(
        () => setSilentChecks(stream.quietFor() < HEARTBEAT_CHECK ? 0 : silentChecks + 1),
        HEARTBEAT_CHECK,
      ).unref();
    },
    stop() {
      clearInterval(quietCheck);
      clearInterval(heartbeatCheck);
      quietCheck = heartbeatCheck = undefined;
      stream.stop();
      setSilentChecks(0);
      turns.engineStopped();
    },
  };
}

export type EngineFeed = ReturnType<typeof createEngineFeed>;

/** Returns the status events that were missed, from the engine's current list. The list contains only sessions that aren't idle. */
export function statusCorrections(
  known: ReadonlyMap<string, SessionStatus>,
  engine: unknown,
): { sessionID: string; status: SessionStatus }[] {
  if (!isRecord(engine)) return [];
  const now = engine as Record<string, SessionStatus | undefined>;
  const finished = [...known]
    .filter(([id, status]) => works(status) && !works(now[id]))
    .map(([sessionID]) => ({ sessionID, status: { type: "idle" as const } }));
  const working = Object.entries(now).flatMap(([sessionID, status]) =>
    status && works(status) && known.get(sessionID)?.type !== status.type ? [{ sessionID, status }] : [],
  );
  return [...finished, ...working];
}
