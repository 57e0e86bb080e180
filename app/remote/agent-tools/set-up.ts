/** Gives the agent the server tools. */
import { join } from "node:path";
import { app, safeStorage } from "electron";
import { createSealing } from "../../common/sealing.ts";
import { createSealingKeys } from "../../common/sealing-keys.ts";
import type { ActivityReports } from "../../engine/activity/set-up.ts";
import { createToolCallOrigins } from "../../engine/events/tool-call-origin.ts";
import type { LocalEngine } from "../../engine/set-up.ts";
import { serverActivity } from "../activity.ts";
import { BackupStore } from "../change-backups.ts";
import type { Servers } from "../set-up.ts";
import { createRemoteTools } from "./remote-tools.ts";
import type { PreviewPanel } from "./server-access.ts";
import type { ToolAnswer, ToolArgs } from "./tool-answer.ts";
import { REMOTE_TOOLS } from "./tool-definitions.ts";

/** Maximum number of log records to read. One deleted folder may have 200. */
const MAX_RECORDS = 2_000;

export type AgentPreview = PreviewPanel & {
  /** Runs a tool call. Pages that it opens appear in the window that shows its task. */
  during: <Result>(task: string | null, call: () => Result) => Result;
};

type Collaborators = {
  engine: Pick<LocalEngine, "lendTools" | "feed">;
  servers: Servers;
  preview: AgentPreview;
  activity: ActivityReports;
};

export function setUpServerTools({ engine, servers, preview, activity }: Collaborators) {
  const { store, audit, askAboutRemote: ask, sessions: connections, tunnels, context, sshConfig, staging } = servers;
  const file = (name: string) => join(app.getPath("userData"), name);
  // Backups are sealed with keys kept in a separate file beside the backup folder, both under
  // Electron's `userData` path. The key store is built on `safeStorage`. When the backup store
  // evicts entries, the audit log gets one record with their count.
  const backups = new BackupStore(file("remote-backups"), {
    ...createSealing(createSealingKeys(safeStorage, file("remote-backups.key"))),
    onEvict: (count) => audit.write({ kind: "backup-evicted", count }),
  });
  const openUrl = servers.openPullRequestPage;
  // One tracker serves both `call` below and the tools themselves, so both work out a call's task
  // from the same engine feed.
  const taskOf = createToolCallOrigins(engine.feed);
  const known = { store, audit, context, backups, taskOf };
  const tools = createRemoteTools({ ...known, connections, tunnels, staging, preview, ask, activity, sshConfig, openUrl });
  async function call(name: string, args: ToolArgs = {}): Promise<ToolAnswer> {
    // The task must be known before the tool starts, because `during` ties the pages opened by the
    // call to it. A null task is passed on as it is.
    const task = await taskOf(name, args);
    return preview.during(task, () => tools.call(name, args));
  }
  engine.feed.turns.on("ended", ({ task }) => tools.turnEnded(task));
  engine.lendTools({
    key: "velmo_remote",
    label: "server tools",
    spec: {
      title: "Velmo servers (SSH)",
      tools: REMOTE_TOOLS,
      call,
    },
  });
  // `call` must come after the spread: it replaces the plain `tools.call`, so callers of this
  // object also go through `preview.during`.
  return {
    ...tools,
    call,
    // Built anew at each request from the log records and the stored backups, so nothing here
    // needs to be kept up to date.
    activity: () => serverActivity(audit.recent(MAX_RECORDS), backups.list()),
  };
}

export type ServerTools = ReturnType<typeof setUpServerTools>;
