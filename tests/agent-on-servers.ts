/** Calls the agent's server tools on a server of the lab. The test answers the questions to the person. */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import { createRemoteTools } from "../app/remote/agent-tools/remote-tools.ts";
import { AuditLog } from "../app/remote/audit-log.ts";
import { BackupStore } from "../app/remote/change-backups.ts";
import { HostStore } from "../app/remote/hosts.ts";
import { ServerContext } from "../app/remote/server-context.ts";
import type { ServerAnswer, ServerQuestion } from "../app/remote/server-questions.ts";
import { Connections } from "../app/remote/ssh/connections.ts";
import { createTunnels } from "../app/remote/ssh/tunnels.ts";
import { createStaging } from "../app/remote/staging/staging.ts";
import { StagingStore } from "../app/remote/staging/staging-store.ts";
import { type Account, PASSWORD, type ServerLab } from "./server-lab.ts";

/** With the `folder` of an earlier call, this simulates a restart of the application. */
export function agentOn(lab: ServerLab, folder = mkdtempSync(join(tmpdir(), "velmo-agent-"))) {
  const store = new HostStore(join(folder, "remote-hosts.json"));
  const person = vi.fn(async (_question: ServerQuestion): Promise<ServerAnswer> => "yes");
  const connections = new Connections({
    store,
    confirmNewHostKey: () => true,
    getPassword: async () => PASSWORD,
    getPassphrase: async () => null,
    forgetPassword() {},
    forgetPassphrase() {},
    hasSavedPassword: () => true,
    savedKeys: () => ({ matched: [], unclaimed: [] }),
    rememberKey() {},
  });
  const tunnels = createTunnels({ connections });
  onTestFinished(() => {
    tunnels.closeAll();
    connections.closeAll();
  });
  const audit = new AuditLog(join(folder, "remote-activity.jsonl"));
  const context = new ServerContext(join(folder, "remote-context.json"));
  const backups = new BackupStore(join(folder, "remote-backups"));
  /** Records that the activity panel received. */
  const shown: Record<string, unknown>[] = [];
  /** URLs that were opened in the person's browser. */
  const opened: string[] = [];
  /** Pages that the Preview was asked to show. */
  const pages: { url: string; port?: number; error?: string }[] = [];
  const preview = {
    open(_host: object, url: string, tunnel?: { remotePort: number } | null, error?: string) {
      pages.push({ url, ...(tunnel && { port: tunnel.remotePort }), ...(error && { error }) });
      return { ok: true as const };
    },
    close: () => void pages.splice(0),
    changed: vi.fn(),
    showing: () => null,
  };
  const tellReplaced = vi.fn();
  /** The calling task. Each task must read a file itself before it may overwrite it. */
  const working = { task: "first" };
  const staging = createStaging({
    store: new StagingStore(join(folder, "remote-staging.json")),
    connections,
    tunnels,
    approve: (id, dir) => void store.approveWorkspace(id, dir),
    ask: person,
    tellReplaced,
    working: () => [working.task],
  });
  const tools = createRemoteTools({
    staging,
    store,
    connections,
    tunnels,
    preview,
    audit,
    context,
    backups,
    ask: person,
    taskOf: async () => working.task,
    activity: {
      connection: (entry) => void shown.push({ kind: "connection", ...entry }),
      file: (entry) => void shown.push({ kind: "file", ...entry }),
      exec(entry) {
        const step: Record<string, unknown> = { kind: "command", command: entry.command };
        shown.push(step);
        return { chunk() {}, end: (ending) => void Object.assign(step, ending) };
      },
    },
    sshConfig: () => null,
    openUrl: (url) => void opened.push(url),
  });
  return {
    ...tools,
    store,
    connections,
    tunnels,
    staging,
    working,
    pages,
    preview,
    context,
    backups,
    person,
    tellReplaced,
    shown,
    opened,
    records: () => audit.recent(),
    folder,
    /** Saves an account of the lab as a server with the same name. */
    add(username: Account, more: object = {}) {
      const profile = { name: username, host: "127.0.0.1", port: lab.port, username, role: "dev", auth: { type: "password" } };
      const saved = store.upsert(null, { ...profile, ...more });
      if (!saved.ok) throw new Error(saved.error);
      return saved.host;
    },
  };
}
