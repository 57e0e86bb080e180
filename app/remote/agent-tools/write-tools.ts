/** The tools `write` and `edit`. The previous content is backed up on this computer first. */

import { encodeText } from "../../common/encode-text.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { lineDiff } from "../../common/line-diff.ts";
import { sha256 } from "../../common/sha256.ts";
import type { TextFile } from "./file-results.ts";
import { confirmInside, filesOf } from "./remote-files.ts";
import { createBackupRestore } from "./restore-backup.ts";
import { fileQuestion, type ServerAccess, type Target } from "./server-access.ts";
import { hasGnuTools } from "./shell-script.ts";
import { clipText, fail, refuseMasks, type ToolAnswer, type ToolArgs, textKind } from "./tool-answer.ts";

const STAYS =
  "The Preview was not reloaded: it shows the answer to a form that was sent, and loading that again would send the form again. To show the change, open the page’s address with the preview tool.";

/**
 * Null means that there is no file yet, which is different from an empty file.
 */
type Text = TextFile | null;

/** Converts the agent's text to the file's line endings, which the agent doesn't see. */
function withFileLineEndings(text: string, given: string, wanted: string): [string, string] {
  // True if at least one line feed has no carriage return before it. In a file with both kinds of
  // endings, text that matches as given is left alone. Otherwise, for a file holding "a\r\nb", the
  // given "a\nb" becomes "a\r\nb" and can be found.
  const isMixed = /(?<!\r)\n/.test(text);
  if (!text.includes("\r\n") || (isMixed && text.includes(given))) return [given, wanted];
  // The optional `\r` keeps an existing "\r\n" from turning into "\r\r\n".
  const windows = (part: string) => part.replace(/\r?\n/g, "\r\n");
  return [windows(given), windows(wanted)];
}

/**
 * Both tools follow one path: check the arguments, resolve the target, wait for the file's turn,
 * read the current content, then hand old and new text to `change`, which asks, backs up, writes
 * and reports. The queue belongs to one call of this function, so tools from a second call would
 * not wait for these.
 */
export function createWriteTools(access: ServerAccess) {
  const { ask, backups, clean, isGuarded, preview, reach, report, seen, target } = access;
  const conflicted = ({ host, rel }: Target) =>
    fail(
      `${rel} changed on ${host.name} after you read it (someone else is editing it): nothing was written. Read it again and redo the change on what it holds now.`,
    );

  const putBack = createBackupRestore(backups);
  const queue = createKeyedQueue();
  /** Queues changes per file: parallel edits by the agent would overwrite each other. */
  const inTurn = (at: Target, work: () => Promise<ToolAnswer>) => queue(`${at.host.id} ${at.file}`, work);

  /** Returns the file's text (null if there is no file), or an error. */
  async function current({ host, file, rel, session }: Target): Promise<{ before: Text } | { answer: ToolAnswer }> {
    const read = await (await filesOf(session)).readFile(session, file);
    if (!read.ok) return read.missing ? { before: null } : { answer: fail(clean(host, read.error)) };
    if (read.encoding) return { before: read };
    return {
      answer: fail(
        `${rel} is text in an unknown encoding: Velmo Code does not rewrite it, since writing it back would change bytes it cannot show. Ask the user to convert it, or change it another way with their approval.`,
      ),
    };
  }

  /** Asks the person to approve a change to a live file, with the diff. Returns an error if they decline, otherwise null. */
  async function askToChange(at: Target, before: Text, after: string): Promise<ToolAnswer | null> {
    const { host, workspace, file, rel, session, instead } = at;
    const live = host.role === "production" ? "on a production server" : "on a server set to ask before changes";
    const why = at.site
      ? "It belongs to the live site itself, and the staging copy has none of its own."
      : `It is a live file ${live}.`;
    const reason = `Velmo Code wants to change it. ${fileQuestion("write", rel) ?? why}`;
    const detail = lineDiff(before?.text ?? null, after);
    if ((await ask({ kind: "file", access: "change", host, file, reason, detail, ...(instead && { instead }) })) !== "yes") {
      report({ kind: "write", host, file, decision: "refused", decidedBy: "user" });
      return fail(`The user did not allow changing ${rel}. Do not try to change it another way.`);
    }
    // A symbolic link may have changed while the prompt was open.
    const inside = host.askBeforeChanges ? await confirmInside(session, workspace, file) : null;
    return inside?.ok === false ? fail(inside.error) : null;
  }

  /**
   * After a connection was lost during a write: checks whether the file is complete, otherwise restores the old content. Returns null if
   * the state is unknown. A script on the server may continue without the connection, so then nothing is restored.
   */
  async function afterBreak({ host, file }: Target, backupId: string, after: Buffer): Promise<"written" | "unchanged" | null> {
    // Done before reconnecting, so the backup learns of the intended bytes even if the server
    // can't be reached again.
    await backups.brokeOff(backupId, after);
    const again = await reach(host);
    if (!again.ok || (await hasGnuTools(again.session))) return null;
    const now = await (await filesOf(again.session)).readBytes(again.session, file);
    // A matching hash means that the write finished and only its answer was lost.
    if (now.ok && now.hash === sha256(after)) return "written";
    const backup = backups.get(backupId);
    return backup && (await putBack(again.session, backup)).ok ? "unchanged" : null;
  }

  // `before` must have been read in the same queue turn, since its hash is what the write expects
  // to find and its bytes become the backup.
  async function change(at: Target, before: Text, after: string, how: "write" | "edit"): Promise<ToolAnswer> {
    const { host, file, rel, session } = at;
    // An existing file keeps its encoding and a new one gets UTF-8. Encoding comes before the
    // prompt, so nobody is asked to approve text that can't be written.
    const bytes = encodeText(after, before?.encoding ?? "utf-8");
    if (!bytes) {
      return fail(
        `${rel} keeps its older encoding (${before?.encoding}), which lacks a character of the new text, so nothing was written. Write that character in another way, for example as an HTML entity.`,
      );
    }
    // When `at.site` is set it decides alone: "live" asks, any other value doesn't, even on a
    // guarded server. `isGuarded` counts only without it.
    const guarded = at.site ? at.site === "live" : isGuarded(host);
    const refused = guarded ? await askToChange(at, before, after) : null;
    if (refused) return refused;

    const afterHash = sha256(bytes);
    // Saved before the write, so the old content is already kept if the connection drops midway.
    // Null content records that the file didn't exist.
    const backupId = await backups.save({ host, file, content: before?.bytes ?? null, afterHash });
    const about = { kind: "write", host, file, decision: "allowed", decidedBy: guarded ? "user" : "open" };
    const written = await (await filesOf(session)).writeFile(session, file, bytes, { expect: before?.hash ?? null });
    // If the check itself throws, that counts as an unknown state, not as a failed call.
    const ending = !written.ok && written.unknown ? await afterBreak(at, backupId, bytes).catch(() => null) : null;
    // "written" continues below as a success. "unchanged" discards the backup and reports that the
    // file was left as it was. Null after an unknown result keeps the backup and reports its id. A
    // plain failure, such as a conflict, discards it.
    if (!written.ok && ending !== "written") {
      const unchanged = `The connection to ${host.name} was lost while ${rel} was being written, so it was left as it was. Make the change again.`;
      const error = ending ? unchanged : written.error;
      // If the file's state is unknown, keep the backup for Undo.
      const isOpen = written.unknown && !ending;
      if (!isOpen) backups.discard(backupId);
      report({ ...about, error, ...(isOpen && { backupId }) });
      return written.conflict ? conflicted(at) : fail(clean(host, error));
    }
    // Recorded only after a successful write, because `replace` later asks `seen` whether the
    // agent knows the current content. After `write` the agent has supplied the whole text; an
    // edit supplies only a part, so the previous hash is passed along too.
    if (how === "write") await seen(host, file).saw(afterHash);
    else await seen(host, file).edited(before?.hash ?? null, afterHash);
    const stays = preview.changed(host) ? `\n\n${STAYS}` : "";
    report({ ...about, how, backupId, created: before === null });

    // Mask before comparing: a few lines from the middle of a key wouldn't be recognised.
    const masked = (text: string) => clean(host, text, textKind(file));
    const diff = lineDiff(before && masked(before.text), masked(after));
    // If one masked value replaces another, both masked texts look alike and the diff is empty
    // although the file did change.
    const shown = diff === "(no changes)" && before?.text !== after ? "(only hidden values changed)" : diff;
    const did = before ? "Changed" : "Created";
    return { text: clean(host, `${did} ${rel} on ${host.name} (the user can undo it):\n${clipText(shown)}`) + stays };
  }

  // For a missing file the hash passed to `isKnown` is null, so creating a file goes through the
  // same check as replacing one.
  async function replace(at: Target, content: string): Promise<ToolAnswer> {
    const found = await current(at);
    if ("answer" in found) return found.answer;
    // `write` replaces the whole file, so the agent must know the current content.
    if (!(await seen(at.host, at.file).isKnown(found.before?.hash ?? null))) return conflicted(at);
    return change(at, found.before, content, "write");
  }

  async function replacePart(at: Target, given: string, wanted: string, all: boolean): Promise<ToolAnswer> {
    const { rel } = at;
    const found = await current(at);
    if ("answer" in found) return found.answer;
    const { before } = found;
    if (!before) return fail(`${rel} does not exist; use write to create it.`);
    const { text } = before;
    const [from, to] = withFileLineEndings(text, given, wanted);
    // Splitting both counts and replaces: "a b a" split at "a" gives three pieces, so two matches.
    // Joining inserts the new text literally, whereas `String.replace` would interpret sequences
    // such as `$&`.
    const pieces = text.split(from);
    const count = pieces.length - 1;
    if (!count) return fail(`old_string was not found in ${rel}. Read the file again and copy the text exactly.`);
    if (count > 1 && !all) {
      return fail(
        `old_string appears ${count} times in ${rel}. Include more surrounding lines to make it unique, or set replace_all.`,
      );
    }
    // `edit` compared the raw arguments already, but converting line endings can make them equal:
    // in a CRLF file "a\nb" and "a\r\nb" become the same text.
    if (from === to) return fail("old_string and new_string are the same.");
    return change(at, before, pieces.join(to), "edit");
  }

  return {
    async write(args: ToolArgs): Promise<ToolAnswer> {
      const { content } = args;
      if (typeof content !== "string") return fail("Give the file’s content.");
      const masked = refuseMasks(content);
      if (masked) return masked;
      // The target is resolved outside the queue because its server and file form the queue key.
      // The content is read inside, so a waiting change sees the result of the one before it.
      const at = await target(args);
      return at.ok ? inTurn(at, () => replace(at, content)) : fail(at.error);
    },

    async edit(args: ToolArgs): Promise<ToolAnswer> {
      const { old_string: given, new_string: wanted } = args;
      // An empty `old_string` is refused, as splitting at it would cut between all characters. An
      // empty `new_string` is fine and deletes the match.
      if (typeof given !== "string" || typeof wanted !== "string" || !given) return fail("Give old_string and new_string.");
      if (given === wanted) return fail("old_string and new_string are the same.");
      const masked = refuseMasks(given, wanted);
      if (masked) return masked;
      const at = await target(args);
      if (!at.ok) return fail(at.error);
      return inTurn(at, () => replacePart(at, given, wanted, args.replace_all === true));
    },
  };
}
