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
/** A connection as an agent sees it. */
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
  /** Hears what is about to be used, and in which chat that can be seen; null for an accepted app. */
  used: (row: { workspaceId: string; gatekeeperId: string }, chatId: number | null, byAgent: boolean) => void;
  /** The chat in which an app asks for something by itself. */
  chatFor: (app: AppCaller) => number;
  /** Begins a chat with a message, and lets the model answer it once `prepare` has seen the chat. Gives the chat's number. */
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

/** The connections of each workspace: what its agents reach of the world outside, and nothing else. */
export function createGatekeepers({ store, workspaces, connections, actions, ai, used, chatFor, startChat }: Collaborators) {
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
    store.insert("gatekeepers", { ...row, created: Date.now() });
    return row;
  }
  const rowsOf = (workspaceId: string) =>
    store.all<Row>("select * from gatekeepers where workspace_id = ? order by created", workspaceId);
  const rowOf = (workspaceId: string, id: unknown) => rowsOf(workspaceId).find((row) => row.id === id);
  const madeOf = (row: Row) => JSON.parse(row.made) as Made;
  const lend = (row: Row): Gatekeeper => new GatekeeperTarget(row.id, { title: row.title, url: row.url }, specOf(madeOf(row)));

  /** What a person's account brings along is there without being made. */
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

  /** What a chat was given that a connection began; null for any other chat. */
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
   * The account behind a connection may have been disconnected, or reach less than before: that counts at every call. Models and
   * agents work at the cost of whoever calls, which for an app is the person who connected them.
   */
  function connectionOf(row: Row, callerId = row.account_id): string {
    if (!rowOf(row.workspace_id, row.id)) throw new PublicError(`“${row.title}” was taken out of this workspace.`);
    const made = madeOf(row);
    if (!workspaces.admits("vendorId" in made ? row.account_id : callerId, row.workspace_id))
      throw new PublicError(
        `“${row.title}” belongs to somebody who is no longer in this workspace. Somebody else has to connect it again.`,
      );
    if (made.type === "ambient") {
      const added = connections.ambient(row.account_id).find(({ vendor }) => vendor.id === made.vendorId);
      if (added) return added.connectionId;
      throw new PublicError(`“${row.title}” was disconnected. It works again once the person adds it under Connectors.`);
    }
    if (made.type !== "gatekeeper") return "";
    if (connections.reach(row.account_id, made.connectionId, row.url)) return made.connectionId;
    throw new PublicError(
      connections.has(row.account_id, made.connectionId)
        ? `“${row.title}” can’t be reached: its account has to sign in again, or may no longer reach it. Whoever connected it can mend that under Connectors.`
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
  /** A connection to the resource that can't be reached any more: apps and agents know it by its id. */
  const lostOne = (workspaceId: string, vendorId: string, url: string) =>
    rowsOf(workspaceId).find((row) => {
      const made = madeOf(row);
      return made.type === "gatekeeper" && made.vendorId === vendorId && row.url === url && problemOf(row) !== null;
    });
  /** Whatever was approved once for all times is asked about again. */
  function askAboutEverything(workspaceId: string, id: string) {
    for (const { gatekeeperId, tag } of actions.approvedKinds(workspaceId))
      if (gatekeeperId === id) actions.askAboutKind(workspaceId, id, tag);
  }

  return {
    askAboutEverything,
    /** Null when the account is gone or may not reach the address. */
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
        workspaces.sharing.makePrivate(workspaceId);
        workspaces.changed(workspaceId);
      }
      const made: Made = { type: "gatekeeper", vendorId: vendor.id, connectionId: id };
      // Asked for again, such as after an answer that got lost, it is the same one.
      const known = rowsOf(workspaceId).find(
        (row) => row.account_id === accountId && row.url === url && row.made === JSON.stringify(made),
      );
      if (known) return lend(known);
      const lost = lostOne(workspaceId, vendor.id, url);
      if (!lost) return lend(add(workspaceId, accountId, { title, url }, made));
      store.run("update gatekeepers set account_id = ?, made = ? where id = ?", accountId, JSON.stringify(made), lost.id);
      // What was approved for somebody else's account says nothing about this one.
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
    /** For the workspace's owner, and for whoever made the connection. */
    remove(workspaceId: string, accountId: string, id: unknown) {
      const row = rowOf(workspaceId, id);
      if (!row) throw new PublicError("That connection isn’t one of this workspace.");
      if (row.account_id !== accountId && workspaces.describe(accountId, workspaceId).owner)
        throw new PublicError("Only the workspace’s owner and whoever made a connection can take it out.");
      store.run("delete from gatekeepers where id = ?", row.id);
      askAboutEverything(workspaceId, row.id);
    },
    /** The connection that a person's account brings along; null where the person doesn't have it. */
    broughtBy: (workspaceId: string, accountId: string, vendorId: string): string | null =>
      withAmbient(workspaceId, accountId).find((row) => {
        const made = madeOf(row);
        return made.type === "ambient" && made.vendorId === vendorId && row.account_id === accountId;
      })?.id ?? null,
    /** The connections that apps lose with somebody's place in the workspace. */
    madeBy: (workspaceId: string, accountId: string): string[] =>
      rowsOf(workspaceId).flatMap((row) => (row.account_id === accountId ? [row.id] : [])),
    has: (workspaceId: string, id: unknown): boolean => rowOf(workspaceId, id) !== undefined,
    /** A connection by its id; null when the workspace has none. */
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
        /** The account at the outside service, or null when that doesn't reach it now. */
        reachedThrough(): string | null {
          try {
            return connectionOf(row);
          } catch {
            return null;
          }
        },
        /** Why it can't be reached now. */
        problem: () => problemOf(row),
        lend: () => lend(row),
      };
    },
    /** What the workspace reaches through somebody's sign-in, and whose that is. */
    observed: (workspaceId: string): (ObserverNeed & { lender: string })[] =>
      rowsOf(workspaceId).flatMap((row) => {
        const made = madeOf(row);
        if (made.type !== "gatekeeper" || connections.isPublic(made.vendorId, row.url)) return [];
        const { id: gatekeeperId, title: resourceTitle, url: resourceUrl, account_id: lender } = row;
        return [{ gatekeeperId, vendorId: made.vendorId, resourceTitle, resourceUrl, lender }];
      }),

    /** What an agent in this chat may use; one that was started by another, only what it was given. */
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

    /** Every kind of change that the connections of a workspace can make. */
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

    /** Lets a connection do something. What changes anything out there waits for a person. */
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
      used({ workspaceId: row.workspace_id, gatekeeperId: row.id }, seenIn, caller.author.type === "agent");
      // Whoever it works for may not be allowed to see this.
      if (caller.signal.aborted) throw new PublicError("Stopped.");
      const run = () => ability.run({ connectionId: connectionOf(row, caller.accountId), url: row.url, caller }, input);
      const wish = { caller, gatekeeper: { id: row.id, title: row.title, url: row.url }, run };
      const change = ability.changes?.(input);
      if (change) {
        const actionKind = { tag: method, label: ability.kind ?? method };
        return actions.ask({
          ...wish,
          description: { ...change, actionKind, autoApprovable: true, awaitDecision: true },
        });
      }
      const result = await run();
      // An app reads as often as it is looked at.
      if (ability.reads && caller.author.type === "agent")
        actions.noteReading({ ...wish, description: { title: `Read ${row.title}` } });
      return result;
    },
    /** The same for an app. What it wants to change is asked about in the chat that changes it, else in the newest one. */
    async callForApp(app: AppCaller, id: string, method: string, input: unknown): Promise<unknown> {
      const { workspaceId } = app;
      const row = rowOf(workspaceId, id);
      if (!row) throw new PublicError("This connection is gone. Ask for it to be made again.");
      // What an app does in a trial is gone with it; outside, nothing could be taken back.
      const ability = abilityOf(row, method);
      if (app.forTrial && ability && !ability.reads)
        throw new PublicError(`“${method}” isn’t done while the app is being tried out.`);
      const caller: Caller = {
        accountId: row.account_id,
        workspaceId,
        // A workspace without a chat gets one as soon as there is something to ask, and not before.
        get chatId() {
          return app.chatId ?? chatFor(app);
        },
        author: { type: "brimlo", id: String(app.brimloId), name: app.title },
        signal: AbortSignal.timeout(APP_PATIENCE),
      };
      return this.call(caller, id, method, typeof input === "object" && input ? (input as Input) : {}, app.chatId);
    },
    /** The apps that an agent in this chat may work with; null for all. */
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

/** A connection as a page holds it. */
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
