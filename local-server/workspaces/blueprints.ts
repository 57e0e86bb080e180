/*
 * Saves the accepted code of an app as a blueprint row, and turns such a row into a new workspace
 * with its own app. Rows come from create, which copies an app, or from upload, which reads an
 * archive; start, download and asFormat read them back. Blueprints that come with the server live
 * in STARTERS instead of the table, so read, filesOf and kindOf look in both places. The
 * descriptions of an app's connections are kept in a second table, from which start asks for
 * replacements under the same names. Methods that change a row on behalf of a workspace go through
 * findIn first.
 */
import { randomBytes } from "node:crypto";
import * as Y from "yjs";
import type {
  BindingAssignment,
  Blueprint,
  BlueprintBinding,
  BlueprintChanges,
  BlueprintOrigin,
  BlueprintScreenshot,
  OutputKind,
  OwnBlueprint,
  WorkspaceBlueprint,
} from "../../server-api/index.ts";
import { CONNECTIONS_FILE, connectionsIn, connectionsText } from "../apps/app-connections.ts";
import type { Apps } from "../apps/apps.ts";
import type { Bindings } from "../apps/bindings.ts";
import type { Brimlos } from "../apps/brimlos.ts";
import type { Code } from "../apps/code.ts";
import { writeText } from "../apps/document.ts";
import { STARTERS } from "../apps/starters.ts";
import type { Gatekeepers } from "../connections/gatekeepers.ts";
import { PublicError } from "../public-error.ts";
import { type Store, selectColumns } from "../store.ts";
import { type FormatTemplate, isKnownKind, keptKind, nameOfKind } from "./output-formats.ts";
import { readArchive, writeArchive } from "./template-archive.ts";
import { createTemplateLibrary } from "./template-library.ts";
import type { Workspaces } from "./workspaces.ts";

/**
 * A row as the shared column list returns it. The files and the image stay out of it because they
 * can be large; filesOf and screenshot fetch them one blueprint at a time.
 */
type Row = {
  id: string;
  account_id: string;
  workspace_id: string | null;
  /**
   * Imported rows have 0 here and no workspace_id, so findIn never matches them and update can't
   * look for their app.
   */
  brimlo_id: number;
  title: string;
  description: string;
  output: string | null;
  version: number;
  /**
   * Milliseconds, set when the files are copied. A change of title alone moves updated but not
   * this.
   */
  code_date: number;
  updated: number;
  /**
   * 1 or 0, computed by the query, not the image itself.
   */
  pictured: number;
  /**
   * JSON text from the second table, or null if the blueprint has no row there. Readers treat null
   * as no connections.
   */
  bindings: string | null;
  /** The author's name in an imported file. Null for blueprints made here. */
  author: string | null;
};
type Collaborators = {
  store: Store;
  apps: Apps;
  bindings: Bindings;
  brimlos: Brimlos;
  code: Code;
  gatekeepers: Gatekeepers;
  workspaces: Workspaces;
  /** Throws if the account has no storage left. */
  reserve: (accountId: string, bytes: number) => void;
};

/**
 * Counted after trimming. A longer description is refused, while a longer title is cut without an
 * error.
 */
const MAX_DESCRIBED = 5_000;
/**
 * 2,097,152 bytes. An image of exactly this size is still accepted.
 */
const MAX_SCREENSHOT_BYTES = 2 * 1024 * 1024;
/**
 * The SQL expression behind each key of Row. The Record type makes the compiler ask for an
 * expression when Row gets a new key. Plain id works in the join of listFeatured because
 * featured_blueprints has no column of that name.
 */
const FIELDS: Record<keyof Row, string> = {
  id: "id",
  account_id: "account_id",
  workspace_id: "workspace_id",
  brimlo_id: "brimlo_id",
  title: "title",
  description: "description",
  output: "output",
  version: "version",
  code_date: "code_date",
  updated: "updated",
  pictured: "screenshot is not null",
  bindings: "(select bindings from blueprint_bindings where blueprint_id = blueprints.id)",
  author: "author",
};
const COLUMNS = selectColumns(FIELDS);

/**
 * Gives an empty string for anything that isn't text, so callers can use || to fall back to
 * another title. Trimming comes first, so leading spaces don't use up the limit.
 */
const clean = (text: unknown, most: number) => (typeof text === "string" ? text.trim().slice(0, most) : "");

/**
 * Passes no limit to clean, because a cut text would always pass the length check below. A missing
 * description becomes an empty one.
 */
function describe(text: unknown): string {
  const description = clean(text, Number.POSITIVE_INFINITY);
  if (description.length > MAX_DESCRIBED)
    throw new PublicError(`The description has ${description.length} characters. Shorten it to ${MAX_DESCRIBED}.`);
  return description;
}
/**
 * Goes by the first three bytes and ignores the declared type. An empty array fails as well, since
 * its first byte is undefined.
 */
function pictureOf(screenshot: BlueprintScreenshot): Uint8Array {
  const { content } = screenshot;
  const isJpeg = content instanceof Uint8Array && content[0] === 0xff && content[1] === 0xd8 && content[2] === 0xff;
  if (!isJpeg || content.length > MAX_SCREENSHOT_BYTES) throw new PublicError("The screenshot must be a JPEG of at most 2 MB.");
  return content;
}
/** The screenshot's URL. Includes the time of the update, so that browsers don't show a cached older image. */
const screenshotPath = ({ id, updated, pictured }: Row) =>
  pictured ? { screenshotUrl: `/blueprint-screenshot/${id}?${updated}` } : {};

/** Blueprints: apps saved as templates. A blueprint outlives the workspace that it was made in. */
export function createBlueprints({ store, apps, bindings, brimlos, code, gatekeepers, workspaces, reserve }: Collaborators) {
  // The references decide what a deletion takes along. Deleting an account deletes its blueprints,
  // deleting a workspace only clears workspace_id, and deleting a blueprint removes its
  // connections and its featured mark. brimlo_id has no reference, so a blueprint can also outlive
  // its app.
  store.define(`create table if not exists blueprints (
    id text primary key,
    account_id text not null references accounts(id) on delete cascade,
    workspace_id text references workspaces(id) on delete set null,
    brimlo_id integer not null,
    title text not null,
    description text not null,
    output text,
    files text not null,
    version integer not null default 1,
    code_date integer not null,
    updated integer not null,
    screenshot blob
  );
  create table if not exists blueprint_bindings (
    blueprint_id text primary key references blueprints(id) on delete cascade,
    bindings text not null
  );
  create table if not exists featured_blueprints (
    blueprint_id text primary key references blueprints(id) on delete cascade
  )`);
  // The statement above leaves an existing table as it is, so this column is added separately.
  // Rows without a value count as made here.
  store.addColumn("blueprints", "author", "text");
  const find = (id: unknown) => store.get<Row>(`select ${COLUMNS} from blueprints where id = ?`, String(id));
  // Looks up a blueprint for a change made from a workspace. A missing id and an id from another
  // workspace give the same error, so the answer doesn't reveal that the blueprint exists
  // elsewhere.
  function findIn(workspaceId: string, id: unknown): Row {
    const row = find(id);
    if (row?.workspace_id !== workspaceId) throw new PublicError("This template doesn’t exist any more.");
    return row;
  }
  // Guards both the first copy and later copies, since a workspace can become private in between.
  function mayShare(workspaceId: string) {
    if (workspaces.sharing.isPrivate(workspaceId))
      throw new PublicError("This workspace can’t be shared, and neither can its apps.");
  }
  // Returns the app's files as one JSON object of names and texts, the form that filesOf parses.
  // Throws for a draft and for an app without files, so a blueprint made here has at least one
  // file.
  function acceptedFiles(workspaceId: string, brimloId: number): string {
    if (brimlos.get(workspaceId, brimloId).chatId !== undefined)
      throw new PublicError("This app is still a draft. Accept its changes, then make a template of it.");
    // Reads the branch that belongs to no chat, so changes that are still open in a chat don't get
    // into the blueprint.
    const files = apps.filesOfBranch({ workspaceId, brimloId, chatId: null });
    if (!files.size) throw new PublicError("This app has no code yet, so there is nothing to start from.");
    return JSON.stringify(Object.fromEntries(files));
  }
  // Replaces the row if there is one, so create and update can share it. The blueprint must be in
  // its table first, because this row refers to it.
  function keepBindings(id: string, workspaceId: string, brimloId: number) {
    const described = JSON.stringify(bindings.forTemplate(workspaceId, brimloId));
    store.run("insert or replace into blueprint_bindings values (?, ?)", id, described);
  }
  /** The blueprint as shown to everyone with the link. */
  function shown(row: Row): Blueprint {
    // The account must exist: its deletion would have deleted this row too.
    const account = store.get<{ name: string }>("select name from accounts where id = ?", row.account_id)!;
    // An imported file can name any author, so the account that imported it is shown too.
    const author = row.author === null ? account : { name: `“${row.author}” in a file from ${account.name}` };
    const { title, description, version } = row;
    const output = keptKind(row.output);
    const lastUpdated = new Date(row.updated);
    return {
      id: row.id,
      metadata: {
        title,
        description,
        version,
        author,
        lastUpdated,
        bindings: JSON.parse(row.bindings ?? "{}"),
        ...(output && { output: nameOfKind(output) }),
      },
      ...screenshotPath(row),
    };
  }

  // Compares starters strictly, while find turns the id into text first. An undefined id therefore
  // matches no starter and is looked up as the word undefined.
  function read(id: unknown): Blueprint | null {
    const starter = STARTERS.find((item) => item.blueprint.id === id);
    // This is the shared object, not a copy, so callers must not change it.
    if (starter) return starter.blueprint;
    const row = find(id);
    return row ? shown(row) : null;
  }
  // The id must belong to a row or a starter, otherwise this throws a TypeError; callers check
  // that first.
  function filesOf(id: string): Record<string, string> {
    const kept = store.get<{ files: string }>("select files from blueprints where id = ?", id);
    // Both branches give a new object. download replaces a file in the result, which would
    // otherwise change the starter for everybody.
    return kept ? JSON.parse(kept.files) : { ...STARTERS.find(({ blueprint }) => blueprint.id === id)!.files };
  }
  function kindOf(id: string): OutputKind | undefined {
    const starter = STARTERS.find(({ blueprint }) => blueprint.id === id);
    return starter ? starter.output : keptKind(find(id)?.output ?? null);
  }
  // Null both for an unknown id and for a blueprint without an image.
  function screenshot(id: string): Buffer | null {
    const row = store.get<{ screenshot: ArrayBuffer | null }>("select screenshot from blueprints where id = ?", id);
    return row?.screenshot ? Buffer.from(row.screenshot) : null;
  }
  // True for blueprints that the account made here. Imported ones have an author and belong to
  // isUploaded, so the two are never true for the same row.
  const isOwn = (accountId: string, id: string) => {
    const row = find(id);
    return row?.account_id === accountId && row.author === null;
  };
  const isUploaded = (accountId: string, id: string) => {
    const row = find(id);
    return row?.account_id === accountId && row.author !== null;
  };
  const library = createTemplateLibrary({
    store,
    read,
    isOwn,
    isUploaded,
    // Repeats the conditions of isUploaded in the query, so a blueprint made here can't be deleted
    // this way.
    deleteUploaded: (accountId, id) => {
      store.run("delete from blueprints where id = ? and account_id = ? and author is not null", id, accountId);
    },
  });

  /** Creates the connection for one of a new app's bindings. Returns its id, or an empty string if it is left open. */
  function connect(
    workspaceId: string,
    accountId: string,
    binding: BlueprintBinding | undefined,
    chosen: BindingAssignment | undefined,
  ): string {
    // An ambient connection isn't chosen by the person, so it is resolved before the check for a
    // missing choice.
    if (binding?.type === "ambient") return gatekeepers.broughtBy(workspaceId, accountId, binding.gatekeeperName ?? "") ?? "";
    if (!binding || !chosen) return "";
    // A choice of another type than the described one gives null and ends in the error below. For
    // example, an aiModel chosen for a binding of type gatekeeper creates nothing.
    const made =
      chosen.type !== binding.type
        ? null
        : chosen.type === "gatekeeper"
          ? gatekeepers.create(workspaceId, accountId, chosen.accountId, String(chosen.resourceUrl))
          : chosen.type === "aiModel"
            ? gatekeepers.createForModel(workspaceId, accountId, chosen.modelId)
            : gatekeepers.createSpawner(workspaceId, accountId, {
                displayName: binding.title || "Agent",
                modelId: chosen.modelId,
                env: {},
              });
    if (!made) throw new PublicError(`“${binding.title}” can’t be connected to what was chosen. Choose again.`);
    return made.getId() as string;
  }

  return {
    library,
    create(
      accountId: string,
      workspaceId: string,
      brimloId: number,
      { title, description, screenshot }: { title?: unknown; description?: unknown; screenshot?: BlueprintScreenshot | null },
    ): string {
      mayShare(workspaceId);
      const files = acceptedFiles(workspaceId, brimloId);
      // Comes before the insert, so an account without storage left gets an error and no row.
      reserve(accountId, files.length);
      const app = brimlos.get(workspaceId, brimloId);
      // 24 hex characters. Whoever knows the id can read the blueprint, so it must be hard to
      // guess.
      const id = randomBytes(12).toString("hex");
      const now = Date.now();
      store.insert("blueprints", {
        id,
        account_id: accountId,
        workspace_id: workspaceId,
        brimlo_id: brimloId,
        title: clean(title, 200) || app.title,
        description: describe(description),
        output: app.output ? JSON.stringify(app.output) : null,
        files,
        code_date: now,
        updated: now,
        screenshot: screenshot ? pictureOf(screenshot) : null,
      });
      // Must follow the insert, because the connections refer to the new row.
      keepBindings(id, workspaceId, brimloId);
      return id;
    },
    listOf(workspaceId: string): WorkspaceBlueprint[] {
      const rows = store.all<Row>(`select ${COLUMNS} from blueprints where workspace_id = ? order by rowid desc`, workspaceId);
      return rows.map((row) => ({
        id: row.id,
        title: row.title,
        description: row.description,
        version: row.version,
        codeVersionDate: new Date(row.code_date),
        ...screenshotPath(row),
      }));
    },
    // Changes only what is given. The files are read and the image is checked before the first
    // write, so a draft app or a wrong image changes nothing.
    update(workspaceId: string, id: unknown, { title, description, screenshot, updateCode, updateBindings }: BlueprintChanges) {
      const row = findIn(workspaceId, id);
      // The workspace may have been connected to private data since.
      if (updateCode || updateBindings) mayShare(workspaceId);
      const files = updateCode ? acceptedFiles(workspaceId, row.brimlo_id) : null;
      // The storage is charged to the blueprint's author, whoever makes the change.
      if (files) reserve(row.account_id, files.length);
      // Keeps three cases apart: undefined leaves the image, null removes it, and anything else
      // must pass pictureOf.
      const picture = screenshot && pictureOf(screenshot);
      store.together(() => {
        const now = Date.now();
        // An empty title keeps the old one, but an empty description clears the text; only
        // undefined keeps it. The new time also changes the screenshot's URL.
        store.run(
          "update blueprints set title = ?, description = ?, updated = ? where id = ?",
          clean(title, 200) || row.title,
          description === undefined ? row.description : describe(description),
          now,
          row.id,
        );
        if (picture !== undefined) store.run("update blueprints set screenshot = ? where id = ?", picture, row.id);
        // Only new code counts as a version. At version 3, a new title leaves it at 3, and
        // updateCode makes it 4.
        if (files)
          store.run("update blueprints set files = ?, version = version + 1, code_date = ? where id = ?", files, now, row.id);
        // Update code and connections together: the code refers to connections by name.
        if (files || updateBindings) keepBindings(row.id, workspaceId, row.brimlo_id);
      });
    },
    /** Does nothing: on this server, saving a blueprint also publishes it. */
    publishAgain(workspaceId: string, id: unknown) {
      // Still throws if the blueprint is gone from this workspace.
      findIn(workspaceId, id);
    },
    remove(workspaceId: string, id: unknown) {
      store.run("delete from blueprints where id = ?", findIn(workspaceId, id).id);
    },

    /** Returns a blueprint for anyone with its link. Null if it doesn't exist. */
    read,
    async download(id: unknown): Promise<ReadableStream<Uint8Array>> {
      const blueprint = read(id);
      if (!blueprint) throw new PublicError("This template doesn’t exist any more.");
      const { lastUpdated, ...shown } = blueprint.metadata;
      // Takes the plain author from the row instead of the phrase that shown builds. Otherwise
      // each import and download would wrap the name in another “in a file from”.
      const metadata = { ...shown, author: { name: find(id)?.author ?? shown.author.name } };
      const kind = kindOf(blueprint.id)?.id ?? "";
      const files = filesOf(blueprint.id);
      // Include only the names of the author's connections, not their ids.
      const names = Object.keys(connectionsIn(new Map(Object.entries(files))));
      // Each name gets an empty id, so a new app still knows which connections to ask for.
      if (names.length) files[CONNECTIONS_FILE] = connectionsText(Object.fromEntries(names.map((name) => [name, ""])));
      return writeArchive({ metadata, kind, updated: Number(lastUpdated), files, screenshot: screenshot(blueprint.id) });
    },
    /** Imports a blueprint from a file into the account's library. */
    async upload(accountId: string, file: ReadableStream<Uint8Array>) {
      // The archive is read completely before anything is stored.
      const { metadata, kind, updated, files, screenshot: picture } = await readArchive(file);
      const text = JSON.stringify(files);
      reserve(accountId, text.length);
      const id = randomBytes(12).toString("hex");
      store.together(() => {
        // Without a workspace_id, the row belongs only to the account. An output kind that
        // isKnownKind doesn't recognize gets the new blueprint's id instead of the id in the file.
        store.insert("blueprints", {
          id,
          account_id: accountId,
          brimlo_id: 0,
          title: metadata.title,
          description: metadata.description ?? "",
          output: metadata.output ? JSON.stringify({ id: isKnownKind(kind) ? kind : id, ...metadata.output }) : null,
          files: text,
          version: metadata.version,
          code_date: updated,
          updated,
          screenshot: picture && pictureOf({ mimeType: "image/jpeg", content: picture }),
          author: metadata.author.name,
        });
        store.insert("blueprint_bindings", { blueprint_id: id, bindings: JSON.stringify(metadata.bindings) });
        library.add(accountId, id);
      });
    },
    /** The blueprint's data for an output format. Null if the blueprint doesn't exist. */
    asFormat(id: string): FormatTemplate | null {
      const blueprint = read(id);
      if (!blueprint) return null;
      // One described connection is enough to make requiresSetup true, and the agent's formats
      // leave out such blueprints.
      const { title, description = "", output, bindings } = blueprint.metadata;
      return {
        title,
        description,
        declared: output,
        kind: kindOf(id)?.id,
        requiresSetup: Object.keys(bindings).length > 0,
        files: filesOf(id),
      };
    },
    /** Featured blueprints, newest first, then the ones that come with this server. */
    listFeatured(): Blueprint[] {
      const rows = store.all<Row>(
        `select ${COLUMNS} from blueprints join featured_blueprints on blueprint_id = id order by featured_blueprints.rowid desc`,
      );
      return [...rows.map(shown), ...STARTERS.map(({ blueprint }) => blueprint)];
    },
    // Null for any id without a row, which includes the starters: they are in the featured list
    // anyway.
    isFeatured: (id: unknown): boolean | null =>
      find(id) ? store.get("select 1 from featured_blueprints where blueprint_id = ?", String(id)) !== undefined : null,
    feature(id: unknown, featured: unknown) {
      const row = find(id);
      if (!row) throw new PublicError("This template can’t be featured.");
      // Deleting first lets a repeated call succeed despite the primary key. It also gives the
      // blueprint a new rowid, which moves it to the front of listFeatured.
      store.run("delete from featured_blueprints where blueprint_id = ?", row.id);
      if (featured === true) store.run("insert into featured_blueprints values (?)", row.id);
    },
    screenshot,
    listOwn(accountId: string): OwnBlueprint[] {
      const own = `select ${COLUMNS} from blueprints where account_id = ? and author is null order by updated desc`;
      return store.all<Row>(own, accountId).map(({ id, title, description, updated }) => {
        return { id, title, description, pinned: library.isPinned(accountId, id), lastUpdated: new Date(updated) };
      });
    },
    /** The workspace that the blueprint comes from, if the author may still build there. Null if it belongs to another account. */
    originOf(accountId: string, id: unknown): BlueprintOrigin | null {
      // Also null for imported blueprints. After this check the row surely exists, so the next
      // line needs no test.
      if (!isOwn(accountId, String(id))) return null;
      const { workspace_id: workspaceId } = find(id)!;
      // A deleted workspace has left null here and gives the type none, just like one where the
      // author may no longer build.
      const isOpen = workspaceId !== null && workspaces.mayBuild(accountId, workspaceId);
      return { source: isOpen ? { type: "workspace", workspaceId } : { type: "none" } };
    },
    /** Deletes a blueprint of this author, whether or not they may still build in its workspace. */
    removeOwn(accountId: string, id: unknown) {
      // The account is part of the condition, so another account's blueprint stays and no error
      // appears.
      store.run("delete from blueprints where id = ? and account_id = ?", String(id), accountId);
    },

    /** Creates a workspace with an app from the blueprint and the chosen connections. Returns the workspace's id. */
    start(accountId: string, id: unknown, assignments: Record<string, BindingAssignment>): string {
      const starter = STARTERS.find((item) => item.blueprint.id === id);
      const row = find(id);
      if (!starter && !row) throw new PublicError("This template doesn’t exist any more.");
      const title = starter?.blueprint.metadata.title ?? row!.title;
      const files = filesOf(String(id));
      // Starters have no row, so nothing is described for them and connect leaves all their
      // connections open.
      const described: Record<string, BlueprintBinding> = JSON.parse(row?.bindings ?? "{}");
      return store.together(() => {
        const workspaceId = workspaces.create(accountId);
        const app = brimlos.create(workspaceId, title, null, kindOf(String(id)));
        // Collects all files in one document, so that the app receives its code as a single edit.
        const document = new Y.Doc();
        for (const [name, text] of Object.entries(files)) {
          // This file holds the author's connection ids, so it is written separately below.
          if (name !== CONNECTIONS_FILE) writeText(document, app.id, name, text);
        }
        // Replace the author's connections with the person's own, under the same names.
        const names = Object.keys(connectionsIn(new Map(Object.entries(files))));
        // The names come from the code, not from the assignments. If the code uses drive and model
        // and the person chose only for drive, drive gets the new id and model an empty one,
        // unless it is ambient.
        const own = names.map((name) => [name, connect(workspaceId, accountId, described[name], assignments[name])]);
        if (own.length)
          writeText(document, app.id, CONNECTIONS_FILE, bindings.fromTemplate(app.id, Object.fromEntries(own), described));
        // Must come after the last writeText, because the update holds only what the document
        // contains at this moment.
        code.edit(workspaceId, accountId, Y.encodeStateAsUpdate(document));
        workspaces.touch(workspaceId, Date.now(), title);
        return workspaceId;
      });
    },
  };
}
