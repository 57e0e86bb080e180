import type { ShellServices } from "./services.ts";

export const noFolder = { ok: false, error: "That folder is not one you opened in Velmo." } as const;

/** Returns the folder that a page names if the person approved it, otherwise null. */
export function approvedFolder({ codeWorkspace: workspace }: ShellServices, dir: unknown): string | null {
  return typeof dir === "string" && workspace.isAllowedDirectory(dir) ? dir : null;
}
