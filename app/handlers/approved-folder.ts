import type { ShellServices } from "./services.ts";

export const noFolder = { ok: false, error: "That folder is not one you opened in Velmo." } as const;

/** The folder that a page names, when the person approved it; null for every other value. */
export function approvedFolder({ workspace }: ShellServices, dir: unknown): string | null {
  return typeof dir === "string" && workspace.isAllowedDirectory(dir) ? dir : null;
}
