/** Tells the change tracker when tool calls of a task run, and which files they may write. */
import { join, resolve } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { EngineEvent, EventProperties } from "../../bridge/engine-events.ts";
import { realFolder } from "../../common/file-stats.ts";
import type { CommandRun } from "../../engine/commands/commands.ts";
import { MCP_KEYS } from "../../engine/engine.ts";
import type { EngineFeed } from "../../engine/events/feed.ts";
import { followPath } from "../../engine/permissions/path-access.ts";
import type { ChangeTracker } from "./change-tracker.ts";
import { pathIn } from "./write-targets.ts";

/** Tools that change no files, and `bash`: `followCommand` reports when commands really run, without the time of permission prompts. */
const READERS = new Set(
  "bash read grep glob list ls codesearch lsp webfetch websearch todowrite todoread question skill task invalid plan_exit".split(
    " ",
  ),
);
/** The only tools served by Velmo that start programs in the folder. */
const STARTERS = ["velmo_preview_run", "velmo_build_start"];
const isReader = (tool: string) =>
  READERS.has(tool) || (!STARTERS.includes(tool) && MCP_KEYS.some((key) => tool.startsWith(`${key}_`)));

/** Interval in ms for checking whether a command's background processes still run: during the task's turn, and after it. */
const LEFT_MS = 2_000;
const LONG_LEFT_MS = 10_000;

type Collaborators = { feed: Pick<EngineFeed, "on" | "turns">; changes: ToolWatch };
export type ToolWatch = Pick<
  ChangeTracker,
  "toolBegan" | "toolWaits" | "toolGoesOn" | "toolEnded" | "isAtWork" | "isInTurn" | "forget"
>;
type Part = Extract<EventProperties<"message.part.updated">["part"], { type: "tool" }>;

export function trackToolCalls({ feed, changes }: Collaborators) {
  /** From the id of a permission request to the tool call that waits for it. */
  const questions = new Map<string, string>();

  function take({ type, properties, directory }: EngineEvent) {
    if (type === "message.part.updated" && properties.part.type === "tool") follow(properties.part, directory);
    else if (type === "permission.asked" && properties.tool) {
      const call = idOf(properties.tool);
      questions.set(properties.id, call);
      changes.toolWaits(call);
    } else if (type === "permission.replied") {
      const call = questions.get(properties.requestID);
      questions.delete(properties.requestID);
      if (call !== undefined) changes.toolGoesOn(call);
    } else if (type === "session.deleted") void changes.forget(properties.info.id);
  }

  function follow(part: Part, directory: string | null) {
    const { tool, state, sessionID } = part;
    const { filePath } = state.input;
    const dir = feed.turns.folders.folderOf(sessionID, directory);
    const file = dir !== null && typeof filePath === "string" ? writtenThrough(dir, filePath) : null;
    const task = feed.turns.taskOf(sessionID);
    if (isReader(tool)) return;
    const id = idOf(part);
    if (state.status === "running") {
      if (dir === null) return;
      changes.toolBegan({
        id,
        task,
        dir,
        start: state.time.start,
        paths: writtenPaths(tool, state.input)?.map((path) => writtenThrough(dir, path)) ?? null,
        command: JSON.stringify(state.input),
      });
      // The event of the permission request may arrive before that of the call.
      if ([...questions.values()].includes(id)) changes.toolWaits(id);
    } else if (state.status === "completed" || state.status === "error") {
      const isNew = file !== null && state.metadata?.exists === false;
      void changes.toolEnded(id, state.time.end, isNew ? file : undefined);
    }
  }

  let runs = 0;
  function followCommand({ session, command, writes, start, over, hasLeft }: CommandRun) {
    const dir = feed.turns.folders.folderOf(session);
    if (dir === null) return;
    const id = `command ${++runs}`;
    const call = { task: feed.turns.taskOf(session), dir, paths: writes?.map((path) => asSeenFrom(dir, path)) ?? null, command };
    changes.toolBegan({ ...call, id, start });
    /** Tracks background processes of the command, between the task's tool calls and after the turn. */
    async function followLeft() {
      const left = `${id} in the background`;
      const from = Date.now();
      if (!(await hasLeft())) return;
      changes.toolBegan({ ...call, id: left, start: from, inBackground: true });
      while (changes.isAtWork(left) && (await hasLeft())) {
        await pause(changes.isInTurn(call.task) ? LEFT_MS : LONG_LEFT_MS, undefined, { ref: false });
      }
      await changes.toolEnded(left, Date.now());
    }
    void over
      .finally(() => changes.toolEnded(id, Date.now()))
      .then(followLeft)
      .catch(() => {});
  }

  feed.on("event", take);
  feed.on("command", followCommand);
}

/** Resolves symbolic links: writing to a link changes its target. */
const writtenThrough = (dir: string, path: string) => asSeenFrom(dir, followPath(path, dir) ?? resolve(dir, path));
/** Returns a path below the folder's name as the task knows it, even if that name became a link to another disk. */
function asSeenFrom(dir: string, path: string): string {
  const inside = pathIn(realFolder(dir), path);
  return inside ? join(dir, inside) : path;
}

const idOf = ({ messageID, callID }: { messageID: string; callID: string }) => `${messageID} ${callID}`;

/** Returns all paths that a tool call writes, or null if it may write anything. */
export function writtenPaths(tool: string, input: Record<string, unknown>): string[] | null {
  if (["write", "edit", "multiedit"].includes(tool)) return typeof input.filePath === "string" ? [input.filePath] : null;
  if (tool !== "patch" && tool !== "apply_patch") return null;
  const named = String(input.patchText ?? "").matchAll(/^\*\*\* (?:(?:Add|Update|Delete) File|Move to): (.+?)\r?$/gm);
  const paths = [...named].map(([, path]) => path!);
  return paths.length > 0 ? paths : null;
}
