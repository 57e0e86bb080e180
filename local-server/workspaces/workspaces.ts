import { randomBytes, randomUUID } from "node:crypto";
import type { RpcStub } from "capnweb";
import type { BrimloMetadata, BrimloSummary, PresenceEntry, PresenceListener, WorkspaceRole } from "../../server-api/index.ts";
import type { Session } from "../accounts/sessions.ts";
import { Listeners, releaseCall } from "../listeners.ts";
import { PublicError, WorkspaceAccessError } from "../public-error.ts";
import type { Store } from "../store.ts";
import { createSharing } from "./sharing.ts";

type Row = {
  id: string;
  account_id: string;
  title: string;
  pinned: number;
  created: number;
  last_active: number;
  /** In US dollars. Null if no provider has reported a cost. */
  cost: number | null;
  owner_name: string;
  owner_username: string | null;
  /** Null for the owner. */
  role: WorkspaceRole | null;
  default_app: number | null;
  private: number;
};
/** Whether the person has proved access to all connections whose data the role shows in the workspace. */
type Proven = (accountId: string, id: string, role: WorkspaceRole) => boolean;
/** Whether something applies to this person in this workspace. */
export type Concerns = (id: string, accountId: string) => boolean;
/** A person who has the workspace open, with the number of their subscriptions. */
type Present = { entry: PresenceEntry; listening: number };
type MetadataListener = RpcStub<(metadata: BrimloMetadata | null) => void>;

const DAY = 24 * 60 * 60_000;
/** SQL: all workspaces that an account can access, with its role. */
const REACHED = `select workspaces.id, workspaces.account_id, title, workspaces.created, last_active, used, workspaces.cost,
    accounts.name as owner_name, accounts.username as owner_username, private_workspaces.workspace_id is not null as private,
    members.role, coalesce(members.pinned, workspaces.pinned) as pinned,
    (select min(id) from brimlos where workspace_id = workspaces.id and chat_id is null) as default_app
  from workspaces join accounts on accounts.id = workspaces.account_id
  left join members on members.workspace_id = workspaces.id and members.account_id = ?1 and workspaces.account_id <> ?1
  left join private_workspaces on private_workspaces.workspace_id = workspaces.id
  where (workspaces.account_id = ?1 or (members.role is not null and private_workspaces.workspace_id is null))`;

const summary = (row: Row): BrimloSummary => ({
  id: row.id,
  title: row.title,
  pinned: row.pinned === 1,
  lastActive: new Date(row.last_active),
  created: new Date(row.created),
  ...(row.cost !== null && { totalCost: row.cost }),
  ...(row.role && {
    role: row.role,
    owner: { id: row.account_id, name: row.owner_name, ...(row.owner_username && { username: row.owner_username }) },
  }),
});
const metadata = (row: Row): BrimloMetadata => ({
  ...summary(row),
  role: row.role ?? "build",
  ...(row.private && { sharingProhibited: true }),
  ...(row.default_app !== null && { defaultBrimloId: row.default_app }),
});

export type Workspaces = ReturnType<typeof createWorkspaces>;

/**
 * Cloud workspaces. An unused workspace isn't listed, and is deleted after a day. `endWork` stops agents of people who may no longer build.
 */
export function createWorkspaces(store: Store, endWork: (concerns: Concerns) => void, proven: Proven) {
  store.define(`create table if not exists workspaces (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    title text not null default '',
    pinned integer not null default 0,
    used integer not null default 0,
    created integer not null,
    last_active integer not null
  )`);
  store.addColumn("workspaces", "cost", "real");
  store.define("create table if not exists removed_workspaces (id text primary key)");
  const sharing = createSharing(store, rolesChanged);
  store.define(`create table if not exists dismissed_workspaces (
    workspace_id text not null references workspaces(id) on delete cascade,
    account_id text not null references accounts(id) on delete cascade,
    primary key (workspace_id, account_id)
  )`);
  /** Open workspaces of each person, with the role at the time of opening. */
  const visits = new Map<string, { stop: AbortController; access: WorkspaceRole | null }>();
  const followers = new Map<string, { accountId: string; listeners: Listeners<MetadataListener> }[]>();
  const present = new Map<string, { people: Map<string, Present>; listeners: Listeners<RpcStub<PresenceListener>> }>();

  /**
   * The workspace as the account may access it. A builder has only the role "use" until access to the workspace's connections is proved.
   */
  function reach(accountId: string, id: unknown): Row | undefined {
    const row = store.get<Row>(`${REACHED} and workspaces.id = ?2`, accountId, String(id));
    return row?.role === "build" && !proven(accountId, row.id, "build") ? { ...row, role: "use" } : row;
  }
  /** The account's role. Null without access, or if access to the apps' connections must still be proved. */
  function accessOf(accountId: string, id: string): WorkspaceRole | null {
    const row = reach(accountId, id);
    return row && proven(accountId, id, "use") ? (row.role ?? "build") : null;
  }
  function find(accountId: string, id: unknown): Row {
    const row = reach(accountId, id);
    if (row) return row;
    if (store.get("select id from workspaces where id = ?", String(id)))
      throw new WorkspaceAccessError("You don’t have access to this workspace.", "WORKSPACE_ACCESS_DENIED");
    throw new WorkspaceAccessError("This workspace doesn’t exist, or it was deleted.", "WORKSPACE_NOT_FOUND");
  }
  /** Sends the current metadata to all subscribed pages. */
  function changed(id: string) {
    for (const { accountId, listeners } of followers.get(id) ?? []) {
      const row = reach(accountId, id);
      if (row) listeners.tell((listener) => releaseCall(listener(metadata(row))));
    }
  }

  /** Sends the current metadata to the person's pages, or null if they must open the workspace again, and ends their subscriptions. */
  function endVisit(id: string, accountId: string, row: Row | undefined) {
    const listeners = followers.get(id)?.find((follower) => follower.accountId === accountId)?.listeners;
    listeners?.tell((listener) => releaseCall(listener(row ? metadata(row) : null)));
    visits.get(`${id}/${accountId}`)?.stop.abort(new PublicError("Your access to this workspace has changed."));
    visits.delete(`${id}/${accountId}`);
  }
  /** Called after these people's roles have changed or ended. */
  function rolesChanged(id: string, accountIds: string[]) {
    for (const accountId of accountIds) {
      const row = reach(accountId, id);
      endVisit(id, accountId, row);
      if (!row || row.role === "use") endWork((where, person) => where === id && person === accountId);
    }
    // Other people's pages may show the list of collaborators.
    changed(id);
  }

  /** Deletes a workspace. Its files must be removed afterwards: `withFiles` lists them until `filesRemoved` is called. */
  function remove(id: string) {
    store.together(() => {
      store.run("delete from workspaces where id = ?", id);
      store.replace("removed_workspaces", { id });
    });
  }

  return {
    sharing,
    changed,
    remove,
    /** Ids of deleted workspaces that may still have files, for example because the server was killed before it removed them. */
    withFiles: () => store.all<{ id: string }>("select id from removed_workspaces").map(({ id }) => id),
    filesRemoved: (id: string) => void store.run("delete from removed_workspaces where id = ?", id),
    /**
     * Checks everyone's role again. People whose role has changed must reopen the workspace, and agents stop if their person may no longer
     * build.
     */
    review() {
      endWork((id, accountId) => accessOf(accountId, id) !== "build");
      for (const [key, { access }] of visits) {
        const [id, accountId] = key.split("/") as [string, string];
        if (accessOf(accountId, id) !== access) endVisit(id, accountId, undefined);
      }
    },
    /** A session whose signal also aborts when the person's role in the workspace changes. */
    visit(session: Session, id: string): Session {
      const key = `${id}/${session.accountId}`;
      const visit = visits.get(key) ?? { stop: new AbortController(), access: accessOf(session.accountId, id) };
      visits.set(key, visit);
      return { ...session, signal: AbortSignal.any([session.signal, visit.stop.signal]) };
    },
    create(accountId: string): string {
      const id = randomBytes(32).toString("hex");
      const now = Date.now();
      store.insert("workspaces", { id, account_id: accountId, created: now, last_active: now });
      return id;
    },
    admits: (accountId: string, id: string): boolean => reach(accountId, id) !== undefined,
    /** Whether the person may build, and has proved access to the workspace's connections. */
    mayBuild: (accountId: string, id: string): boolean => accessOf(accountId, id) === "build",
    /** Whether the person was invited to build, even if they must still prove access to the workspace's connections. */
    invitesToBuild(accountId: string, id: string): boolean {
      const row = store.get<Row>(`${REACHED} and workspaces.id = ?2`, accountId, id);
      return row !== undefined && row.role !== "use";
    },
    describe: (accountId: string, id: unknown): BrimloMetadata => metadata(find(accountId, id)),
    /** Opens a workspace, optionally with a share link's key. Returns its id. Adds a dismissed workspace to the person's list again. */
    open(accountId: string, id: unknown, shareKey?: unknown): string {
      const workspace = store.get<{ account_id: string }>("select account_id from workspaces where id = ?", String(id));
      if (shareKey && workspace && workspace.account_id !== accountId) {
        if (!sharing.join(accountId, String(id), shareKey) && !reach(accountId, id))
          throw new WorkspaceAccessError("Invalid or expired share key", "WORKSPACE_ACCESS_DENIED");
      }
      const found = find(accountId, id);
      store.run("delete from dismissed_workspaces where workspace_id = ? and account_id = ?", found.id, accountId);
      return found.id;
    },
    /** Invites a person, and adds the workspace to their list again if they had dismissed it. */
    invite(by: string, id: string, accountId: string, role: unknown) {
      const collaborator = sharing.invite(by, id, accountId, role);
      store.run("delete from dismissed_workspaces where workspace_id = ? and account_id = ?", id, accountId);
      return collaborator;
    },
    dismiss(accountId: string, id: unknown) {
      const { id: known, role } = find(accountId, id);
      if (!role) throw new PublicError("This workspace is your own. Delete it instead.");
      store.run("insert or ignore into dismissed_workspaces (workspace_id, account_id) values (?, ?)", known, accountId);
    },
    list(accountId: string): BrimloSummary[] {
      const listed = `${REACHED} and used = 1
        and workspaces.id not in (select workspace_id from dismissed_workspaces where account_id = ?1) order by last_active desc`;
      return store.all<Row>(listed, accountId).map(summary);
    },
    follow({ accountId, signal }: Session, id: string, listener: MetadataListener) {
      const known = followers.get(id) ?? [];
      followers.set(id, known);
      const entry = known.find((follower) => follower.accountId === accountId) ?? { accountId, listeners: new Listeners() };
      if (!known.includes(entry)) known.push(entry);
      return entry.listeners.add(listener, signal, (newcomer) => releaseCall(newcomer(metadata(find(accountId, id)))));
    },
    /** Marks a person as present as long as they are subscribed. Each session counts once. */
    attend({ accountId, key, signal }: Session, id: string, name: string, listener: RpcStub<PresenceListener>) {
      const room = present.get(id) ?? { people: new Map<string, Present>(), listeners: new Listeners() };
      present.set(id, room);
      const role = find(accountId, id).role ?? "build";
      const here = room.people.get(key) ?? { entry: { key: randomUUID(), user: { id: accountId, name }, role }, listening: 0 };
      if (!here.listening++) {
        room.listeners.tell((other) => releaseCall(other.add(here.entry)));
        room.people.set(key, here);
      }
      const leave = () => {
        if (--here.listening) return;
        room.people.delete(key);
        room.listeners.tell((other) => releaseCall(other.remove(here.entry.key)));
      };
      const greet = (newcomer: typeof listener) =>
        releaseCall(newcomer.init([...room.people.values()].map(({ entry }) => entry)));
      return room.listeners.add(listener, signal, greet, leave);
    },

    rename(accountId: string, id: string, title: unknown) {
      find(accountId, id);
      store.run("update workspaces set title = ?, used = 1 where id = ?", String(title).trim().slice(0, 200), id);
      changed(id);
    },
    pin(accountId: string, id: string, pinned: unknown) {
      const { role } = find(accountId, id);
      const value = pinned === true ? 1 : 0;
      if (role) store.run("update members set pinned = ? where workspace_id = ? and account_id = ?", value, id, accountId);
      else store.run("update workspaces set pinned = ? where id = ?", value, id);
      changed(id);
    },
    /** The ids of the account's own workspaces. */
    ownedBy: (accountId: string) =>
      store.all<{ id: string }>("select id from workspaces where account_id = ?", accountId).map(({ id }) => id),
    /** Updates the workspace's last activity. Sets the title if it has none. */
    touch(id: string, time: number, title: string) {
      store.run(
        "update workspaces set used = 1, last_active = ?, title = case title when '' then ? else title end where id = ?",
        time,
        title,
        id,
      );
      changed(id);
    },
    /** Names the workspace after its first app, if it still has the first chat's title. A title chosen by the person stays. */
    nameAfter(id: string, made: string) {
      const wish =
        "select title from chats where workspace_id = ?2 and (select count(*) from brimlos where workspace_id = ?2) = 1 order by id limit 1";
      if (store.run(`update workspaces set title = ?1 where id = ?2 and title = (${wish})`, made, id)) changed(id);
    },
    /** Adds the cost of an answer in US dollars. The total also includes chats that were deleted later. */
    addCost(id: string, cost: number) {
      store.run("update workspaces set cost = coalesce(cost, 0) + ? where id = ?", cost, id);
    },
    /** Updates the last activity, at most once a minute. */
    worked(id: string) {
      const sql = "update workspaces set last_active = ?1 where id = ?2 and last_active < ?1 - 60000";
      if (store.run(sql, Date.now(), id)) changed(id);
    },
    /** Deletes workspaces that weren't used within a day. */
    dropUnused() {
      const rows = store.all<{ id: string }>("select id from workspaces where used = 0 and created < ?", Date.now() - DAY);
      for (const { id } of rows) remove(id);
    },
  };
}
