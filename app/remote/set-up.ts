/** Gives the person's servers their place in the application: files in the data folder, and windows that ask. */
import { userInfo } from "node:os";
import { join } from "node:path";
import { app } from "electron";
import type { ServerView } from "../bridge/records.ts";
import type { Questions } from "../questions/set-up.ts";
import type { Windows } from "../window/main-window.ts";
import { AuditLog } from "./audit-log.ts";
import { HostStore } from "./hosts.ts";
import { askServerDetails } from "./prompts/server-details.ts";
import { savePastedKey } from "./save-pasted-key.ts";
import { KeyBindings } from "./saved-keys.ts";
import { isAgentUsable, type ServerRecord } from "./server-profile.ts";
import { readSshConfig, resolveSshConfig } from "./ssh-config.ts";
import { wordsAroundKey } from "./whose-key.ts";

type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow">;
  inOrder: Questions["inOrder"];
  /** The bridge script of the server-details window. */
  detailsPreload: string;
};

/** What the person's SSH config says about a name, read afresh; null when they have none. */
function sshConfig() {
  const blocks = readSshConfig();
  const user = userInfo().username;
  return blocks.length ? (name: string) => resolveSshConfig(blocks, name, { user }) : null;
}

/** The form in which the studio sees a server. Nothing connects to servers yet, and no password is kept. */
const serverView = (server: ServerRecord): ServerView => ({
  ...server,
  agentUsable: isAgentUsable(server),
  connected: false,
  passwordSaved: false,
});

/** Makes the one list of servers of the application. */
export function setUpServers({ windows, inOrder, detailsPreload }: Collaborators) {
  const file = (name: string) => join(app.getPath("userData"), name);
  const store = new HostStore(file("remote-hosts.json"));
  const audit = new AuditLog(file("remote-activity.jsonl"));
  const bindings = new KeyBindings(file("remote-key-bindings.json"));

  return {
    list: () => store.list().map(serverView),
    activity: () => audit.recent(),
    /** Saves a private key that was pasted into a message; `message` is the rest of it and may say which server it is for. */
    async saveKey(key: unknown, message: unknown) {
      // Key formats come with the SSH library, which nobody should wait for when the application starts.
      const { saveKeyFromMessage } = await import("./key-store.ts");
      const about = typeof message === "string" ? wordsAroundKey(message) : "";
      return savePastedKey({
        save: (details) => saveKeyFromMessage({ key, message, details, store, audit, bindings, sshConfig }),
        askDetails: (hint, error) =>
          inOrder(() => askServerDetails({ hint, error, about, parent: windows.agentStudioWindow(), preload: detailsPreload })),
      });
    },
  };
}

export type Servers = ReturnType<typeof setUpServers>;
