/** The engine's events as the shell hears them: read, typed, told to whoever follows, and made up for where some were missed. */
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

/** A stream that sent nothing for so long, not even its heartbeat, may have lost a task's end. */
const QUIET_LIMIT = 45_000;
const QUIET_CHECK = 15_000;
const STATUS_TIMEOUT = 5_000;

type Collaborators = {
  client: EngineClient;
  /** There is no stream now: the engine's process may be gone. */
  onSilence?: () => void;
  /** Takes each event first; false keeps it from all who only watch. */
  screen?: (event: EngineEvent) => boolean;
  /** Events of a folder in which tasks work may have been missed. */
  onGap?: (dir: string) => Promise<unknown>;
};

export function createEngineFeed({ client, onSilence, screen = () => true, onGap = async () => {} }: Collaborators) {
  // Node warns of more than ten listeners, and each room may have one.
  const events = new EventEmitter<{ event: [event: EngineEvent]; command: [run: CommandRun] }>().setMaxListeners(0);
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

  /** Those who only watch hear an event before anybody acts on it. */
  function take(event: EngineEvent) {
    if (screen(event)) emitSafely(events, "event", event);
    turns.take(event);
  }

  /** Asks the engine how the working tasks of each folder stand, and plays the status events that were missed. */
  async function compareWithEngine() {
    const dirs = new Map<string, string>();
    for (const dir of turns.working().map((id) => turns.folders.folderOf(id))) if (dir) dirs.set(folderKey(dir), dir);
    for (const dir of dirs.values()) {
      void onGap(dir);
      const known = turns.statusesIn(dir);
      // A folder whose status can't be read stays as it is.
      const answer = await client.call("GET", "/session/status", { dir, timeout: STATUS_TIMEOUT }).catch(() => null);
      for (const properties of statusCorrections(known, answer)) {
        const { sessionID: id, status } = properties;
        // The stream told more of this task meanwhile, and it is newer than the answer.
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

  return {
    on: events.on.bind(events) as (typeof events)["on"],
    turns,
    take,
    /** Tells those who watch of something that the engine did not say itself. */
    tell: (event: EngineEvent) => void emitSafely(events, "event", event),
    tellOfCommand: (run: CommandRun) => void emitSafely(events, "command", run),
    resync,
    checkQuietStream,
    /** The engine started, or started anew: its events come from another server now. */
    start() {
      stream.restart();
      quietCheck ??= setInterval(checkQuietStream, QUIET_CHECK).unref();
    },
    stop() {
      clearInterval(quietCheck);
      quietCheck = undefined;
      stream.stop();
      turns.engineStopped();
    },
  };
}

export type EngineFeed = ReturnType<typeof createEngineFeed>;

/** The status events that were missed, judged by what the engine says now. It lists only sessions that are not idle. */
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
