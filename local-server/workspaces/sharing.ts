import { randomBytes, randomUUID } from "node:crypto";
import { sha256 } from "../../app/common/sha256.ts";
import type { Collaborator, Dependent, SharedWorkspace, ShareLink, WorkspaceRole } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";

/** One way of access: an invitation by `giver`, or a share link. Valid only as long as the giver may build in the workspace. */
type Grant = { account_id: string; role: WorkspaceRole; link_id: string | null; giver: string };
type Roles = Map<string, WorkspaceRole>;
/** Called with the people whose role has changed or ended. */
type Told = (workspaceId: string, accountIds: string[]) => void;

const nameOf = (note: unknown) => (typeof note === "string" && note.trim().slice(0, 200)) || null;
function checked(role: unknown): WorkspaceRole {
  if (role !== "build" && role !== "use") throw new PublicError("There is no such role.");
  return role;
}

/** Computes everyone's role by following the grants from the owner. */
function rolesFrom(owner: string, grants: Grant[]): Roles {
  const roles: Roles = new Map([[owner, "build"]]);
  const builders = [owner];
  for (const builder of builders) {
    for (const { giver, account_id: id, role } of grants) {
      if (giver !== builder || roles.get(id) === "build") continue;
      roles.set(id, role);
      if (role === "build") builders.push(id);
    }
  }
  roles.delete(owner);
  return roles;
}

/** The grants without the person's invitations. Without invitations, removes the grants by link. */
function withoutPerson(grants: Grant[], id: string): Grant[] {
  const invited = grants.some((grant) => grant.account_id === id && !grant.link_id);
  return grants.filter((grant) => grant.account_id !== id || (invited && grant.link_id !== null));
}

/** Collaborators and share links of workspaces. Stores only hashes of the links' keys. */
export function createSharing(store: Store, told: Told) {
  // `members` is derived from `access_grants`, for faster queries. `chat_copies` is filled by `chats/shared-chats.ts`. It is defined here
  // because its links end with their creator's access, like share links.
  store.define(`
    create table if not exists share_links (
      id text primary key,
      workspace_id text not null references workspaces(id) on delete cascade,
      role text not null,
      note text,
      key text not null unique,
      created_by text not null,
      created integer not null
    );
    create table if not exists further_link_keys (
      key text primary key,
      link_id text not null references share_links(id) on delete cascade
    );
    create table if not exists shut_links (
      link_id text not null references share_links(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      primary key (link_id, account_id)
    );
    create table if not exists access_grants (
      workspace_id text not null references workspaces(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      role text not null,
      link_id text references share_links(id) on delete cascade,
      giver text
    );
    create index if not exists access_grants_of_workspace on access_grants (workspace_id);
    create table if not exists members (
      workspace_id text not null references workspaces(id) on delete cascade,
      account_id text not null references accounts(id) on delete cascade,
      role text not null,
      pinned integer not null default 0,
      primary key (workspace_id, account_id)
    );
    create table if not exists private_workspaces (
      workspace_id text primary key references workspaces(id) on delete cascade
    );
    create table if not exists chat_copies (
      token text primary key,
      workspace_id text not null,
      chat_id integer not null,
      shared integer not null,
      copy text not null,
      unique (workspace_id, chat_id),
      foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
    )`);
  store.addColumn("chat_copies", "created_by", "text references accounts(id) on delete cascade");

  const ownerOf = (workspaceId: string) =>
    store.get<{ account_id: string }>("select account_id from workspaces where id = ?", workspaceId)!.account_id;
  const grantsOf = (workspaceId: string) =>
    store.all<Grant>(
      `select account_id, access_grants.role, link_id, coalesce(share_links.created_by, giver) as giver
       from access_grants left join share_links on share_links.id = link_id
       where access_grants.workspace_id = ? order by access_grants.rowid`,
      workspaceId,
    );
  const membersOf = (workspaceId: string): Roles =>
    new Map(
      store
        .all<{ account_id: string; role: WorkspaceRole }>(
          "select account_id, role from members where workspace_id = ?",
          workspaceId,
        )
        .map(({ account_id, role }) => [account_id, role]),
    );
  const isPrivate = (workspaceId: string) =>
    store.get("select 1 from private_workspaces where workspace_id = ?", workspaceId) !== undefined;

  function profileOf(id: string) {
    const { name, username } = store.get<{ name: string; username: string | null }>(
      "select name, username from accounts where id = ?",
      id,
    )!;
    return { id, name, ...(username && { username }) };
  }

  /** Changes grants or links in a transaction, updates all roles, and notifies people whose role changed. */
  function change<Result>(workspaceId: string, work: () => Result): Result {
    const before = membersOf(workspaceId);
    const owner = ownerOf(workspaceId);
    let roles: Roles = new Map();
    const result = store.together(() => {
      const done = work();
      const grants = grantsOf(workspaceId);
      roles = rolesFrom(owner, grants);
      const gives = (id: string) => id === owner || roles.get(id) === "build";
      // Delete links and invitations of people who may no longer share. Otherwise they would become valid again if those people return.
      for (const { id, created_by } of store.all<{ id: string; created_by: string }>(
        "select id, created_by from share_links where workspace_id = ?",
        workspaceId,
      )) {
        if (!gives(created_by)) store.run("delete from share_links where id = ?", id);
      }
      for (const { token, created_by } of store.all<{ token: string; created_by: string }>(
        "select token, created_by from chat_copies where workspace_id = ?",
        workspaceId,
      )) {
        if (!gives(created_by)) store.run("delete from chat_copies where token = ?", token);
      }
      for (const { giver, link_id } of grants) {
        if (!link_id && !gives(giver))
          store.run("delete from access_grants where workspace_id = ? and giver = ?", workspaceId, giver);
      }
      for (const id of before.keys()) {
        if (!roles.has(id)) store.run("delete from members where workspace_id = ? and account_id = ?", workspaceId, id);
      }
      for (const [id, role] of roles) {
        store.run(
          `insert into members (workspace_id, account_id, role) values (?, ?, ?)
           on conflict (workspace_id, account_id) do update set role = excluded.role`,
          workspaceId,
          id,
          role,
        );
      }
      return done;
    });
    const affected = [...new Set([...before.keys(), ...roles.keys()])].filter((id) => before.get(id) !== roles.get(id));
    if (affected.length) told(workspaceId, affected);
    return result;
  }

  function grant(workspaceId: string, accountId: string, role: WorkspaceRole, from: { linkId: string } | { giver: string }) {
    const [link, giver] = "linkId" in from ? [from.linkId, null] : [null, from.giver];
    const same = "workspace_id = ? and account_id = ? and link_id is ? and giver is ?";
    if (store.run(`update access_grants set role = ? where ${same}`, role, workspaceId, accountId, link, giver)) return;
    store.insert("access_grants", { workspace_id: workspaceId, account_id: accountId, role, link_id: link, giver });
  }

  function linkOf(workspaceId: string, linkId: unknown) {
    const link = store.get<{ id: string }>(
      "select id from share_links where workspace_id = ? and id = ?",
      workspaceId,
      String(linkId),
    );
    if (!link) throw new PublicError("This share link no longer exists.");
    return link.id;
  }
  const linksOf = (workspaceId: string) =>
    store.all<{ id: string }>("select id from share_links where workspace_id = ?", workspaceId).map(({ id }) => id);
  function blockLinks(accountId: string, linkIds: string[]) {
    for (const id of linkIds) store.run("insert or ignore into shut_links (link_id, account_id) values (?, ?)", id, accountId);
  }
  function mayShare(workspaceId: string) {
    if (isPrivate(workspaceId)) throw new PublicError("This workspace can’t be shared.");
  }

  /** The people who would lose access if only these grants remained. */
  function lostWith(workspaceId: string, remaining: Grant[]): string[] {
    const roles = rolesFrom(ownerOf(workspaceId), remaining);
    return [...membersOf(workspaceId).keys()].filter((id) => !roles.has(id));
  }
  const dependents = (ids: string[]): Dependent[] => ids.map((id) => ({ profile: profileOf(id) }));

  /**
   * Removes all grants except `remaining`. Of the people who lose access, those in `keepIds` get a new invitation. The others can't rejoin
   * by the same links.
   */
  function reduce(workspaceId: string, by: string, remaining: Grant[], keepIds: unknown, removed?: string): string[] {
    const before = membersOf(workspaceId);
    const lost = lostWith(workspaceId, remaining);
    const kept = lost.filter((id) => id !== removed && Array.isArray(keepIds) && keepIds.includes(id));
    const owner = ownerOf(workspaceId);
    // A person who loses the right to share by this change can't be the giver. Use the owner.
    const giver = rolesFrom(owner, remaining).get(by) === "build" ? by : owner;
    const gone = grantsOf(workspaceId).filter(
      (grant) =>
        lost.includes(grant.account_id) ||
        !remaining.some(({ account_id, link_id }) => account_id === grant.account_id && link_id === grant.link_id),
    );
    for (const { account_id: id, link_id } of gone) {
      store.run("delete from access_grants where workspace_id = ? and account_id = ? and link_id is ?", workspaceId, id, link_id);
      if (link_id && !kept.includes(id)) blockLinks(id, [link_id]);
    }
    for (const id of kept) grant(workspaceId, id, before.get(id)!, { giver });
    return lost.filter((id) => !kept.includes(id));
  }

  /** Invites everyone again whose role would otherwise be lower than before. */
  function preserveAccess(workspaceId: string, before: Roles, after: Roles, giver: string) {
    for (const [id, had] of before) if (after.get(id) !== had) grant(workspaceId, id, had, { giver });
  }

  /** After an account was deleted, makes the workspace's owner the giver of its invitations. Its share links are deleted. */
  function standInForTheGone() {
    const left = store.all<{ id: string }>(
      `select workspace_id as id from share_links where created_by not in (select id from accounts)
       union select workspace_id from access_grants where giver not in (select id from accounts)`,
    );
    for (const { id } of left) {
      const owner = ownerOf(id);
      change(id, () => preserveAccess(id, membersOf(id), rolesFrom(owner, grantsOf(id)), owner));
    }
  }
  // Migration: older versions didn't do this when an account was deleted.
  standInForTheGone();

  return {
    ownerOf,
    isPrivate,
    /** Whether anybody but the owner can open the workspace, also with a share link that nobody has used yet. */
    isShared: (workspaceId: string) =>
      !isPrivate(workspaceId) && (membersOf(workspaceId).size > 0 || linksOf(workspaceId).length > 0),
    standInForTheGone,
    /** Marks the workspace as private: from now on, only the owner has access. */
    makePrivate(workspaceId: string) {
      if (!store.run("insert or ignore into private_workspaces (workspace_id) values (?)", workspaceId)) return;
      told(workspaceId, [...membersOf(workspaceId).keys()]);
    },

    people(workspaceId: string): Collaborator[] {
      const grants = grantsOf(workspaceId);
      const roles = membersOf(workspaceId);
      return [...new Set(grants.map((grant) => grant.account_id))].map((id) => ({
        profile: profileOf(id),
        role: roles.get(id),
        addedBy: grants
          .filter((grant) => grant.account_id === id)
          .map(({ link_id, giver }) =>
            link_id ? { type: "link", keyId: link_id } : { type: "user", sharer: profileOf(giver).name },
          ),
      }));
    },
    /** Invites a person. Never lowers an existing role. */
    invite(by: string, workspaceId: string, accountId: string, role: unknown): Collaborator {
      mayShare(workspaceId);
      if (accountId === ownerOf(workspaceId)) throw new PublicError("This person owns the workspace.");
      if (accountId === by) throw new PublicError("You already have access to this workspace.");
      const wanted = checked(role);
      const before = membersOf(workspaceId).get(accountId);
      change(workspaceId, () => {
        if (wanted === "build" || before !== "build") grant(workspaceId, accountId, wanted, { giver: by });
        // The invitation also unblocks the workspace's links for a person who was removed before.
        for (const id of before ? [] : linksOf(workspaceId))
          store.run("delete from shut_links where link_id = ? and account_id = ?", id, accountId);
      });
      return this.people(workspaceId).find(({ profile }) => profile.id === accountId)!;
    },
    /** Sets the person's role in all their grants. */
    setRole(by: string, workspaceId: string, accountId: unknown, wanted: unknown) {
      const id = String(accountId);
      const role = checked(wanted);
      const before = membersOf(workspaceId);
      if (id === by) throw new PublicError("Somebody else has to change your access.");
      if (!before.has(id)) throw new PublicError("This person no longer has access.");
      change(workspaceId, () => {
        const owner = ownerOf(workspaceId);
        const grants = grantsOf(workspaceId).map((grant) => (grant.account_id === id ? { ...grant, role } : grant));
        const after = rolesFrom(owner, grants);
        const giver = after.get(by) === "build" ? by : owner;
        store.run("update access_grants set role = ? where workspace_id = ? and account_id = ?", role, workspaceId, id);
        // People invited by this person keep their access.
        preserveAccess(workspaceId, new Map([...before].filter(([other]) => other !== id)), after, giver);
        if (role === "use") blockLinks(id, linksOf(workspaceId));
      });
    },
    lostWithout: (workspaceId: string, accountId: unknown): Dependent[] =>
      dependents(lostWith(workspaceId, withoutPerson(grantsOf(workspaceId), String(accountId)))),
    remove(by: string, workspaceId: string, accountId: unknown, keepIds: unknown): Dependent[] {
      const removed = String(accountId);
      if (!membersOf(workspaceId).has(removed)) throw new PublicError("This person no longer has access.");
      return change(workspaceId, () => {
        const lost = reduce(workspaceId, by, withoutPerson(grantsOf(workspaceId), removed), keepIds, removed);
        if (!lost.includes(removed)) return [];
        // Otherwise the person could rejoin by a link that they know.
        blockLinks(removed, linksOf(workspaceId));
        return dependents(lost);
      });
    },

    links: (workspaceId: string): ShareLink[] =>
      store
        .all<{ id: string; role: WorkspaceRole; note: string | null; created_by: string; created: number }>(
          "select id, role, note, created_by, created from share_links where workspace_id = ? order by created desc",
          workspaceId,
        )
        .map(({ id, role, note, created_by, created }) => ({
          linkId: id,
          role,
          ...(note && { note }),
          createdBy: { name: profileOf(created_by).name },
          created: new Date(created),
        })),
    createLink(by: string, workspaceId: string, role: unknown, note: unknown) {
      mayShare(workspaceId);
      const linkId = randomUUID();
      const key = randomBytes(24).toString("base64url");
      store.insert("share_links", {
        id: linkId,
        workspace_id: workspaceId,
        role: checked(role),
        note: nameOf(note),
        key: sha256(String(key)),
        created_by: by,
        created: Date.now(),
      });
      return { key, linkId };
    },
    newKey(workspaceId: string, linkId: unknown) {
      mayShare(workspaceId);
      const key = randomBytes(24).toString("base64url");
      store.run("insert into further_link_keys (key, link_id) values (?, ?)", sha256(String(key)), linkOf(workspaceId, linkId));
      return { key };
    },
    renameLink(workspaceId: string, linkId: unknown, note: unknown) {
      store.run("update share_links set note = ? where id = ?", nameOf(note), linkOf(workspaceId, linkId));
    },
    lostWithoutLink(workspaceId: string, linkId: unknown): Dependent[] {
      const id = linkOf(workspaceId, linkId);
      return dependents(
        lostWith(
          workspaceId,
          grantsOf(workspaceId).filter((grant) => grant.link_id !== id),
        ),
      );
    },
    revokeLink(by: string, workspaceId: string, linkId: unknown, keepIds: unknown) {
      const id = linkOf(workspaceId, linkId);
      change(workspaceId, () => {
        const remaining = grantsOf(workspaceId).filter((grant) => grant.link_id !== id);
        reduce(workspaceId, by, remaining, keepIds);
        store.run("delete from share_links where id = ?", id);
      });
    },
    /** The title and owner of the workspace behind a share link. Null if the link is invalid. */
    describeLink(workspaceId: string, key: string): SharedWorkspace | null {
      const found = store.get<SharedWorkspace>(
        `select workspaces.title, accounts.name as sharedBy
         from share_links join workspaces on workspaces.id = workspace_id join accounts on accounts.id = created_by
         where workspace_id = ?1 and (key = ?2 or share_links.id in (select link_id from further_link_keys where key = ?2))`,
        workspaceId,
        sha256(key),
      );
      return found && !isPrivate(workspaceId) ? found : null;
    },
    /** Grants access by a share link's key. Returns whether the key is valid for the account. */
    join(accountId: string, workspaceId: string, key: unknown): boolean {
      const hash = sha256(String(key));
      const link = store.get<{ id: string; role: WorkspaceRole }>(
        `select id, role from share_links where workspace_id = ?1
         and (key = ?2 or id in (select link_id from further_link_keys where key = ?2))
         and id not in (select link_id from shut_links where account_id = ?3)`,
        workspaceId,
        hash,
        accountId,
      );
      if (!link || isPrivate(workspaceId)) return false;
      // A known link doesn't grant its role again: the person's role may have been changed since.
      const isKnown = grantsOf(workspaceId).some((grant) => grant.account_id === accountId && grant.link_id === link.id);
      if (!isKnown) change(workspaceId, () => grant(workspaceId, accountId, link.role, { linkId: link.id }));
      return true;
    },
  };
}
