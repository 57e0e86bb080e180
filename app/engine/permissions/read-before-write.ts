/** What each agent has seen of the files in its folder: a whole new text only takes the place of what it knows. */
import { readFileSync, statSync } from "node:fs";
import { resolve } from "node:path";
import { JsonFile } from "../../common/json-file.ts";

const UNREAD = "You haven't read this file yet. Read it from its beginning first, and keep what you weren't asked to change.";
const CHANGED = "This file changed since you last read it. Read it again from its beginning, and keep what is new in it.";

/** Tells one state of a file from the next; null when there is none. */
type Stamp = string | null;
type Tool = "read" | "write" | "edit";
type Call = { session: string; id: string; permission: string; folder: string; input: Record<string, unknown> };

export type ReadTracker = ReturnType<typeof createReadTracker>;

const MAX_KNOWN = 1_000;
const SAVE_MS = 300;

/** `path` keeps it for the next start of Velmo: a task may go on then. */
export function createReadTracker(path: string) {
  const file = new JsonFile<[string, Stamp][]>(path, {
    what: "what agents have seen of files",
    understand: (stored) => [...new Map(stored as [string, Stamp][])],
    disposable: true,
  });
  /** By session and file; what was seen last stands last. */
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
  /** The calls that may run, with what the file was just before. */
  const calls = new Map<string, { tool: Tool; file: string; name: string; before: Stamp; after: string | null }>();

  return {
    /** To be asked before a call runs. Gives the reason when it would replace what its agent has not seen. */
    problemWith({ session, id, permission, folder, input }: Call): string | null {
      const { filePath, content, offset } = input;
      if (typeof filePath !== "string" || (permission !== "read" && permission !== "edit")) return null;
      const tool = permission === "read" ? "read" : typeof content === "string" ? "write" : "edit";
      // Who reads on knows of nothing that was changed further up.
      if (tool === "read" && Number(offset ?? 0) > 1) return null;
      const file = resolve(folder, filePath);
      const [name, before] = [`${session} ${file}`, stampOf(file)];
      if (tool === "write" && before !== null && known.get(name) !== before) return known.has(name) ? CHANGED : UNREAD;
      const isKnown = tool === "write" || (tool === "edit" && (known.get(name) ?? null) === before);
      calls.set(id, { tool, file, name, before, after: isKnown ? textAfter(file, input) : null });
      return null;
    },

    /** The same just before the call runs: somebody may have saved the file while it was judged, or while the person thought about it. */
    problemNow(id: string): string | null {
      const call = calls.get(id);
      return call?.tool === "write" && stampOf(call.file) !== call.before ? CHANGED : null;
    },

    ended(id: string, isDone: boolean) {
      const call = calls.get(id);
      calls.delete(id);
      if (!call) return;
      const { tool, file, name, before, after } = call;
      // What can't be read may be replaced as well.
      if (tool === "read") remember(name, before);
      // Its end is heard of later, and somebody may have saved the file by then.
      else if (isDone && after !== null) {
        const stamp = stampOf(file);
        if (textOf(file) === after && stampOf(file) === stamp) remember(name, stamp);
      }
    },
  };
}

function textOf(file: string): string | null {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return null;
  }
}

/** What a file will hold, where the call says so. An edit shows only the lines around it: all else has to be known before. */
function textAfter(file: string, { content, oldString, newString, replaceAll }: Record<string, unknown>): string | null {
  if (typeof content === "string") return content;
  if (typeof oldString !== "string" || typeof newString !== "string") return null;
  if (!oldString) return newString;
  const before = textOf(file);
  if (!before?.includes(oldString)) return null;
  return replaceAll === true ? before.replaceAll(oldString, () => newString) : before.replace(oldString, () => newString);
}

function stampOf(file: string): Stamp {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeMs}` : null;
}
