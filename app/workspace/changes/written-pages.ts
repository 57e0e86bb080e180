/** How much each program on the computer writes, as Linux counts it. */
import { closeSync, openSync, readlinkSync, readSync } from "node:fs";
import { type Count, type Look, PAGE, type Share } from "./who-wrote.ts";

export type Program = Pick<Share, "session" | "savesOnly"> & { parent: string };
/** `known`: how much of what it wrote, or what ended in it, is no news. */
type Counted = Program & { counter: number; known: number };

export function createPageCounter() {
  let counted: ReadonlyMap<string, Counted> = new Map();
  let lastLook: Look | null = null;
  const text = Buffer.alloc(1_000);

  /** Null for a process that is over. The files stay open, since they are read many times a second. */
  function pagesOf(counter: number): number | null {
    const read = orNull(() => text.toString("latin1", 0, readSync(counter, text, 0, text.length, 0)));
    const bytes = /^write_bytes: (\d+)/m.exec(read ?? "")?.[1];
    return bytes === undefined ? null : Number(bytes) / PAGE;
  }

  return {
    /** What was written since the last look, if there was one. */
    look(at: number, processes: ReadonlyMap<string, Program>): Count | null {
      const now = new Map<string, Counted & { pages: number }>();
      for (const [pid, program] of processes) {
        const before = counted.get(pid);
        const counter = before?.counter ?? orNull(() => openSync(`/proc/${pid}/io`, "r"));
        const pages = counter === null ? null : pagesOf(counter);
        const known = before?.known ?? (lastLook ? 0 : (pages ?? 0));
        if (pages !== null) now.set(pid, { ...program, counter: counter!, pages, known });
        else if (counter !== null && !before) closeSync(counter);
      }
      // A process that is over is counted with the one that waited for it, as soon as that hears of its end.
      const cutOff = new Set<string | undefined>();
      for (const [pid, { counter, known, session, ...process }] of counted) {
        if (now.has(pid)) continue;
        closeSync(counter);
        let { parent } = process;
        while (counted.has(parent) && !now.has(parent)) parent = counted.get(parent)!.parent;
        if (now.has(parent)) now.get(parent)!.known += known;
        else cutOff.add(session);
      }
      const isLate = [...now.values()].some(({ pages, known }) => pages < known);
      const written: Share[] = [];
      for (const [pid, process] of now) {
        const { session, savesOnly, pages, known } = process;
        const more = Math.max(0, pages - known);
        // Somebody's editor may have been started anywhere, but the agent's commands write where they run.
        const folder = (more > 0 && session !== undefined && orNull(() => readlinkSync(`/proc/${pid}/cwd`))) || "/";
        if (more > 0 || session !== undefined) written.push({ session, savesOnly, folder, pages: more });
        process.known = Math.max(known, pages);
      }
      const after = lastLook;
      lastLook = { from: at, to: Date.now() };
      counted = now;
      return after && { after, by: lastLook, written, cutOff, isLate };
    },
    stop() {
      for (const { counter } of counted.values()) closeSync(counter);
      counted = new Map();
      lastLook = null;
    },
  };
}

function orNull<T>(read: () => T): T | null {
  try {
    return read();
  } catch {
    return null;
  }
}
