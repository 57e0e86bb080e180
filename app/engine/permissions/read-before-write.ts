/** Remembers which version of each file an agent has read. An agent may only overwrite a file whose current version it knows. */
import { readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { JsonFile } from "../../common/json-file.ts";

const UNREAD = "You haven't read this file yet. Read it from its beginning first, and keep what you weren't asked to change.";
const CHANGED = "This file changed since you last read it. Read it again from its beginning, and keep what is new in it.";

/** Identifies a version of a file by size and modification time; null if the file doesn't exist. */
type Stamp = string | null;
type Tool = "read" | "write" | "edit";
type Call = { session: string; id: string; permission: string; folder: string; input: Record<string, unknown> };

export type ReadTracker = ReturnType<typeof createReadTracker>;

const MAX_KNOWN = 1_000;
const SAVE_MS = 300;

/** Creates the tracker. Its data is stored in `path`, because tasks may continue after a restart. */
export function createReadTracker(path: string) {
  const file = new JsonFile<[string, Stamp][]>(path, {
    what: "what agents have seen of files",
    understand: (stored) => [...new Map(stored as [string, Stamp][])],
    disposable: true,
  });
  /** The last known version by session and file, the most recently used last. */
  const known = new Map(file.load());
  let saving: NodeJS.Timeout | undefined;
  function remember(name: string, stamp: Stamp) {
    known.delete(name);
    known.set(name, stamp);
    if (known.size > MAX_KNOWN) known.delete(known.keys().next().value!);
    if (saving) return;
    saving = setTimeout(() => {
      saving = undefined;
      file.save([...known]);
    }, SAVE_MS).unref();
  }
  /** Calls that may run, each with the file's version just before. */
  const calls = new Map<string, { tool: Tool; file: string; name: string; before: Stamp; after: string | null }>();

  return {
    /** Call this before a tool call runs. Returns the reason if the call would overwrite a version that its agent hasn't read. */
    problemWith({ session, id, permission, folder, input }: Call): string | null {
      const { filePath, content, offset } = input;
      if (typeof filePath !== "string" || (permission !== "read" && permission !== "edit")) return null;
      const tool = permission === "read" ? "read" : typeof content === "string" ? "write" : "edit";
      // Reading from a later line doesn't show changes further up.
      if (tool === "read" && Number(offset ?? 0) > 1) return null;
      const file = resolve(folder, filePath);
      const [name, before] = [`${session} ${file}`, stampOf(file)];
      if (tool === "write" && before !== null && known.get(name) !== before) return known.has(name) ? CHANGED : UNREAD;
      const isKnown = tool === "write" || (tool === "edit" && (known.get(name) ?? null) === before);
      calls.set(id, { tool, file, name, before, after: isKnown ? textAfter(file, input) : null });
      return null;
    },

    /**
     * Checks again just before the call runs: the file may have been saved while the call was checked or waited for the person's
     * permission.
     */
    problemNow(id: string): string | null {
      const call = calls.get(id);
      return call?.tool === "write" && stampOf(call.file) !== call.before ? CHANGED : null;
    },

    ended(id: string, isDone: boolean) {
      const call = calls.get(id);
      calls.delete(id);
      if (!call) return;
      const { tool, file, name, before, after } = call;
      // Also after a failed read: a file that can't be read may be overwritten.
      if (tool === "read") remember(name, before);
      // The end of a write is reported late, and the file may have been saved since: compare its content.
      else if (isDone && after !== null) {
        const stamp = stampOf(file);
        if (readTextOrNull(file) === after && stampOf(file) === stamp) remember(name, stamp);
      }
    },
  };
}

function readTextOrNull(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/**
 * Returns the file's content after the call, or null if it is unknown. An edit shows the agent only the lines around it, so it must have
 * known the rest before.
 */
function textAfter(file: string, { content, oldString, newString, replaceAll }: Record<string, unknown>): string | null {
  if (typeof content === "string") return content;
  if (typeof oldString !== "string" || typeof newString !== "string") return null;
  if (!oldString) return newString;
  const before = readTextOrNull(file);
  if (!before?.includes(oldString)) return null;
  return replaceAll === true ? before.replaceAll(oldString, () => newString) : before.replace(oldString, () => newString);
}

function stampOf(file: string): Stamp {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeMs}` : null;
}
