/** The tool `delete`. Everything is backed up on this computer first. */
import { randomUUID } from "node:crypto";
import { dirname } from "node:path/posix";
import { pluralize } from "../../common/pluralize.ts";
import type { Change, DeletedFolder } from "../change-backups.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { MAX_BACKUP_BYTES } from "./file-results.ts";
import { filesOf, relativeTo } from "./remote-files.ts";
import { fileQuestion, type ServerAccess, type Target } from "./server-access.ts";
import type { Copied, PathKind, TreeEntry } from "./shell-trees.ts";
import { fail, type ToolAnswer, type ToolArgs } from "./tool-answer.ts";

/**
 * Deletes one file, link or folder on a server, but only after each entry to be deleted has a
 * backup on the user's computer. A call resolves its target, refuses protected folders, asks the
 * person where needed, lists what would go, copies all of it, and only then removes it. The list
 * of copies ties these steps together: removal works from it, and its backup ids are either logged
 * for an undo or discarded. Until the removal step, any failure ends the call with nothing deleted
 * on the server.
 */
const MAX_ENTRIES = 200;
/**
 * Limits the sum over a whole folder: 4 × 26,214,400 = 104,857,600 bytes. A single file is limited
 * separately, when it is read for its backup.
 */
const MAX_BYTES = 4 * MAX_BACKUP_BYTES;
const MAX_NAMED = 10;

/**
 * `was` records the state that was backed up: the hash of a file, the target of a link, an empty
 * string for a folder. `backupId` is needed to log the deletion or to discard the backup.
 */
type Copy = Copied & { backupId: string };

export function createDelete({ ask, backups, clean, homeOf, isGuarded, preview, report, seen, target }: ServerAccess) {
  /** Returns why a folder may not be deleted, or null: it contains a project, the account's home with its SSH keys, or system files. */
  async function whyKept({ host, workspace, file, session }: Target): Promise<string | null> {
    const home = await homeOf(host, session);
    if (!home.ok) return home.error;
    // Without a default folder the workspace simply appears twice, which does no harm.
    const kept = [workspace, home.home, host.defaultDir ?? workspace];
    // Compare resolved paths too: a symbolic link may lead to the same folder.
    const [real, ...places] = (await (await filesOf(session)).realPaths(session, [file, ...kept])) ?? [];
    // An unresolved path must stop the deletion: without it, a link to a protected folder would
    // pass the checks below.
    if (!real) return "The server could not resolve that path (it needs GNU coreutils `realpath`).";
    const names = [file, real];
    // The test asks whether a protected place lies inside the folder to delete, not the reverse.
    // With the project /srv/app, deleting /srv is refused, while /srv/app/old passes this test.
    if (names.includes("/") || [...kept, ...places].some((place) => names.some((at) => isInsideRemoteDir(place, at)))) {
      return "That is a whole project folder or the root of the server: Velmo Code will not delete it. Name something inside it.";
    }
    // Refuses direct children of the root, under either name: /etc has the parent “/”, but
    // /var/www has /var and passes.
    return names.some((at) => dirname(at) === "/") ? "That folder is too high up to delete." : null;
  }

  /** Returns everything that deleting a path would remove, or an error text. */
  async function whatGoes(at: Target, kind: PathKind): Promise<TreeEntry[] | string> {
    const { rel, file, session } = at;
    const files = await filesOf(session);
    if (kind !== "dir") {
      const link = kind === "link" ? await files.readLink(session, file) : "";
      if (link === null) return `Could not note where the link ${rel} points, so nothing was deleted.`;
      // Size 0 skips no limit: the total below concerns folders only, and `copy` refuses a file
      // that is too large when it reads it.
      return [{ type: kind === "link" ? "l" : "f", size: 0, mode: "", link, path: file }];
    }
    const listed = await files.listTree(session, file);
    const tooMany = `${rel} holds more than ${MAX_ENTRIES} files, too many to copy to the user’s computer first, so nothing was deleted. Delete it in smaller parts, or tell the user.`;
    if (!listed.ok) return listed.more ? tooMany : `${listed.error}\nNothing was deleted.`;
    const { entries } = listed;
    // Uses the same count as the success message, so folders that contain something don't use up
    // the limit: 200 files spread over 30 subfolders still pass.
    if (countOf(entries) > MAX_ENTRIES) return tooMany;
    // Only regular files add to the total, because only their content is copied.
    const bytes = entries.reduce((sum, { type, size }) => sum + (type === "f" ? size : 0), 0);
    if (bytes <= MAX_BYTES) return entries;
    return `${rel} holds ${Math.round(bytes / 1e6)} MB, too much to copy to the user’s computer first, so nothing was deleted. Tell the user.`;
  }

  /** Backs up one entry. Returns an error text if that fails. */
  async function copy(at: Target, entry: TreeEntry, folder: DeletedFolder | undefined): Promise<Copy | string> {
    const { host, workspace, session } = at;
    const { type, mode, link, path } = entry;
    // Each backup is saved under the entry's own path. For a folder, `folder` also carries the id
    // shared by everything deleted with it.
    const keep = (change: Omit<Change, "host" | "file">) => backups.save({ host, file: path, folder, ...change });
    if (type === "l") return { type, was: link, path, backupId: await keep({ kind: "delete-link", content: link }) };
    if (type === "d") return { type, was: "", path, backupId: await keep({ kind: "delete-dir", content: "", mode }) };
    const read = await (await filesOf(session)).readBytes(session, path);
    if (read.ok) {
      // Mode and owner come from the same read as the content, not from the listing, so they
      // replace the entry's `mode`.
      const { bytes: content, hash, mode, owner } = read;
      return { type: "f", was: hash, path, backupId: await keep({ kind: "delete", content, mode, owner }) };
    }
    if (read.tooLarge) return `${read.error} Nothing was deleted; tell the user.`;
    return `Could not copy ${relativeTo(workspace, path)} first, so nothing was deleted: ${read.error}`;
  }

  async function copyAll(at: Target, entries: TreeEntry[], folder: DeletedFolder | undefined): Promise<Copy[] | string> {
    const copies: Copy[] = [];
    // Backups are all or nothing: if the fifth entry fails, the four saved before it are
    // discarded, since nothing will be deleted that they could restore.
    const giveUp = (why: string) => {
      for (const { backupId } of copies) backups.discard(backupId);
      return why;
    };
    try {
      for (const entry of entries) {
        // Pipes and sockets have no content to back up. They aren't deleted, so their folder stays.
        if (entry.type === "other") continue;
        const copied = await copy(at, entry, folder);
        if (typeof copied === "string") return giveUp(copied);
        copies.push(copied);
      }
      return copies;
    } catch (error) {
      return giveUp(`Could not copy everything first, so nothing was deleted: ${(error as Error).message}`);
    }
  }

  return async function remove(args: ToolArgs): Promise<ToolAnswer> {
    const at = await target(args);
    if (!at.ok) return fail(at.error);
    const { host, file, rel, session } = at;
    const files = await filesOf(session);
    const kind = await files.kindOf(session, file);
    if (!kind) return fail(`Could not tell what ${rel} is on ${host.name}.`);
    if (kind === "missing") return fail(`${rel} does not exist on ${host.name}.`);
    if (kind === "dir") {
      // Checked before `recursive`, so the agent isn't told to set that option for a folder that
      // is refused anyway.
      const kept = await whyKept(at);
      if (kept) return fail(kept);
      if (args.recursive !== true) return fail(`${rel} is a folder. Set recursive to delete it with everything in it.`);
    }

    const about = { kind: "write", host, file, how: "delete" };
    // If the target belongs to a known site, that decides alone: only the live one needs a
    // question. Otherwise it depends on whether the host is guarded.
    const asks = at.site ? at.site === "live" : isGuarded(host);
    if (asks) {
      const what = kind === "dir" ? "this folder and everything in it" : "it";
      const reason = [`Velmo Code wants to delete ${what}.`, fileQuestion("write", rel)].filter(Boolean).join(" ");
      if (
        (await ask({ kind: "file", access: "delete", host, file, reason, ...(at.instead && { instead: at.instead }) })) !== "yes"
      ) {
        report({ ...about, decision: "refused", decidedBy: "user" });
        return fail(`The user did not allow deleting ${rel}. Do not try to delete it another way.`);
      }
    }

    const entries = await whatGoes(at, kind);
    if (typeof entries === "string") return fail(clean(host, entries));
    // One id for the whole call groups the backups and log entries of a folder.
    const folder = kind === "dir" ? { id: randomUUID(), file } : undefined;
    const copies = await copyAll(at, entries, folder);
    if (typeof copies === "string") return fail(clean(host, copies));

    const decided = { ...about, decision: "allowed", decidedBy: asks ? "user" : "open" };
    const record = ({ backupId }: Copy, more: object) => report({ ...decided, backupId, ...(folder && { folder }), ...more });
    /** Reports an error. If something was deleted nevertheless, its log entry allows an undo. */
    const failed = (error: string, [gone]: Copy[]) => {
      if (gone) record(gone, { error });
      else report({ ...decided, error });
      return fail(clean(host, error));
    };
    // Returns the paths that are still there. An empty list means that every copy was removed; no
    // list means that the outcome is unknown.
    const left = await files.removeCopied(session, copies);
    preview.changed(host);
    for (const { path } of copies) await seen(host, path).saw(null);
    if (!left) {
      const unsure = `The server did not say whether ${rel} was deleted. Look before you go on; everything in it was copied first.`;
      // All backups are kept here, because any of the entries may be gone.
      return failed(unsure, copies);
    }
    const stayed = new Set(left);
    // An entry that stayed needs no undo. If /a/x went but /a and /a/y stayed, the backups of /a
    // and /a/y are discarded and only /a/x is logged as deleted.
    for (const { path, backupId } of copies) if (stayed.has(path)) backups.discard(backupId);
    const gone = copies.filter(({ path }) => !stayed.has(path));
    for (const copy of gone) record(copy, { file: copy.path, deleted: true });
    // The named path decides: a folder that is still there means failure, even if much of its
    // content has gone.
    if (stayed.has(file)) return failed(await whyLeft(at, kind, copies, stayed), gone);
    const items = kind === "dir" ? ` (${pluralize(countOf(entries), "item")})` : "";
    return {
      text: `Deleted ${rel} on ${host.name}${items}. Everything was copied to the user’s computer first, so they can undo it from Servers.`,
    };
  };

  // Explains a failed deletion by looking at the server again. For a file, an unchanged hash
  // points to missing permission, a different one to a change since the backup.
  async function whyLeft({ host, workspace, file, rel, session }: Target, kind: PathKind, copies: Copy[], stayed: Set<string>) {
    if (kind !== "dir") {
      const now = await (await filesOf(session)).readBytes(session, file);
      const same = now.ok && now.hash === copies[0]?.was;
      return same
        ? `${rel} could not be deleted: the account may not change its folder.`
        : `${rel} changed on ${host.name} while it was being deleted: nothing was deleted. Look at it again.`;
    }
    const listed = await (await filesOf(session)).listTree(session, file);
    // Lists the folder anew, which also finds files that arrived after the copying. If that fails,
    // the paths that the removal reported have to do.
    const rest = listed.ok ? listed.entries.filter(({ type }) => type !== "d").map(({ path }) => path) : [...stayed];
    const names = rest.slice(0, MAX_NAMED).map((path) => relativeTo(workspace, path));
    // With 13 paths left, ten are named, followed by “and 3 more”.
    const more = rest.length > MAX_NAMED ? ` and ${rest.length - MAX_NAMED} more` : "";
    return `Not all of ${rel} was deleted. This came or changed meanwhile, or may not be removed by this account, and was left: ${names.join(", ") || rel}${more}. Look at it again.`;
  }
}

/** Counts files, links and empty folders, as a person would. */
function countOf(entries: readonly TreeEntry[]): number {
  // Holds every path that is the parent of another entry. For /w/a, /w/a/x (a file) and /w/a/b (an
  // empty folder) it contains /w and /w/a, so x and b count and the result is 2.
  const full = new Set(entries.map(({ path }) => dirname(path)));
  return entries.filter(({ type, path }) => type !== "d" || !full.has(path)).length;
}
