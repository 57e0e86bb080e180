/** Creates the services for the person's servers, with their files in the data folder and their prompt windows. */
import { userInfo } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { app, type BaseWindow, dialog, safeStorage } from "electron";
import type { Result, ServerView } from "../bridge/records.ts";
import { createPasswordVault } from "../common/password-vault.ts";
import type { LocalEngine } from "../engine/set-up.ts";
import type { Questions } from "../questions/set-up.ts";
import { runToolCall } from "../tools/call-context.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { AuditLog } from "./audit-log.ts";
import { HostStore } from "./hosts.ts";
import { wordsAroundKey } from "./keys/match-key-server.ts";
import { savePastedKey } from "./keys/save-pasted-key.ts";
import { configKeyOwners, KeyBindings, savedKeyFiles, savedKeysFor } from "./keys/saved-keys.ts";
import { createMentionedServers } from "./mentioned-servers.ts";
import { askPassword } from "./prompts/password.ts";
import { askServerDetails } from "./prompts/server-details.ts";
import { createRemoteSettings } from "./remote-settings.ts";
import { ServerContext } from "./server-context.ts";
import { isAgentUsable, type ServerRecord } from "./server-profile.ts";
import { createServerQuestions } from "./server-questions.ts";
import { createServerSecrets } from "./server-secrets.ts";
import { ServerTerminals } from "./server-terminals.ts";
import { isGithubPage } from "./site-address.ts";
import type { Connections } from "./ssh/connections.ts";
import { readSshConfig, resolveSshConfig } from "./ssh/ssh-config.ts";
import { sshDir } from "./ssh/ssh-home.ts";
import { createTunnels } from "./ssh/tunnels.ts";
import { createStaging } from "./staging/staging.ts";
import { createNote, createReplacedNews } from "./staging/staging-actions.ts";
import { StagingStore } from "./staging/staging-store.ts";

type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow">;
  questions: Pick<Questions, "inOrder" | "askOneAtATime" | "taskNow">;
  engine: Pick<LocalEngine, "feed">;
  /** Preload scripts of the prompt windows. */
  preloads: { details: string; password: string };
};

/** Returns a function that resolves a host name or alias with the person's SSH config, read again each time. Null without a config. */
function sshConfig() {
  const blocks = readSshConfig();
  const user = userInfo().username;
  return blocks.length ? (name: string) => resolveSshConfig(blocks, name, { user }) : null;
}

/** Timeout in ms for stopping a staging copy: an unreachable server must not block its removal from the list. */
const END_COPY_MS = 8_000;
const GONE = { ok: false as const, error: "That server is no longer in the list." };
const isSameAccount = (one: ServerRecord, other: ServerRecord) =>
  one.host === other.host && one.port === other.port && one.username === other.username;
const isSameSignIn = (one: ServerRecord, other: ServerRecord) => JSON.stringify(one.auth) === JSON.stringify(other.auth);

/** Creates the server list, with one shared SSH connection per server. */
export function setUpServers({ windows, questions, engine, preloads }: Collaborators) {
  const { inOrder, askOneAtATime } = questions;
  const note = createNote(askOneAtATime);
  const file = (name: string) => join(app.getPath("userData"), name);
  const vault = createPasswordVault({ file: file("remote-passwords.json"), safeStorage, what: "the passwords of your servers" });
  const store = new HostStore(file("remote-hosts.json"), (id) => vault.delete(id));
  const bindings = new KeyBindings(file("remote-key-bindings.json"));
  const settings = createRemoteSettings(file("remote-settings.json"));
  const secrets = createServerSecrets({
    vault,
    inOrder,
    ask: (server, question) =>
      askPassword(server, { ...question, parent: windows.agentStudioWindow(), preload: preloads.password }),
  });
  const { askAboutRemote, confirmServerIdentity, confirmProductionTerminal } = createServerQuestions({
    askOneAtATime,
    settings,
    isNamedByPerson: createMentionedServers(engine.feed, questions.taskNow),
  });

  let made: Connections | null = null;
  const audit = new AuditLog(file("remote-activity.jsonl"), { secretsFor: (id) => sessions.secretsFor(id) });

  /** Loads the SSH library with the first connection, to keep application start fast. */
  async function connections(): Promise<Connections> {
    const { Connections } = await import("./ssh/connections.ts");
    made ??= new Connections({
      store,
      confirmNewHostKey: confirmServerIdentity,
      getPassword: secrets.getServerPassword,
      forgetPassword: secrets.forgetServerPassword,
      getPassphrase: secrets.getKeyPassphrase,
      forgetPassphrase: secrets.forgetKeyPassphrase,
      hasSavedPassword: ({ id }) => vault.has(id),
      savedKeys: (server) =>
        savedKeysFor(server, {
          files: savedKeyFiles(),
          hosts: store.list(),
          bindings: bindings.list(),
          configOwners: configKeyOwners(),
        }),
      rememberKey: (keyPath, server) => bindings.record(keyPath, server),
    });
    return made;
  }

  const context = new ServerContext(file("remote-context.json"));
  /** Access to the connections that loads the SSH library only when a connection is opened. */
  const sessions = {
    get: async (id: string, options?: { user?: boolean }) => (await connections()).get(id, options),
    isConnected: (id: string) => made?.isConnected(id) ?? false,
    secretsFor: (id: string) => made?.secretsFor(id) ?? [],
    renew: (id: string) => made?.renew(id),
    hold: (id: string) => made?.hold(id) ?? (() => {}),
  };
  const tunnels = createTunnels({ connections: sessions });
  const staging = createStaging({
    store: new StagingStore(file("remote-staging.json")),
    connections: sessions,
    tunnels,
    approve: (id, folder) => void store.approveWorkspace(id, folder),
    ask: askAboutRemote,
    tellReplaced: createReplacedNews(audit, note),
    working: engine.feed.turns.working,
  });

  /** The server record as sent to the studio, without secrets. */
  function remoteHostView(server: ServerRecord): ServerView {
    const staged = staging.last(server.id);
    const saved = staged?.lastDeploy ? `${staged.lastDeploy.backup}.tar` : null;
    const ended = Boolean(staged?.ended);
    return {
      ...server,
      agentUsable: isAgentUsable(server),
      connected: sessions.isConnected(server.id),
      passwordSaved: vault.has(server.id),
      staging:
        staged && (!ended || saved)
          ? { liveDir: (ended && staged.lastDeploy?.site.liveDir) || staged.liveDir, saved, ended }
          : null,
    };
  }

  /** Stops the web server of a staging copy, if this needs no password prompt and the server responds in time. */
  async function endCopy(id: string) {
    const server = store.get(id);
    if (!server || !staging.get(id)) return;
    // The aborted signal prevents password prompts.
    const ended = runToolCall(AbortSignal.abort(), () => staging.stop(server));
    await Promise.race([ended, pause(END_COPY_MS, null, { ref: false })]);
  }

  const terminals = new ServerTerminals({ store, connections, audit, confirmProduction: confirmProductionTerminal });

  return {
    terminals,
    tunnels,
    staging,
    /** Used by the agent's tools for servers. */
    store,
    audit,
    connections,
    sessions,
    context,
    sshConfig,
    askAboutRemote,

    /** Opens only github.com pages, because the URL comes from the agent. */
    openPullRequestPage: (url: unknown) => void (isGithubPage(url) && openExternal(url)),

    list: () => store.list().map(remoteHostView),
    settings: settings.read,
    setSettings: settings.write,

    save(id: string | null, profile: unknown): Result<{ host: ServerView }> {
      const before = id ? store.get(id) : null;
      const saved = store.upsert(id, profile);
      if (!saved.ok) return saved;
      const { host } = saved;
      const isSame = before !== null && isSameAccount(before, host);
      // Close the connection only if the address or sign-in changed, not the name or folder.
      if (before && !(isSame && isSameSignIn(before, host))) made?.close(host.id);
      // The saved password is for the previous account.
      if (before && !isSame) {
        vault.delete(host.id);
        const staged = staging.get(host.id);
        staging.forget(host.id);
        if (staged) {
          note(
            `Staging is off for ${host.name}`,
            `Its address or user changed. The staging copy of ${staged.liveDir}, with whatever in it is not live, stays on ${before.username}@${before.host}. Changes on ${host.name} are no longer kept from its live site by that copy.`,
            "warning",
          );
        }
      }
      // The cached findings are from the previous machine.
      if (before && before.host !== host.host) context.delete(host.id);
      return { ok: true, host: remoteHostView(host) };
    },

    async remove(id: string): Promise<{ ok: boolean }> {
      await endCopy(id);
      made?.close(id);
      const ok = store.remove(id);
      if (ok) {
        context.delete(id);
        tunnels.closeAll(id);
        staging.forget(id);
      }
      return { ok };
    },

    forgetPassword(id: string): { ok: boolean } {
      made?.close(id);
      return { ok: vault.delete(id) };
    },

    /** Tests the connection. Returns the signed-in user, or an error for the person. */
    async test(id: string) {
      const server = store.get(id);
      if (!server) return { ...GONE, keyRefused: false };
      try {
        const session = await (await connections()).get(id, { user: true });
        const { testServer } = await import("./ssh/test-server.ts");
        const { exitCode, user, system, error } = await testServer(session, server.username);
        audit.write({ kind: "test", host: server, exitCode });
        const found = { user, system, fingerprint: session.fingerprint ?? "" };
        return error === undefined ? { ok: true as const, ...found } : { ok: false as const, ...found, error, keyRefused: false };
      } catch (error) {
        const { message, keyRefused = false } = error as Error & { keyRefused?: boolean };
        return { ok: false as const, error: message, keyRefused };
      }
    },

    async pickKey(window: BaseWindow): Promise<string | null> {
      const { canceled, filePaths } = await dialog.showOpenDialog(window, {
        title: "Choose the private key for this server",
        defaultPath: sshDir(),
        properties: ["openFile", "showHiddenFiles"],
      });
      return canceled ? null : (filePaths[0] ?? null);
    },

    /** Saves a private key that was pasted into a message. `message`: the rest of the message, which may name the server. */
    async saveKey(key: unknown, message: unknown): Promise<Result<{ alias: string }>> {
      const { saveKeyFromMessage } = await import("./keys/key-store.ts");
      const about = typeof message === "string" ? wordsAroundKey(message) : "";
      return savePastedKey({
        async save(details) {
          const saved = await saveKeyFromMessage({ key, message, details, store, audit, bindings, sshConfig });
          if (saved.ok) {
            // The existing connection stays in use until the new key has worked.
            made?.renew(saved.hostId);
            secrets.forgetRefusal(saved.hostId);
          }
          return saved;
        },
        askDetails: (hint, error) =>
          inOrder(() => askServerDetails({ hint, error, about, parent: windows.agentStudioWindow(), preload: preloads.details })),
      });
    },

    closeAll() {
      terminals.closeAll();
      made?.closeAll();
    },
  };
}

export type Servers = ReturnType<typeof setUpServers>;
