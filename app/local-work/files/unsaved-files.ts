import { existsSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import type { Draft, DraftEdit } from "../../bridge/records.ts";
import { conflictCopyName } from "../../common/conflict-copy-name.ts";
import type { createPasswordVault } from "../../common/password-vault.ts";
import { place } from "./resolve-path.ts";
import { readTextFile } from "./text-file.ts";

const KEPT_AFTER = 1_000;
/** Large texts take a while to be sealed, and the application does nothing else meanwhile. */
const WRITING_SHARE = 20;
/** A page tells of what was typed a moment after the last key. */
const LAST_KEYS = 150;

async function isThere(folder: string, path: string): Promise<boolean> {
  const at = await place(folder, path);
  return at.ok && at.exists;
}

type Window = { isDestroyed(): boolean };
/** `window` is where it was typed; null for what an earlier run left. */
type Kept = { draft: Draft; window: Window | null };

/**
 * What a person typed into the editor and has not saved yet, by folder, for the page that comes next. It may be the text of a
 * secret: on disk it lies sealed, and where nothing can be sealed it is kept for this run. Each window has edits of its own, and
 * what a closed one left goes to the next page that asks.
 */
export function createDrafts(vault: Omit<ReturnType<typeof createPasswordVault>, "has">) {
  const folders = new Map<string, Kept[]>();
  /** Folders whose last edits only this run has. */
  const waiting = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let pauseBefore = KEPT_AFTER;
  let isEnding = false;
  let last: Promise<unknown> = Promise.resolve();

  function write() {
    clearTimeout(timer);
    timer = undefined;
    const began = Date.now();
    for (const folder of waiting) {
      const drafts = keptIn(folder).map(({ draft }) => draft);
      if (drafts.length === 0) vault.delete(folder);
      // There may be room for them later.
      if (drafts.length === 0 || vault.set(folder, JSON.stringify(drafts))) waiting.delete(folder);
    }
    pauseBefore = Math.max(KEPT_AFTER, WRITING_SHARE * (Date.now() - began));
  }

  function keptIn(folder: string): Kept[] {
    const known = folders.get(folder);
    if (known) return known;
    let drafts: Draft[] = [];
    try {
      drafts = JSON.parse(vault.get(folder) ?? "[]");
    } catch {
      // Nobody can read it any more.
    }
    const kept = drafts.map((draft) => ({ draft, window: null }));
    folders.set(folder, kept);
    return kept;
  }
  function changed(folder: string) {
    waiting.add(folder);
    if (isEnding) write();
    else timer ??= setTimeout(write, pauseBefore);
  }

  async function textOf(folder: string, path: string, { version, saved }: DraftEdit): Promise<string | null> {
    if (saved !== undefined) return saved;
    const known = keptIn(folder).find(({ draft }) => draft.path === path && draft.version === version);
    if (known) return known.draft.saved;
    const read = await readTextFile(folder, path);
    return read.ok && read.version === version ? read.content : null;
  }

  async function keep(window: Window, folder: string, path: string, edit: DraftEdit | null): Promise<boolean> {
    const kept = keptIn(folder);
    const own = kept.findIndex((item) => item.window === window && item.draft.path === path);
    if (edit) {
      const saved = await textOf(folder, path, edit);
      if (saved === null) return false;
      const { version, bom, start, end, insert } = edit;
      const draft = { path, version, bom, saved, draft: saved.slice(0, start) + insert + saved.slice(end) };
      kept.splice(own < 0 ? kept.length : own, 1, { draft, window });
    } else if (own < 0) return true;
    else kept.splice(own, 1);
    changed(folder);
    return true;
  }

  /** Gives a window what was typed in closed ones. Where it has edits of that file already, the others lie beside it. */
  async function takeOver(window: Window, folder: string) {
    const kept = keptIn(folder);
    for (const item of kept) {
      if (item.window === window || item.window?.isDestroyed() === false) continue;
      const { path } = item.draft;
      const isTaken = (name: string) => kept.some((other) => other.window === window && other.draft.path === name);
      if (isTaken(path)) {
        let attempt = 1;
        let beside = conflictCopyName(path, attempt);
        while (isTaken(beside) || (await isThere(folder, beside))) beside = conflictCopyName(path, ++attempt);
        item.draft = { ...item.draft, path: beside, version: null, saved: "" };
        changed(folder);
      }
      item.window = window;
    }
  }

  return {
    /** What is kept for a window, with everything that was typed before this question. */
    read(window: Window, folder: string): Promise<Draft[]> {
      const taken = last.then(() => takeOver(window, folder));
      last = taken.catch(() => {});
      return taken.then(() => keptIn(folder).flatMap((item) => (item.window === window ? [item.draft] : [])));
    },
    /** Null when a file has no edits any more. False: the text that they began with is not known here, and must be given. */
    keep(window: Window, folder: string, path: string, edit: DraftEdit | null): Promise<boolean> {
      const kept = last.then(() => keep(window, folder, path, edit));
      last = kept.catch(() => {});
      return kept;
    },
    /** The person said where a folder is now that it isn't `from` any more: the next page there gets its edits. */
    move(from: string, to: string): Promise<void> {
      const moved = last.then(() => {
        const kept = keptIn(from);
        if (kept.length === 0 || existsSync(from)) return;
        keptIn(to).push(...kept.map(({ draft }) => ({ draft, window: null })));
        folders.set(from, []);
        changed(to);
        changed(from);
      });
      last = moved.catch(() => {});
      return moved;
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
