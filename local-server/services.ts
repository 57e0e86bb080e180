import { join } from "node:path";
import { createAccounts } from "./accounts.ts";
import { createAgentRuns } from "./agent-runs.ts";
import { createAgents } from "./agents.ts";
import { createAi, testModelUrl } from "./ai.ts";
import { createAppChecks } from "./apps/app-checks.ts";
import { createAppData } from "./apps/app-data.ts";
import { createApps } from "./apps/apps.ts";
import { createBrimlos } from "./apps/brimlos.ts";
import { createCode } from "./apps/code.ts";
import { createCodeStore } from "./apps/code-store.ts";
import { createAppProcesses } from "./apps/process.ts";
import { createAppTools } from "./apps/tools.ts";
import { createAttachments } from "./attachments.ts";
import { createChatAgent } from "./chat-agent.ts";
import { createChats } from "./chats.ts";
import { createConnections } from "./connections.ts";
import { createOutsideLogin } from "./outside-login.ts";
import { createSettings } from "./settings.ts";
import { openStore } from "./store.ts";
import { createWorkspaces } from "./workspaces.ts";

type Options = { dataDir: string; ownUrl: string; admins: string[]; openrouterKey: string | null };
export type Services = ReturnType<typeof createServices>;

/** Everything the server can do, on one data folder. */
export function createServices({ dataDir, ownUrl, admins, openrouterKey }: Options) {
  const settings = createSettings(dataDir);
  const store = openStore(dataDir);
  const accounts = createAccounts(store, settings, ownUrl);
  const ai = createAi({ openrouterKey, testUrl: testModelUrl(process.env.VELMO_TEST_MODEL_URL), settings });
  const workspaces = createWorkspaces(store);
  const attachments = createAttachments(store, dataDir);
  const brimlos = createBrimlos(store);
  const codeStore = createCodeStore(store);
  const chats = createChats(store, attachments, codeStore);
  const code = createCode(store, codeStore, brimlos, chats);
  const processes = createAppProcesses(join(dataDir, "app-host"));
  const data = createAppData(join(dataDir, "apps"));
  const apps = createApps({ processes, data, code, codeStore, brimlos, chats });
  for (const id of workspaces.dropUnused()) {
    attachments.discardAll(id);
    data.drop(id);
  }
  const runs = createAgentRuns(store);
  const appChecks = createAppChecks(chats);
  const tools = createAppTools({ apps, appChecks, brimlos, code });
  const agent = createChatAgent({ ai, chats, codeStore, attachments, runs, tools, saveDraft: code.finalizeDraft });
  return {
    dataDir,
    logoFile: join(dataDir, "site-logo.png"),
    ownUrl,
    /** The user names that get the administration panel. */
    admins: new Set(admins.map((name) => name.toLowerCase())),
    settings,
    store,
    accounts,
    outsideLogin: createOutsideLogin(accounts, settings, ownUrl),
    ai,
    agents: createAgents(store),
    connections: createConnections(store, ownUrl),
    workspaces,
    attachments,
    chats,
    brimlos,
    code,
    apps,
    appChecks,
    runs,
    agent,
    /** Ends the answers being written and the apps, then closes the database. */
    async close() {
      await agent.stopAll();
      await apps.running.endAll();
      store.close();
    },
  };
}
