import { existsSync } from "node:fs";
import { setTimeout as pause } from "node:timers/promises";
import type { Draft, DraftEdit } from "../../bridge/records.ts";
import { conflictCopyName } from "../../common/conflict-copy-name.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import type { createPasswordVault } from "../../common/password-vault.ts";
import { resolvePath } from "./resolve-path.ts";
import { readTextFile } from "./text-file.ts";

const KEPT_AFTER = 1_000;
/** Minimum delay between writes, as a multiple of the last write's duration: encrypting large texts blocks the application. */
const WRITING_SHARE = 20;
/** How long, in ms, a page may take to report the last typed characters. */
const LAST_KEYS = 150;

async function isThere(folder: string, path: string): Promise<boolean> {
  const at = await resolvePath(folder, path);
  return at.ok && at.exists;
}

type Window = { isDestroyed(): boolean };
/** `window`: where the text was typed, or null for drafts of an earlier run. */
type Kept = { draft: Draft; window: Window | null };

/**
 * Stores unsaved edits of the editor by folder, so that the next page can restore them. An edited file may be a secret, so edits are
 * encrypted on disk, or only in memory where encryption isn't available. Each window has its own edits. Those of a closed window go to the
 * next page that opens the folder.
 */
export function createDrafts(vault: Omit<ReturnType<typeof createPasswordVault>, "has">) {
  const folders = new Map<string, Kept[]>();
  /** Folders whose latest edits aren't on disk yet. */
  const waiting = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let pauseBefore = KEPT_AFTER;
  let isEnding = false;
  const inQueue = createKeyedQueue();
  const inOrder = <Result>(work: () => Promise<Result>) => inQueue("drafts", work);

  function write() {
    clearTimeout(timer);
    timer = undefined;
    const began = Date.now();
    for (const folder of waiting) {
      const drafts = keptIn(folder).map(({ draft }) => draft);
      if (drafts.length === 0) vault.delete(folder);
      // If the write fails, the folder stays in `waiting`: there may be space on the disk later.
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
      // The stored drafts can't be read any more.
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

  /** Assigns the edits of closed windows to this window. If it already has edits of the same file, the others become a conflict copy. */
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
    /** Returns the window's edits, including everything that was typed before this call. */
    read: (window: Window, folder: string): Promise<Draft[]> =>
      inOrder(async () => {
        await takeOver(window, folder);
        return keptIn(folder).flatMap((item) => (item.window === window ? [item.draft] : []));
      }),
    /**
     * Stores an edit, or removes it if `edit` is null. Returns false if the text that was edited is unknown: the caller must then pass it.
     */
    keep: (window: Window, folder: string, path: string, edit: DraftEdit | null): Promise<boolean> =>
      inOrder(() => keep(window, folder, path, edit)),
    /** Called when the person has said where a folder was moved. Moves its edits, unless `from` still exists. */
    move: (from: string, to: string): Promise<void> =>
      inOrder(async () => {
        const kept = keptIn(from);
        if (kept.length === 0 || existsSync(from)) return;
        keptIn(to).push(...kept.map(({ draft }) => ({ draft, window: null })));
        folders.set(from, []);
        changed(to);
        changed(from);
      }),
    /** Returns why edits would be lost if the application quit now, or null if all are stored. */
    async wouldLose(): Promise<"disk" | "no safe place" | null> {
      await pause(LAST_KEYS);
      await inOrder(async () => {});
      write();
      if (waiting.size === 0) return null;
      return vault.canRemember() ? "disk" : "no safe place";
    },
    /** Called when the application quits. From then on, edits are stored without delay. */
    end() {
      isEnding = true;
      write();
    },
  };
}
