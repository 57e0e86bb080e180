/** Gives the person's servers their place in the application: files in the data folder, and windows that ask. */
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
  questions: Pick<Questions, "inOrder" | "askOneAtATime">;
  engine: Pick<LocalEngine, "feed">;
  /** The bridge scripts of the windows that ask. */
  preloads: { details: string; password: string };
};

/** What the person's SSH config says about a name, read afresh; null when they have none. */
function sshConfig() {
  const blocks = readSshConfig();
  const user = userInfo().username;
  return blocks.length ? (name: string) => resolveSshConfig(blocks, name, { user }) : null;
}

/** A server that is gone holds up nobody who removes it. */
const END_COPY_MS = 8_000;
const GONE = { ok: false as const, error: "That server is no longer in the list." };
const isSameAccount = (one: ServerRecord, other: ServerRecord) =>
  one.host === other.host && one.port === other.port && one.username === other.username;
const isSameSignIn = (one: ServerRecord, other: ServerRecord) => JSON.stringify(one.auth) === JSON.stringify(other.auth);

/** Makes the one list of servers of the application, and the one connection to each. */
export function setUpServers({ windows, questions, engine, preloads }: Collaborators) {
  const { inOrder, askOneAtATime } = questions;
  const note = createNote(askOneAtATime);
  const file = (name: string) => join(app.getPath("userData"), name);
  const vault = createPasswordVault({ file: file("remote-passwords.json"), safeStorage, what: "the saved passwords" });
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
    isNamedByPerson: createMentionedServers(engine.feed),
  });

  let made: Connections | null = null;
  const audit = new AuditLog(file("remote-activity.jsonl"), { secretsFor: (id) => sessions.secretsFor(id) });

  /** The connections. The SSH library comes with the first, so that nobody waits for it when the application starts. */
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
  /** The same for who only asks about them now and then: nothing is loaded before a connection is needed. */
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

  /** The form in which the studio sees a server: with nothing secret in it. */
  function serverView(server: ServerRecord): ServerView {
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

  /** Ends the web server of a staging copy, where nobody has to be asked for a password and the server answers in time. */
  async function endCopy(id: string) {
    const server = store.get(id);
    if (!server || !staging.get(id)) return;
    // For a call that was stopped no window opens any more.
    const ended = runToolCall(AbortSignal.abort(), () => staging.stop(server));
    await Promise.race([ended, pause(END_COPY_MS, null, { ref: false })]);
  }

  const terminals = new ServerTerminals({ store, connections, audit, confirmProduction: confirmProductionTerminal });

  return {
    terminals,
    tunnels,
    staging,
    /** For whoever works on the servers. */
    store,
    audit,
    connections,
    sessions,
    context,
    sshConfig,
    askAboutRemote,

    /** For the agent, which may have made the address up: only GitHub's own pages open. */
    openPullRequestPage: (url: unknown) => void (isGithubPage(url) && openExternal(url)),

    list: () => store.list().map(serverView),
    settings: settings.read,
    setSettings: settings.write,

    save(id: string | null, profile: unknown): Result<{ host: ServerView }> {
      const before = id ? store.get(id) : null;
      const saved = store.upsert(id, profile);
      if (!saved.ok) return saved;
      const { host } = saved;
      const isSame = before !== null && isSameAccount(before, host);
      // What runs on a server goes on when only its name or its folder changed.
      if (before && !(isSame && isSameSignIn(before, host))) made?.close(host.id);
      // A password belongs to one account of one server.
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
      // What was found on one machine says nothing about another.
      if (before && before.host !== host.host) context.delete(host.id);
      return { ok: true, host: serverView(host) };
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

    /** Signs in for the person and says as whom, or in one sentence what is wrong. */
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

    /** Saves a private key that was pasted into a message; `message` is the rest of it and may say which server it is for. */
    async saveKey(key: unknown, message: unknown): Promise<Result<{ alias: string }>> {
      const { saveKeyFromMessage } = await import("./keys/key-store.ts");
      const about = typeof message === "string" ? wordsAroundKey(message) : "";
      return savePastedKey({
        async save(details) {
          const saved = await saveKeyFromMessage({ key, message, details, store, audit, bindings, sshConfig });
          if (saved.ok) {
            // What signed in before serves until the key has done so itself.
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
