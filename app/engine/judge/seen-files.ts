/** What each agent has seen of the files in its folder: a whole new text only takes the place of what it knows. */
import { statSync } from "node:fs";
import { resolve } from "node:path";
import { JsonFile } from "../../common/json-file.ts";

const UNREAD = "You haven't read this file yet. Read it from its beginning first, and keep what you weren't asked to change.";
const CHANGED = "This file changed since you last read it. Read it again from its beginning, and keep what is new in it.";

/** Tells one state of a file from the next; null when there is none. */
type Stamp = string | null;
type Tool = "read" | "write" | "edit";
type Call = { session: string; id: string; permission: string; folder: string; input: Record<string, unknown> };

export type SeenFiles = ReturnType<typeof createSeenFiles>;

const MOST_KNOWN = 1_000;
const SAVE_MS = 300;

/** `path` keeps it for the next start of Velmo: a task may go on then. */
export function createSeenFiles(path: string) {
  const file = new JsonFile<[string, Stamp][]>(path, {
    what: "what agents have seen of files",
    understand: (stored) => (Array.isArray(stored) ? stored : null),
    disposable: true,
  });
  /** By session and file; what was seen last stands last. */
  const known = new Map(file.load());
  let saving: NodeJS.Timeout | undefined;
  function remember(name: string, stamp: Stamp) {
    known.delete(name);
    known.set(name, stamp);
    if (known.size > MOST_KNOWN) known.delete(known.keys().next().value!);
    if (saving) return;
    saving = setTimeout(() => {
      saving = undefined;
      file.save([...known]);
    }, SAVE_MS).unref();
  }
  /** The calls that may run, with what the file was just before. */
  const calls = new Map<string, { tool: Tool; file: string; name: string; before: Stamp }>();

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
      calls.set(id, { tool, file, name, before });
      return null;
    },

    ended(id: string, isDone: boolean) {
      const call = calls.get(id);
      calls.delete(id);
      if (!call) return;
      const { tool, file, name, before } = call;
      // What can't be read may be replaced as well.
      if (tool === "read") remember(name, before);
      // An edit shows only the lines around it, so what else was changed before it stays unknown.
      else if (isDone && (tool === "write" || (known.get(name) ?? null) === before)) remember(name, stampOf(file));
    },
  };
}

function stampOf(file: string): Stamp {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeMs}` : null;
}
