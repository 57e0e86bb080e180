import { cpSync } from "node:fs";
import { join } from "node:path";
import { app } from "electron";
import { readJson } from "../common/read-json.ts";
import type { Engine, McpEntry } from "../engine/engine.ts";
import { askInWindow } from "./approval-window.ts";
import { type PhoneServer, startPhoneServer } from "./phone-server.ts";
import { normalizeMode } from "./policy.ts";

/** A step on the phone may wait for the person. */
const CALL_TIMEOUT = 3_600_000;

type Runtime = { home: string; guardFolder: string; server: Pick<PhoneServer, "guardUrl" | "guardToken"> };

/** How the engine starts the mobile runtime: never without the guard, which Python finds first in its search path. */
export const runtimeEntry = ({ home, guardFolder, server }: Runtime) =>
  ({
    type: "local",
    command: [join(home, ".venv/bin/python"), "-m", "mcp_server"],
    // Python looks for the module here first: a project has no say in what drives the phone.
    cwd: home,
    environment: {
      PYTHONPATH: `${guardFolder}:${home}`,
      OOAHZ_GCZMF_GUARD_URL: server.guardUrl,
      OOAHZ_GCZMF_GUARD_TOKEN: server.guardToken,
    },
    enabled: true,
    timeout: CALL_TIMEOUT,
  }) satisfies McpEntry;

/** Lends the agent the phone that a mobile runtime drives, on a Mac on which `VELMO_MOBILE_RUNTIME` names its folder. */
export function setUpPhone({ engine, folder }: { engine: Pick<Engine, "lendTools">; folder: string }) {
  const home = process.env.VELMO_MOBILE_RUNTIME;
  if (process.platform !== "darwin" || !home) return;
  const data = app.getPath("userData");
  const guardFolder = join(data, "mobile-guard");
  const settings = join(data, "mobile-runtime.json");
  engine.lendTools({
    label: "phone server",
    async start() {
      // Python keeps what it compiles beside these files, and the signed application must stay as it is.
      cpSync(join(folder, "mobile-guard"), guardFolder, { recursive: true });
      const server = await startPhoneServer({
        getMode: () => normalizeMode((readJson(settings) as { approvals?: unknown } | undefined)?.approvals),
        decide: askInWindow,
      });
      return { entries: { velmo_mobile: runtimeEntry({ home, guardFolder, server }) }, close: server.close };
    },
  });
}
