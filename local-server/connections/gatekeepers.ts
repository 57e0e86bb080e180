import { randomUUID } from "node:crypto";
import { RpcTarget } from "capnweb";
import type {
  AgentSpawnerOptions,
  Gatekeeper,
  GatekeeperCreationSpec,
  GatekeeperDescription,
  ObserverNeed,
} from "../../server-api/index.ts";
import type { Ai } from "../models/ai.ts";
import { askModel } from "../models/model-stream.ts";
import { PublicError } from "../public-error.ts";
import { type Ability, type Caller, type Input, type OutsideEvent, partsOf, text } from "../simulated-services/service.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { Actions } from "./actions.ts";
import type { Connections } from "./connections.ts";

type Made =
  | { type: "gatekeeper"; vendorId: string; connectionId: string }
  | { type: "ambient"; vendorId: string }
  | { type: "aiModel"; modelId: string }
  | ({ type: "agentSpawner" } & AgentSpawnerOptions);
type Row = { id: string; workspace_id: string; account_id: string; title: string; url: string; made: string };
export type Gatekeepers = ReturnType<typeof createGatekeepers>;
/** A connection as the agent sees it. */
export type Usable = {
  id: string;
  title: string;
  url: string;
  abilities: Record<string, Ability>;
  events: Record<string, OutsideEvent>;
};

type Collaborators = {
  store: Store;
  workspaces: Workspaces;
  connections: Connections;
  actions: Actions;
  ai: Ai;
  /** Called before a connection is used. `chatId` is the chat that can show the data, or null for an accepted app. */
  used: (row: { workspaceId: string; gatekeeperId: string }, chatId: number | null, byAgent: boolean) => void;
  reserve: ReserveStorage;
  /** The account that gave the app this connection. Undefined if that isn't recorded. */
  connectionAuthor: (app: AppCaller, id: string) => string | undefined;
  /** The chat in which an app's actions ask for approval. */
  chatFor: (app: AppCaller) => number;
  /** Starts a chat with a message. `prepare` is called with the chat's id before the model answers. Resolves with the id. */
  startChat: (
    caller: Caller,
    message: string,
    modelId: string | null,
    spawnerName: string,
    prepare: (chatId: number) => void,
  ) => Promise<number>;
};

type AppCaller = { workspaceId: string; brimloId: number; chatId: number | null; title: string; forTrial?: true };

const APP_PATIENCE = 10 * 60_000;
const MAX_NAME = 200;
const BINDING_NAME = /^[A-Za-z_]\w{0,99}$/;

/** The connections of each workspace. Agents and apps reach external services only through them. */
export function createGatekeepers(collaborators: Collaborators) {
  const { store, workspaces, connections, actions, ai, used, reserve, connectionAuthor, chatFor, startChat } = collaborators;
  store.define(`
    create table if not exists gatekeepers (
      id text primary key,
      workspace_id text not null references workspaces(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      title text not null,
      url text not null,
      made text not null,
      created integer not null
    );
    create table if not exists spawned_chats (
      workspace_id text not null references workspaces(id) on delete cascade,
      chat_id integer not null,
      env text not null,
      primary key (workspace_id, chat_id)
    )`);

  function add(workspaceId: string, accountId: string, { title, url }: GatekeeperDescription, made: Made): Row {
    const row: Row = {
      id: randomUUID(),
      workspace_id: workspaceId,
      account_id: accountId,
      title: title.slice(0, MAX_NAME),
      url,
      made: JSON.stringify(made),
    };
    // Ambient connections are short, and agents add them without being asked.
    reserve(workspaceId, row.url.length + row.made.length, { mayExceed: made.type === "ambient" });
    store.insert("gatekeepers", { ...row, created: Date.now() });
    return row;
  }
  const rowsOf = (workspaceId: string) =>
    store.all<Row>("select * from gatekeepers where workspace_id = ? order by created", workspaceId);
  const rowOf = (workspaceId: string, id: unknown) => rowsOf(workspaceId).find((row) => row.id === id);
  const madeOf = (row: Row) => JSON.parse(row.made) as Made;
  const lend = (row: Row): Gatekeeper => new GatekeeperTarget(row.id, { title: row.title, url: row.url }, specOf(madeOf(row)));

  /** The workspace's connections. Adds those to the account's services that need no sign-in, if they are missing. */
  function withAmbient(workspaceId: string, accountId: string): Row[] {
    const rows = rowsOf(workspaceId);
    for (const { vendor } of connections.ambient(accountId)) {
      const known = rows.some((row) => {
        const made = madeOf(row);
        return made.type === "ambient" && made.vendorId === vendor.id && row.account_id === accountId;
      });
      if (known) continue;
      const url = vendor.supportedResources[0]?.urlPattern ?? "";
      const made = { type: "ambient", vendorId: vendor.id } as const;
      rows.push(add(workspaceId, accountId, { title: vendor.description.displayName, url }, made));
    }
    return rows;
  }

  /** The connections and apps given to a chat that an agent or app started. Null for other chats. */
  function givenTo(workspaceId: string, chatId: number): AgentSpawnerOptions["env"] | null {
    const sql = "select env from spawned_chats where workspace_id = ? and chat_id = ?";
    const spawned = store.get<{ env: string }>(sql, workspaceId, chatId);
    return spawned ? JSON.parse(spawned.env) : null;
  }

  function abilitiesOf(row: Row): Record<string, Ability> {
    const made = madeOf(row);
    if (made.type === "aiModel") return { ask: askAbility(ai, made.modelId) };
    if (made.type !== "agentSpawner") return connections.serviceOf(made.vendorId)?.abilities(row.url) ?? {};
    return {
      start: {
        description: "Starts a conversation of its own with this text, and doesn’t wait for its end.",
        parameters: { prompt: text("What the agent there is to do, in whole sentences.") },
        required: ["prompt"],
        async run({ caller }, { prompt }) {
          const said = String(prompt ?? "").trim();
          if (!said) throw new PublicError("Say what the agent is to do.");
          const { workspaceId } = caller;
          const chat = await startChat(caller, said, made.modelId, made.displayName, (chatId) => {
            store.run(
              "insert or replace into spawned_chats (workspace_id, chat_id, env) values (?, ?, ?)",
              workspaceId,
              chatId,
              JSON.stringify(made.env),
            );
          });
          return { chat };
        },
      },
    };
  }

  function abilityOf(row: Row, method: string): Ability | undefined {
    const abilities = abilitiesOf(row);
    return Object.hasOwn(abilities, method) ? abilities[method] : undefined;
  }

  function eventsOf(row: Row): Record<string, OutsideEvent> {
    const made = madeOf(row);
    return ("vendorId" in made && connections.serviceOf(made.vendorId)?.events?.(row.url)) || {};
  }

  /**
   * Checks on every call that the connection's account is still connected and has access. Returns the id of the connected account. Models,
   * agents and scheduled tasks work for the caller; for an app, that is the person who gave it the connection.
   */
  function connectionOf(row: Row, callerId = row.account_id): string {
    if (!rowOf(row.workspace_id, row.id)) throw new PublicError(`“${row.title}” was taken out of this workspace.`);
    const made = madeOf(row);
    if (!workspaces.admits(made.type === "gatekeeper" ? row.account_id : callerId, row.workspace_id))
      throw new PublicError(
        `“${row.title}” belongs to somebody who is no longer in this workspace. Somebody else has to connect it again.`,
      );
    if (made.type === "ambient") {
      const added = connections.ambient(callerId).find(({ vendor }) => vendor.id === made.vendorId);
      if (added) return added.connectionId;
      throw new PublicError(`“${row.title}” was disconnected. It works again once the person adds it under Connectors.`);
    }
    if (made.type !== "gatekeeper") return "";
    if (connections.reach(row.account_id, made.connectionId, row.url)) return made.connectionId;
    throw new PublicError(
      connections.has(row.account_id, made.connectionId)
        ? `“${row.title}” can’t be reached: its account has to sign in again, or may no longer reach it. Whoever connected it can repair that under Connectors.`
        : `“${row.title}” can’t be reached: its account was disconnected. The resource has to be connected to this workspace anew.`,
    );
  }

  function problemOf(row: Row): string | null {
    try {
      connectionOf(row);
      return null;
    } catch (error) {
      if (error instanceof PublicError) return error.message;
      throw error;
    }
  }
  /** A broken connection to the same resource. Reconnecting reuses its id, which apps and agents know. */
  const lostOne = (workspaceId: string, vendorId: string, url: string) =>
    rowsOf(workspaceId).find((row) => {
      const made = madeOf(row);
      return made.type === "gatekeeper" && made.vendorId === vendorId && row.url === url && problemOf(row) !== null;
    });
  /** Deletes the connection's auto-approval rules. */
  function askAboutEverything(workspaceId: string, id: string) {
    for (const { gatekeeperId, tag } of actions.approvedKinds(workspaceId))
      if (gatekeeperId === id) actions.askAboutKind(workspaceId, id, tag);
  }

  return {
    askAboutEverything,
    /** Creates a connection to a URL. Returns null if the account is disconnected or has no access to the URL. */
    create(workspaceId: string, accountId: string, connectionId: unknown, url: string): Gatekeeper | null {
      const reached = connections.reach(accountId, connectionId, url);
      if (!reached) return null;
      const { vendor, resource } = reached;
      if (!connections.mayConnect(vendor.id, resource.urlPattern))
        throw new PublicError(`${vendor.description.displayName}: ${resource.title} can’t be connected here any more.`);
      const id = String(connectionId);
      const title =
        connections.serviceOf(vendor.id)?.titleOf?.(id, url) ?? `${resource.title} ${partsOf(url).at(-1) ?? ""}`.trim();
      if (connections.isPrivate(url)) {
        // The workspace can't be shared any more, which a collaborator must not decide.
        if (workspaces.sharing.ownerOf(workspaceId) !== accountId)
          throw new PublicError("Only the workspace’s owner can connect private data.");
        workspaces.sharing.makePrivate(workspaceId);
        workspaces.changed(workspaceId);
      }
      const made: Made = { type: "gatekeeper", vendorId: vendor.id, connectionId: id };
      // Idempotent: a retry, for example after a lost response, returns the same connection.
      const known = rowsOf(workspaceId).find(
        (row) => row.account_id === accountId && row.url === url && row.made === JSON.stringify(made),
      );
      if (known) return lend(known);
      const lost = lostOne(workspaceId, vendor.id, url);
      if (!lost) return lend(add(workspaceId, accountId, { title, url }, made));
      store.run("update gatekeepers set account_id = ?, made = ? where id = ?", accountId, JSON.stringify(made), lost.id);
      // Auto-approval rules for another person's account don't apply to the new one.
      if (lost.account_id !== accountId) askAboutEverything(workspaceId, lost.id);
      return lend(lost);
    },
    createForModel(workspaceId: string, accountId: string, modelId: unknown): Gatekeeper | null {
      const model = ai.modelsOf(accountId).find(({ id }) => id === modelId);
      if (!model) return null;
      return lend(add(workspaceId, accountId, { title: model.name, url: "" }, { type: "aiModel", modelId: model.id }));
    },
    createSpawner(workspaceId: string, accountId: string, options: AgentSpawnerOptions): Gatekeeper | null {
      const displayName = String(options?.displayName ?? "").trim();
      const modelId = options?.modelId ?? null;
      const env = Object.entries(options?.env ?? {});
      if (!displayName || (modelId !== null && !ai.modelsOf(accountId).some(({ id }) => id === modelId))) return null;
      if (env.some(([name]) => !BINDING_NAME.test(name)))
        throw new PublicError("A binding’s name is a word of letters, digits and “_”.");
      const made = { type: "agentSpawner", displayName, modelId, env: Object.fromEntries(env) } as const;
      return lend(add(workspaceId, accountId, { title: displayName, url: "" }, made));
    },
    /** Removes a connection. Allowed for the workspace's owner and for the person who created it. */
    remove(workspaceId: string, accountId: string, id: unknown) {
      const row = rowOf(workspaceId, id);
      if (!row) throw new PublicError("That connection isn’t one of this workspace.");
      if (row.account_id !== accountId && workspaces.describe(accountId, workspaceId).owner)
        throw new PublicError("Only the workspace’s owner and whoever made a connection can take it out.");
      store.run("delete from gatekeepers where id = ?", row.id);
      askAboutEverything(workspaceId, row.id);
    },
    /** The id of the account's connection to a service without a sign-in. Null if the account doesn't have the service. */
    broughtBy: (workspaceId: string, accountId: string, vendorId: string): string | null =>
      withAmbient(workspaceId, accountId).find((row) => {
        const made = madeOf(row);
        return made.type === "ambient" && made.vendorId === vendorId && row.account_id === accountId;
      })?.id ?? null,
    /** Ids of the connections that stop working when this person leaves the workspace. */
    madeBy: (workspaceId: string, accountId: string): string[] =>
      rowsOf(workspaceId).flatMap((row) => (row.account_id === accountId ? [row.id] : [])),
    has: (workspaceId: string, id: unknown): boolean => rowOf(workspaceId, id) !== undefined,
    /** A connection by its id. Null if the workspace has none. */
    find(workspaceId: string, id: unknown) {
      const row = rowOf(workspaceId, id);
      if (!row) return null;
      const made = madeOf(row);
      return {
        title: row.title,
        url: row.url,
        type: made.type,
        modelId: "modelId" in made ? made.modelId : null,
        vendorId: "vendorId" in made ? made.vendorId : "",
        urlPattern: "vendorId" in made ? connections.patternOf(made.vendorId, row.url) : undefined,
        events: eventsOf(row),
        /** The id of the connected account, or null if it has no access now. */
        reachedThrough(): string | null {
          try {
            return connectionOf(row);
          } catch {
            return null;
          }
        },
        /** Why the connection doesn't work now, or null. */
        problem: () => problemOf(row),
        lend: () => lend(row),
      };
    },
    /** The connections that need an account with access to the resource, with the person whose account they use. */
    observed: (workspaceId: string): (ObserverNeed & { lender: string })[] =>
      rowsOf(workspaceId).flatMap((row) => {
        const made = madeOf(row);
        if (made.type !== "gatekeeper" || connections.isPublic(made.vendorId, row.url)) return [];
        const { id: gatekeeperId, title: resourceTitle, url: resourceUrl, account_id: lender } = row;
        return [{ gatekeeperId, vendorId: made.vendorId, resourceTitle, resourceUrl, lender }];
      }),

    /** The connections that an agent may use in this chat. A chat that was started by an agent or app has only those given to it. */
    usable({ workspaceId, chatId, accountId }: Pick<Caller, "workspaceId" | "chatId" | "accountId">): Usable[] {
      const rows = withAmbient(workspaceId, accountId).filter(
        (row) => row.account_id === accountId || madeOf(row).type !== "ambient",
      );
      const shown = (row: Row, title = row.title) => ({
        id: row.id,
        title,
        url: row.url,
        abilities: abilitiesOf(row),
        events: eventsOf(row),
      });
      const given = givenTo(workspaceId, chatId);
      if (!given) return rows.map((row) => shown(row));
      return Object.entries(given).flatMap(([name, target]) => {
        const row = rows.find(({ id }) => id === target);
        return row ? [shown(row, name)] : [];
      });
    },

    /** All kinds of actions that change something, for auto-approval rules. */
    kindsOfChange: (workspaceId: string) =>
      rowsOf(workspaceId).flatMap((row) => {
        const made = madeOf(row);
        return Object.entries(abilitiesOf(row)).flatMap(([tag, { changes, kind = tag }]) =>
          changes
            ? [
                {
                  gatekeeperId: row.id,
                  resourceTitle: row.title,
                  ...("vendorId" in made && { vendorId: made.vendorId }),
                  actionKind: { tag, label: kind },
                },
              ]
            : [],
        );
      }),

    /** Calls a method of a connection. Changes to an external service wait for approval. */
    async call(
      caller: Caller,
      id: string,
      method: string,
      input: Input,
      seenIn: number | null = caller.chatId,
    ): Promise<unknown> {
      const row = rowOf(caller.workspaceId, id);
      const ability = row && abilityOf(row, method);
      if (!row || !ability) throw new PublicError(`This connection can’t “${method}”.`);
      const missing = ability.required?.find((name) => input[name] === undefined || input[name] === null);
      if (missing) throw new PublicError(`“${method}” needs “${missing}”.`);
      connectionOf(row, caller.accountId);
      // Requests for approval and started chats are stored. Without a limit, an app could fill the disk with them.
      if (!ability.reads) reserve(row.workspace_id, JSON.stringify(input).length, { mayExceed: true });
      used({ workspaceId: row.workspace_id, gatekeeperId: row.id }, seenIn, caller.author.type === "agent");
      // `used` may have stopped the turn, because its person hasn't proved access to this resource.
      if (caller.signal.aborted) throw new PublicError("Stopped.");
      const run = (approvedBy = caller.accountId) =>
        ability.run({ connectionId: connectionOf(row, caller.accountId), url: row.url, caller, approvedBy }, input);
      const needsOwnRule = madeOf(row).type === "ambient";
      const wish = { caller, gatekeeper: { id: row.id, title: row.title, url: row.url }, run, needsOwnRule };
      const change = ability.changes?.(input);
      if (change) {
        const actionKind = { tag: method, label: ability.kind ?? method };
        return actions.ask({
          ...wish,
          description: { ...change, actionKind, autoApprovable: true, awaitDecision: true },
        });
      }
      const result = await run();
      // Don't log reads of apps: they read on every page view.
      if (ability.reads && caller.author.type === "agent")
        actions.noteReading({ ...wish, description: { title: `Read ${row.title}` } });
      return result;
    },
    /** Calls a method of a connection for an app. Changes are approved in the chat that edits the app, otherwise in the newest chat. */
    async callForApp(app: AppCaller, id: string, method: string, input: unknown): Promise<unknown> {
      const { workspaceId } = app;
      const row = rowOf(workspaceId, id);
      if (!row) throw new PublicError("This connection is gone. Ask for it to be made again.");
      // A trial run's changes to the app are discarded afterwards. Changes to an external service couldn't be undone.
      const ability = abilityOf(row, method);
      if (app.forTrial && ability && !ability.reads)
        throw new PublicError(`“${method}” isn’t done while the app is being tried out.`);
      const accountId = madeOf(row).type === "gatekeeper" ? row.account_id : connectionAuthor(app, id);
      if (!accountId)
        throw new PublicError(
          `Somebody else has changed this app since it was given “${row.title}”. Take that out of the app and connect it again.`,
        );
      const caller: Caller = {
        accountId,
        workspaceId,
        // A getter, because it creates a chat if the workspace has none: only when an approval is needed.
        get chatId() {
          return app.chatId ?? chatFor(app);
        },
        author: { type: "brimlo", id: String(app.brimloId), name: app.title },
        signal: AbortSignal.timeout(APP_PATIENCE),
      };
      return this.call(caller, id, method, typeof input === "object" && input ? (input as Input) : {}, app.chatId);
    },
    /** Ids of the apps that an agent may use in this chat. Null means all. */
    appsFor(workspaceId: string, chatId: number): ReadonlySet<number> | null {
      const given = givenTo(workspaceId, chatId);
      return given && new Set(Object.values(given).filter((target) => typeof target === "number"));
    },
  };
}

const ROLES = ["system", "user", "assistant"] as const;

function askAbility(ai: Ai, modelId: string): Ability {
  return {
    description: "Lets the model answer, and gives its text.",
    parameters: {
      prompt: text("Everything that the model needs to know: it sees nothing else."),
      messages: {
        type: "array",
        description: "In place of a prompt, a conversation so far: { role: “system”, “user” or “assistant”, content }",
      },
    },
    async run({ caller }, { prompt, messages }) {
      const conversation = Array.isArray(messages) ? messages : [{ role: "user", content: prompt }];
      const asked = conversation.map(({ role, content }) => ({
        role: ROLES.find((known) => known === role) ?? "user",
        content: String(content ?? ""),
      }));
      if (!asked.some(({ content }) => content.trim())) throw new PublicError("Say what the model is to answer.");
      const { said } = await askModel(ai, caller.accountId, { model: modelId, messages: asked }, caller.signal);
      return said;
    },
  };
}

const specOf = (made: Made): GatekeeperCreationSpec =>
  "vendorId" in made ? { type: made.type, vendorId: made.vendorId } : { type: made.type };

/** The RPC object of a connection for pages. */
class GatekeeperTarget extends RpcTarget implements Gatekeeper {
  #id: string;
  #description: GatekeeperDescription;
  #spec: GatekeeperCreationSpec;
  constructor(id: string, description: GatekeeperDescription, spec: GatekeeperCreationSpec) {
    super();
    this.#id = id;
    this.#description = description;
    this.#spec = spec;
  }
  getId() {
    return this.#id;
  }
  describe() {
    return this.#description;
  }
  getCreationSpec() {
    return this.#spec;
  }
}
