import { existsSync } from "node:fs";
import { basename, join } from "node:path";

const PYTHON = ".venv/bin/python";

export type CheckedFolder = { ok: true; home: string; python: string } | { ok: false; reason: string };

/** Checks whether a folder contains an installed mobile runtime. `reason` is a message for the person. */
export function inspectRuntimeHome(home: unknown): CheckedFolder {
  if (typeof home !== "string" || !home.trim()) return { ok: false, reason: "No folder chosen." };
  const name = basename(home);
  const python = join(home, PYTHON);
  if (!existsSync(python)) {
    const reason = `${name} has no Python environment (${PYTHON}). Set up that runtime first (or let Velmo download one for you), then choose it again.`;
    return { ok: false, reason };
  }
  if (!["mcp_server", "mcp_server.py"].some((module) => existsSync(join(home, module)))) {
    return { ok: false, reason: `${name} does not look like a mobile runtime folder: no mcp_server in it.` };
  }
  return { ok: true, home, python };
}

/** Returns the first folder with an installed runtime, or null. */
export function firstRuntime(folders: unknown[]): { home: string; python: string } | null {
  for (const folder of folders) {
    const checked = inspectRuntimeHome(folder);
    if (checked.ok) return checked;
  }
  return null;
}
