/** What each agent has seen of the files in its folder: a whole new text only takes the place of what it knows. */
import { statSync } from "node:fs";
import { resolve } from "node:path";

const CHANGED = "This file changed since you last read it. Read it again from its beginning, and keep what is new in it.";

/** Tells one state of a file from the next; null when there is none. */
type Stamp = string | null;
type Tool = "read" | "write" | "edit";
type Call = { session: string; id: string; permission: string; folder: string; input: Record<string, unknown> };

export function createSeenFiles() {
  /** By session and file. */
  const known = new Map<string, Stamp>();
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
      if (tool === "write" && before !== null && known.has(name) && known.get(name) !== before) return CHANGED;
      calls.set(id, { tool, file, name, before });
      return null;
    },

    ended(id: string, isDone: boolean) {
      const call = calls.get(id);
      calls.delete(id);
      if (!call || !isDone) return;
      const { tool, file, name, before } = call;
      if (tool === "read") known.set(name, before);
      // An edit shows only the lines around it, so what else was changed before it stays unknown.
      else if (tool === "write" || known.get(name) === before) known.set(name, stampOf(file));
    },
  };
}

function stampOf(file: string): Stamp {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.size} ${found.mtimeMs}` : null;
}
