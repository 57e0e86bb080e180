/** Lends the server tools to the agent. */
import { app } from "electron";
import type { ActivityReports } from "../../engine/activity/set-up.ts";
import type { LocalEngine } from "../../engine/set-up.ts";
import type { Servers } from "../set-up.ts";
import { createRemoteTools } from "./remote-tools.ts";
import { REMOTE_TOOLS } from "./tool-table.ts";

/** A call may wait for the person, and then run a command for half an hour. */
const CALL_TIMEOUT_MS = 2_400_000;

type Collaborators = { engine: Pick<LocalEngine, "lendTools">; servers: Servers; activity: ActivityReports };

export function setUpServerTools({ engine, servers, activity }: Collaborators) {
  const { store, audit, askAboutRemote, sessions, context, sshConfig } = servers;
  const tools = createRemoteTools({ store, audit, ask: askAboutRemote, connections: sessions, context, activity, sshConfig });
  engine.lendTools({
    key: "velmo_remote",
    label: "server tools",
    timeout: CALL_TIMEOUT_MS,
    spec: {
      name: "velmo-remote",
      title: "Velmo servers (SSH)",
      version: app.getVersion(),
      tools: REMOTE_TOOLS.filter(({ name }) => tools.names.includes(name)),
      call: tools.call,
    },
  });
}
