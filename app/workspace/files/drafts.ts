import { setTimeout as pause } from "node:timers/promises";
import type { Draft, DraftEdit } from "../../bridge/records.ts";
import type { createPasswordVault } from "../../common/password-vault.ts";
import { readTextFile } from "./text-file.ts";

const KEPT_AFTER = 1_000;
/** A page tells of what was typed a moment after the last key. */
const LAST_KEYS = 150;

/**
 * What a person typed into the editor and has not saved yet, by folder, for the page that comes next. It may be the text of a
 * secret: on disk it lies sealed, and where nothing can be sealed it is kept for this run.
 */
export function createDrafts(vault: Omit<ReturnType<typeof createPasswordVault>, "has">) {
  const folders = new Map<string, Map<string, Draft>>();
  /** Folders whose last edits only this run has. */
  const waiting = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let isEnding = false;
  let last: Promise<unknown> = Promise.resolve();

  function write() {
    clearTimeout(timer);
    timer = undefined;
    for (const folder of waiting) {
      const drafts = [...draftsOf(folder).values()];
      if (drafts.length === 0) vault.delete(folder);
      // There may be room for them later.
      if (drafts.length === 0 || vault.set(folder, JSON.stringify(drafts))) waiting.delete(folder);
    }
  }

  function draftsOf(folder: string): Map<string, Draft> {
    const known = folders.get(folder);
    if (known) return known;
    let kept: Draft[] = [];
    try {
      kept = JSON.parse(vault.get(folder) ?? "[]");
    } catch {
      // Nobody can read it any more.
    }
    const drafts = new Map(kept.map((draft) => [draft.path, draft]));
    folders.set(folder, drafts);
    return drafts;
  }

  async function textOf(folder: string, path: string, { version, saved }: DraftEdit): Promise<string | null> {
    if (saved !== undefined) return saved;
    const known = draftsOf(folder).get(path);
    if (known?.version === version) return known.saved;
    const read = await readTextFile(folder, path);
    return read.ok && read.version === version ? read.content : null;
  }

  async function keep(folder: string, path: string, edit: DraftEdit | null): Promise<boolean> {
    const drafts = draftsOf(folder);
    if (edit) {
      const saved = await textOf(folder, path, edit);
      if (saved === null) return false;
      const { version, bom, start, end, insert } = edit;
      drafts.set(path, { path, version, bom, saved, draft: saved.slice(0, start) + insert + saved.slice(end) });
    } else if (!drafts.delete(path)) return true;
    waiting.add(folder);
    if (isEnding) write();
    else timer ??= setTimeout(write, KEPT_AFTER);
    return true;
  }

  return {
    /** What is kept, with everything that was typed before this question. */
    async read(folder: string): Promise<Draft[]> {
      await last;
      return [...draftsOf(folder).values()];
    },
    /** Null when a file has no edits any more. False: the text that they began with is not known here, and must be given. */
    keep(folder: string, path: string, edit: DraftEdit | null): Promise<boolean> {
      const kept = last.then(() => keep(folder, path, edit));
      last = kept.catch(() => {});
      return kept;
    },
    /** What would have edits lost if the application ended now; null when all are kept. */
    async wouldLose(): Promise<"disk" | "no safe place" | null> {
      await pause(LAST_KEYS);
      await last;
      write();
      if (waiting.size === 0) return null;
      return vault.canRemember() ? "disk" : "no safe place";
    },
    /** The application ends: from here on nothing waits. */
    end() {
      isEnding = true;
      write();
    },
  };
}
