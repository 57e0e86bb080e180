import { rmSync } from "node:fs";
import type { safeStorage } from "electron";
import { isRecord } from "./is-record.ts";
import { JsonFile } from "./json-file.ts";
import { retryBusy } from "./retry-busy.ts";

type Given = {
  file: string;
  /** The system's own secret store, which seals for this user alone. */
  safeStorage: Pick<typeof safeStorage, "isEncryptionAvailable" | "encryptString" | "decryptString">;
  /** What the log calls its content, such as "the saved passwords". */
  what: string;
};

/**
 * Secrets that the person asked to be remembered, sealed, in one small file. Where nothing can be sealed, nothing is kept.
 * Nothing is held in memory either.
 */
export function createPasswordVault({ file, safeStorage, what }: Given) {
  const stored = new JsonFile<Record<string, unknown>>(file, { what, understand: (value) => (isRecord(value) ? value : null) });
  const read = () => new Map(Object.entries(stored.load() ?? {}));
  const canRemember = () => {
    try {
      return safeStorage.isEncryptionAvailable();
    } catch {
      return false;
    }
  };

  return {
    canRemember,
    has: (id: string): boolean => read().has(id),

    /** Null as well for what was sealed for another user or on another computer. */
    get(id: string): string | null {
      const sealed = read().get(id);
      if (typeof sealed !== "string") return null;
      try {
        return safeStorage.decryptString(Buffer.from(sealed, "base64"));
      } catch {
        return null;
      }
    },

    /** Whether the secret is kept now. */
    set(id: string, secret: unknown): boolean {
      if (typeof secret !== "string" || !secret || !canRemember()) return false;
      try {
        const sealed = safeStorage.encryptString(secret).toString("base64");
        return stored.save(Object.fromEntries(read().set(id, sealed)));
      } catch {
        return false;
      }
    },

    /** Whether there was one, and it is gone from the disk. */
    delete(id: string): boolean {
      const entries = read();
      if (!entries.delete(id)) return false;
      if (entries.size) return stored.save(Object.fromEntries(entries));
      try {
        retryBusy(() => rmSync(file));
        return true;
      } catch (error) {
        console.error(`[velmo] could not remove ${what}:`, (error as Error).message);
        return false;
      }
    },
  };
}
