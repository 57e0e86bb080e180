import { rmSync } from "node:fs";
import type { safeStorage } from "electron";
import { isRecord } from "./is-record.ts";
import { JsonFile } from "./json-file.ts";
import { retryBusy } from "./retry-busy.ts";

type Given = {
  file: string;
  /** Electron's `safeStorage`, which encrypts for the current user of the operating system. */
  safeStorage: Pick<typeof safeStorage, "isEncryptionAvailable" | "encryptString" | "decryptString">;
  /** Name of the content for log messages, such as "the saved passwords". */
  what: string;
};

const vaults: { what: string; isForeign: () => boolean }[] = [];

/** Returns the names of the vaults with secrets that can't be decrypted, because another user or computer encrypted them. */
export const foreignVaults = () => vaults.filter(({ isForeign }) => isForeign()).map(({ what }) => what);

/**
 * Stores secrets that the person asked to remember, encrypted in a small file. If encryption isn't available, nothing is stored. Secrets
 * aren't cached in memory.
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

  function get(id: string): string | null {
    const sealed = read().get(id);
    if (typeof sealed !== "string") return null;
    try {
      return safeStorage.decryptString(Buffer.from(sealed, "base64"));
    } catch {
      return null;
    }
  }
  vaults.push({ what, isForeign: () => canRemember() && [...read().keys()].some((id) => get(id) === null) });

  return {
    canRemember,
    has: (id: string): boolean => read().has(id),

    /** Returns null if the secret is missing, or was encrypted by another user or computer. */
    get,

    /** Returns whether the secret was stored. */
    set(id: string, secret: unknown): boolean {
      if (typeof secret !== "string" || !secret || !canRemember()) return false;
      try {
        const sealed = safeStorage.encryptString(secret).toString("base64");
        return stored.save(Object.fromEntries(read().set(id, sealed)));
      } catch {
        return false;
      }
    },

    /** Returns whether the secret existed and was deleted from disk. */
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
