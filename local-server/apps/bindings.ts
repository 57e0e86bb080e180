/*
 * Keeps track of which connections an app may use and under which names. Each version of an app,
 * the accepted one (`chatId` is null) or a chat's, has its own map from name to connection id in
 * its connections file, where an empty id marks a connection that is still to be created. Changes
 * read that map, build a new one and store it through `write`, which edits either the chat's code
 * or the accepted document. Descriptions for blueprints are in a database table by app and name,
 * so chats share them and they aren't drafted. `bind` and `unbind` call `reconnected` once the
 * files are written.
 */
import type { BindingRecord, BlueprintAnnotation, BlueprintBinding, ChatAuthor, Gatekeeper } from "../../server-api/index.ts";
import type { Chats } from "../chats/chats.ts";
import type { Gatekeepers } from "../connections/gatekeepers.ts";
import { PublicError } from "../public-error.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import type { Store } from "../store.ts";
import { areConnectedTo, CONNECTIONS_FILE, connectionsIn, connectionsText, isConnectionName } from "./app-connections.ts";
import type { Branch } from "./app-data.ts";
import type { Apps } from "./apps.ts";
import type { Brimlos } from "./brimlos.ts";
import type { Code } from "./code.ts";
import type { CodeStore } from "./code-store.ts";
import { awaitedName, renamedModules } from "./connection-names.ts";
import { changeOf, writeText } from "./document.ts";

type Collaborators = {
  store: Store;
  apps: Apps;
  brimlos: Brimlos;
  chats: Chats;
  code: Code;
  codeStore: CodeStore;
  gatekeepers: Gatekeepers;
  /** Called when an app's connections have changed. */
  reconnected: (workspaceId: string) => void;
  reserve: ReserveStorage;
};

const MAX_SUGGESTED = 40;
const MAX_TEXT = 5_000;

/** Derives a name for the code from a title: "Spring launch plan" becomes SPRING_LAUNCH_PLAN. */
function suggestName(title: string, taken: Record<string, string>): string {
  // NFKD splits accents from their letters so that they can be dropped: "Café plan 2" becomes
  // CAFE_PLAN_2. Underscores are trimmed after the cut, since the cut itself can leave one at the
  // end.
  const words = title
    .normalize("NFKD")
    .replace(/\p{M}/gu, "")
    .toUpperCase()
    .replace(/[^A-Z\d]+/g, "_")
    .slice(0, MAX_SUGGESTED)
    .replace(/^_+|_+$/g, "");
  // An identifier can't start with a digit, so "3 plans" becomes _3_PLANS. A title without any
  // Latin letter or digit leaves nothing and gets the name CONNECTION.
  const stem = /^\d/.test(words) ? `_${words}` : words || "CONNECTION";
  let name = stem;
  // The number is added after the cut, so a name can be longer than `MAX_SUGGESTED`.
  for (let count = 2; name in taken; count++) name = `${stem}_${count}`;
  return name;
}

type Connection = ReturnType<Gatekeepers["find"]>;
/**
 * A connection that wasn't found, or one without a type of its own, counts as "gatekeeper".
 */
const templateType = (connection: Connection): BlueprintBinding["type"] => connection?.type ?? "gatekeeper";

export type Bindings = ReturnType<typeof createBindings>;

/**
 * Manages an app's connections: the names by which its code uses them, and their descriptions in blueprints. The names are stored in the
 * app's files, so those proposed in a chat are accepted and discarded with the chat's other changes.
 */
export function createBindings(collaborators: Collaborators) {
  const { store, apps, brimlos, chats, code, codeStore, gatekeepers, reconnected, reserve } = collaborators;
  // There is one row for each app and name, and it goes when the app is deleted. `awaited` holds a
  // blueprint's description as JSON, for a connection that came with a blueprint.
  store.define(`create table if not exists binding_annotations (
    brimlo_id integer not null references brimlos(id) on delete cascade,
    name text not null,
    title text not null,
    description text not null,
    suggest_value integer not null,
    awaited text,
    primary key (brimlo_id, name)
  )`);
  // The statement above leaves an existing table as it is, so a table without this column gets it
  // here.
  store.addColumn("binding_annotations", "awaited", "text");

  const connectionsOf = (branch: Branch) => connectionsIn(apps.filesOfBranch(branch));
  /** The accepted app, then the chat's version of it. */
  const versions = (branch: Branch): Branch[] => (branch.chatId === null ? [branch] : [{ ...branch, chatId: null }, branch]);

  /**
   * Writes files. `from` is the chat in which the person made the change, so that a change of the accepted app causes no conflict there.
   */
  function write(
    { workspaceId, brimloId, chatId }: Branch,
    author: ChatAuthor,
    from: number | null,
    files: Record<string, string>,
  ) {
    // `rename` relies on this: a version that neither lists nor reads the name yields no files.
    if (!Object.keys(files).length) return;
    // A chat's own change doesn't need `from`, which matters only for the accepted document below.
    if (chatId !== null) return void code.write({ workspaceId, chatId, author, accountId: author.id }, brimloId, files);
    const document = codeStore.branch(workspaceId, null);
    // All files are written within one `changeOf`, so they are stored as a single update, or not
    // at all if nothing changed.
    const update = changeOf(document, () => {
      for (const [name, text] of Object.entries(files)) writeText(document, brimloId, name, text);
    });
    if (update) code.edit(workspaceId, author.id, update, from);
  }

  function annotation(brimloId: number, name: string): BlueprintAnnotation | null {
    // The row has no chat, so a draft and an accepted connection of the same name share one
    // description.
    const row = store.get<{ title: string; description: string; suggest_value: number }>(
      "select * from binding_annotations where brimlo_id = ? and name = ?",
      brimloId,
      name,
    );
    return row ? { title: row.title, description: row.description, suggestValue: row.suggest_value === 1 } : null;
  }

  /** The blueprint's description of a connection that isn't bound yet. */
  function awaitedBinding(brimloId: number, name: string): BlueprintBinding {
    const row = store.get<{ awaited: string | null }>(
      "select awaited from binding_annotations where brimlo_id = ? and name = ?",
      brimloId,
      name,
    );
    // Without a blueprint's description the name serves as title. No `gatekeeperName` is given,
    // which `bind` takes to mean that any vendor fits.
    return row?.awaited ? JSON.parse(row.awaited) : { type: "gatekeeper", title: name, description: "" };
  }

  return {
    /** Titles of the accepted apps that use connections of this person. */
    appsThrough(workspaceId: string, accountId: string): string[] {
      const ending = gatekeepers.madeBy(workspaceId, accountId);
      if (!ending.length) return [];
      return brimlos.list(workspaceId).flatMap(({ id, title, chatId }) => {
        // An app with a `chatId` is only proposed. It counts as using nothing and so isn't listed.
        const used = chatId === undefined ? Object.values(connectionsOf({ workspaceId, brimloId: id, chatId: null })) : [];
        return used.some((connection) => ending.includes(connection)) ? [title] : [];
      });
    },
    list(branch: Branch): BindingRecord[] {
      const accepted = connectionsOf({ ...branch, chatId: null });
      return Object.entries(connectionsOf(branch)).map(([name, target]) => {
        // The person still has to create this connection, so the record is filled from what the
        // blueprint says about it.
        if (!target) {
          const awaited = awaitedBinding(branch.brimloId, name);
          return { name, resourceTitle: awaited.title || name, vendorId: awaited.gatekeeperName ?? "", target, awaited };
        }
        const connection = gatekeepers.find(branch.workspaceId, target);
        const problem = connection ? connection.problem() : "This connection was taken out of the workspace.";
        // `chatId` marks an entry that the chat added or pointed at another connection. The
        // address is included only together with a problem.
        return {
          name,
          resourceTitle: connection?.title ?? "Unavailable connection",
          vendorId: connection?.vendorId ?? "",
          target,
          ...(branch.chatId !== null && accepted[name] !== target && { chatId: branch.chatId }),
          ...(problem && { problem, ...(connection?.url && { resourceUrl: connection.url }) }),
        };
      });
    },
    /**
     * Renames a connection, also in the code that uses it, in all chats. A connection that exists only in this chat is renamed only there.
     */
    rename(branch: Branch, author: ChatAuthor, from: string, to: string) {
      if (!isConnectionName(to)) throw new PublicError("Name it with letters, digits and “_”, such as PLAN.");
      // This decides how far the change reaches: an accepted name is changed in the accepted app
      // and in the chats, a draft's name only in its own chat.
      const isAccepted = Object.hasOwn(connectionsOf({ ...branch, chatId: null }), from);
      if (!isAccepted && !Object.hasOwn(connectionsOf(branch), from))
        throw new PublicError("This app no longer has that connection.");
      const known = isAccepted ? apps.versions(branch.workspaceId, branch.brimloId) : [branch];
      // Names the chat in an error only if it isn't the one the person is working in. The accepted
      // app gets no addition.
      const place = ({ workspaceId, chatId }: Branch) => {
        const other = chatId !== branch.chatId && chats.list(workspaceId).find(({ id }) => id === chatId);
        return other ? ` in the chat “${other.title}”` : "";
      };
      // Both checks run over all versions before the first write, so a refusal leaves every
      // version as it was. `versions(branch)` adds the accepted app, so a draft can't take a name
      // in use there. Renaming to the same name is refused too.
      for (const version of [...versions(branch), ...known]) {
        if (to in connectionsOf(version)) throw new PublicError(`This app has another connection named ${to}${place(version)}.`);
      }
      // Code that passes `env` on as a whole can't be rewritten reliably. One such file in any
      // version stops the rename everywhere.
      for (const version of known) {
        const { unclear } = renamedModules(apps.filesOfBranch(version), from, to);
        if (unclear.length)
          throw new PublicError(
            `${unclear.join(", ")} may reach ${from}${place(version)} in a way that can’t be renamed here. Ask for the new name in a chat.`,
          );
      }
      for (const version of known) {
        const files = apps.filesOfBranch(version);
        const connections = connectionsIn(files);
        // Entries are replaced in place, so the connection keeps its position in the list.
        const renamed = Object.entries(connections).map(([name, id]) => [name === from ? to : name, id]);
        // Code and list go into one write, so a version never has code that reads a name its list
        // lacks. A chat that dropped the connection still gets its code changed, but no new list.
        write(version, author, branch.chatId, {
          ...renamedModules(files, from, to).changed,
          ...(Object.hasOwn(connections, from) && { [CONNECTIONS_FILE]: connectionsText(Object.fromEntries(renamed)) }),
        });
      }
      // `or replace` drops a description left under the new name, which would otherwise violate
      // the primary key.
      store.run("update or replace binding_annotations set name = ? where brimlo_id = ? and name = ?", to, branch.brimloId, from);
    },
    /** Removes a connection from the app, with its hooks. If only the chat has changed it, the accepted app keeps its own. */
    unbind(branch: Branch, author: ChatAuthor, name: string) {
      const { [name]: target } = connectionsOf(branch);
      const { [name]: accepted } = connectionsOf({ ...branch, chatId: null });
      // If the app has A and the chat B, the chat gets A back. If both have A, the name goes from
      // both. If only the chat has the name, it goes there. On the accepted app itself the two are
      // equal, so this is false.
      const isDraft = accepted !== target;
      for (const version of isDraft ? [branch] : versions(branch)) {
        const connections = connectionsOf(version);
        if (!Object.hasOwn(connections, name)) continue;
        const { [name]: _removed, ...others } = connections;
        const left = isDraft && accepted !== undefined ? { ...connections, [name]: accepted } : others;
        write(version, author, branch.chatId, { [CONNECTIONS_FILE]: connectionsText(left) });
      }
      // When the accepted app keeps the name, its description must stay, because the chat shares
      // it.
      if (!isDraft || accepted === undefined)
        store.run("delete from binding_annotations where brimlo_id = ? and name = ?", branch.brimloId, name);
      reconnected(branch.workspaceId);
      // Agents can still use the connection. Its auto-approval rules may have been meant for this app, so they end when no app uses it.
      const files = [...codeStore.accepted(branch.workspaceId).files, ...apps.filesOfBranch(branch)];
      // The files were read after the writes above, so the removed entry no longer counts. They
      // cover the workspace's accepted apps and this version.
      if (target && !areConnectedTo(target, files)) gatekeepers.askAboutEverything(branch.workspaceId, target);
    },
    // Chooses the name in this order: the one to replace, the single unfilled blueprint name that
    // fits, the name that the code reads without having it, and last one derived from the title.
    bind(branch: Branch, author: ChatAuthor, connectionId: string, inPlaceOf: string | null): string {
      const connection = gatekeepers.find(branch.workspaceId, connectionId);
      if (!connection) throw new PublicError("That connection isn’t one of this workspace.");
      const files = apps.filesOfBranch(branch);
      const known = connectionsIn(files);
      if (inPlaceOf !== null && !Object.hasOwn(known, inPlaceOf))
        throw new PublicError("This app no longer has that connection.");
      // The name that the app's blueprint expects, if only one fits this connection.
      const fitting = Object.keys(known).filter((name) => {
        // The default makes the vendor comparison true when the blueprint names no vendor, so then
        // only the type has to match.
        const { type, gatekeeperName = connection.vendorId } = awaitedBinding(branch.brimloId, name);
        return !known[name] && type === templateType(connection) && gatekeeperName === connection.vendorId;
      });
      // With two fitting names the blueprint can't decide, so the code is asked, just as when none
      // fits.
      const awaited = fitting.length === 1 ? fitting[0] : awaitedName(files);
      const name = inPlaceOf ?? awaited ?? suggestName(connection.title, known);
      // An existing name, awaited or replaced, gets the new id in its old position. A new one is
      // added at the end. Only this version changes.
      write(branch, author, branch.chatId, { [CONNECTIONS_FILE]: connectionsText({ ...known, [name]: connectionId }) });
      reconnected(branch.workspaceId);
      return name;
    },
    find(branch: Branch, name: string): Gatekeeper | null {
      const connections = connectionsOf(branch);
      // The own-property check keeps an inherited name such as `toString` from being taken for a
      // connection.
      return Object.hasOwn(connections, name) ? (gatekeepers.find(branch.workspaceId, connections[name])?.lend() ?? null) : null;
    },

    annotation,
    /** The descriptions of the accepted app's connections, for a blueprint. */
    forTemplate(workspaceId: string, brimloId: number): Record<string, BlueprintBinding> {
      const described = Object.entries(connectionsOf({ workspaceId, brimloId, chatId: null })).map(([name, target]) => {
        // What the app's own blueprint said is passed on unchanged, so a blueprint made from a
        // half-connected app still describes everything.
        if (!target) return [name, awaitedBinding(brimloId, name)];
        const connection = gatekeepers.find(workspaceId, target);
        const { title, description, suggestValue } = annotation(brimloId, name) ?? { title: "", description: "" };
        // The builder's title comes first, then the connection's, then the name in the code.
        const binding: BlueprintBinding = {
          type: templateType(connection),
          title: title || connection?.title || name,
          description,
        };
        if (connection?.vendorId) binding.gatekeeperName = connection.vendorId;
        if (connection?.urlPattern) binding.typeUrlPattern = connection.urlPattern;
        // The address and the model are included only if the builder chose to suggest the value.
        // The type, vendor and URL pattern are included either way.
        if (suggestValue && connection?.url) binding.resourceUrl = connection.url;
        // Null tells an agent spawner without a chosen model apart from a connection for which no
        // model is suggested at all, where the field is absent.
        if (suggestValue && connection?.type === "agentSpawner" && !connection.modelId) binding.suggestedModel = null;
        if (suggestValue && connection?.modelId) {
          // Only the first slash separates: "velmo/pro" gives provider "velmo" and model "pro",
          // and "a/b/c" gives "a" and "b/c".
          const [provider = "", ...model] = connection.modelId.split("/");
          binding.suggestedModel = { provider, modelName: model.join("/") };
        }
        return [name, binding];
      });
      return Object.fromEntries(described);
    },
    /**
     * Stores the blueprint's descriptions of a new app's connections. Returns the content of `connections.json`, with an empty id for
     * connections that the person must still create.
     */
    fromTemplate(brimloId: number, connections: Record<string, string>, described: Record<string, BlueprintBinding>): string {
      // Only names in both maps get a row. The plain insert needs an app that has no descriptions
      // yet, since an existing row for the name would make it fail.
      for (const name of Object.keys(connections).filter((name) => Object.hasOwn(described, name))) {
        const { title, description } = described[name]!;
        store.run(
          `insert into binding_annotations (brimlo_id, name, title, description, suggest_value, awaited)
           values (?, ?, ?, ?, 0, ?)`,
          brimloId,
          name,
          title,
          description,
          JSON.stringify(described[name]),
        );
      }
      return connectionsText(connections);
    },
    annotate(branch: Branch, name: string, { title, description, suggestValue }: BlueprintAnnotation) {
      if (!Object.hasOwn(connectionsOf(branch), name)) throw new PublicError("This app no longer has that connection.");
      // The text is cut before `reserve`, so the space counted is that of the text actually
      // stored.
      const text = String(description).trim().slice(0, MAX_TEXT);
      reserve(branch.workspaceId, text.length, { mayExceed: true });
      store.replace("binding_annotations", {
        brimlo_id: branch.brimloId,
        name,
        title: String(title).trim().slice(0, 200),
        description: text,
        suggest_value: suggestValue === true ? 1 : 0,
      });
    },
  };
}
