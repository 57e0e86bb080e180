import type { createPasswordVault } from "../../common/password-vault.ts";

const KEPT_AFTER = 1_000;

/**
 * What a person typed into the editor and has not saved yet, by folder, for the page that comes next. It may be the text of a
 * secret: on disk it lies sealed, and where nothing can be sealed it is kept for this run.
 */
export function createDrafts(vault: Pick<ReturnType<typeof createPasswordVault>, "get" | "set" | "delete">) {
  const texts = new Map<string, string | null>();
  const waiting = new Set<string>();
  /** Folders whose edits only this run has. */
  const unsealed = new Set<string>();
  let timer: NodeJS.Timeout | undefined;
  let isEnding = false;

  function write() {
    clearTimeout(timer);
    timer = undefined;
    for (const folder of waiting) {
      const text = texts.get(folder);
      if (text && !vault.set(folder, text)) unsealed.add(folder);
      else unsealed.delete(folder);
      if (!text) vault.delete(folder);
    }
    waiting.clear();
  }

  return {
    read: (folder: string): string | null => (texts.has(folder) ? texts.get(folder)! : vault.get(folder)),
    keep(folder: string, text: string | null) {
      texts.set(folder, text);
      waiting.add(folder);
      if (isEnding) write();
      else timer ??= setTimeout(write, KEPT_AFTER);
    },
    /** Whether edits would be lost if the application ended now. */
    wouldLose(): boolean {
      write();
      return unsealed.size > 0;
    },
    /** The application ends: from here on nothing waits. */
    end() {
      isEnding = true;
      write();
    },
  };
}
