/** The tools `list`, `read` and `search`. */
import { join, relative } from "node:path/posix";
import { filesOf, relativeTo } from "./remote-files.ts";
import { readQuestion, type ServerAccess, type Target } from "./server-access.ts";
import { search as searchFiles } from "./shell-files.ts";
import { hasShell } from "./shell-script.ts";
import {
  clipText,
  fail,
  MAX_TEXT,
  numberArg,
  type ToolAnswer,
  type ToolArgs,
  textArg,
  textKind,
  UNTRUSTED,
} from "./tool-answer.ts";

const LONGEST_LINE = 2_000;
const LONGEST_PATTERN = 1_000;
/**
 * Padded to four characters so that the columns of a listing line up.
 */
const LABELS = { dir: "dir ", link: "link", file: "file", other: "file" };

/** Returns numbered lines from `offset`, up to `limit` lines or `MAX_TEXT` characters. */
export function numberLines(text: string, { offset, limit }: { offset: number; limit: number }) {
  // `offset` counts from 1. A final newline yields one more, empty line, which is part of the
  // total.
  const lines = text.split("\n");
  const asked = lines.slice(offset - 1, offset - 1 + limit);
  // Pads the numbers to equal width: from offset 95 with 10 lines the width is 3, so 95 becomes "
  // 95".
  const width = String(offset + asked.length).length;
  const numbered = asked.map((line, index) => {
    const cut = line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line;
    return `${String(offset + index).padStart(width)}| ${cut}`;
  });
  const whole = numbered.join("\n");
  // Too long a text is cut at a line boundary. The last piece of the clipped text may be half a
  // line, so it is dropped and `next` points to it: three pieces show two lines.
  const shown = whole.length > MAX_TEXT ? numbered.slice(0, whole.slice(0, MAX_TEXT).split("\n").length - 1) : numbered;
  const next = offset + shown.length;
  // With 10 lines, offset 1 and limit 4, `next` is 5 and 6 lines are left. An offset past the end
  // gives zero or less, so `next` becomes null and no hint is added.
  const left = lines.length - next + 1;
  const more = shown.length && left > 0 ? `\n… (${left} more lines; read on with offset ${next})` : "";
  return { total: lines.length, text: shown.join("\n") + more, from: offset, next: left > 0 ? next : null };
}

export function createReadTools({ ask, activity, clean, cleanFound, report, seen, target }: ServerAccess) {
  /** Returns a function that says why the person must be asked before the agent reads a file, or null. */
  async function questionsIn({ host, workspace, file: top, session }: Target): Promise<(file: string) => string | null> {
    if (!host.askBeforeChanges) return () => null;
    // One call resolves both paths for the whole request, so a search can test many files without
    // asking the server again for each.
    const [folder, real] = (await (await filesOf(session)).realPaths(session, [workspace, top])) ?? [];
    // If the paths can't be resolved, each file gets a question: `read` then asks the person, and
    // `search` leaves the file out.
    if (!folder || !real) return (file) => `The server could not say where ${relativeTo(workspace, file)} leads.`;
    // Judges a file by its path as named and as resolved. If `top` is /srv/app/logs and leads to
    // /data/logs, then /srv/app/logs/a.log is also tested as /data/logs/a.log. For a single read
    // `top` is the file itself, so the joined path is just `real`.
    return (file) => readQuestion({ folder: workspace, file }, { folder, file: join(real, relative(top, file)) });
  }

  /** Asks the person before a file with possible secrets is read. Returns an error if they decline, otherwise null. */
  async function askToRead(at: Target): Promise<ToolAnswer | null> {
    const { host, workspace, file, rel } = at;
    const why = (await questionsIn(at))(file);
    if (!why) return null;
    // Any answer other than "yes" counts as a refusal. Both outcomes are reported; a read that
    // needs no question is not.
    const yes =
      (await ask({ kind: "file", access: "read", host, file, reason: `Velmo Code wants to read it. ${why}` })) === "yes";
    report({ kind: "read", host, cwd: workspace, file, decision: yes ? "allowed" : "refused", decidedBy: "user" });
    return yes ? null : fail(`The user did not allow reading ${rel}. Do not try to read it another way.`);
  }

  return {
    async list(args: ToolArgs): Promise<ToolAnswer> {
      const found = await target(args, { folder: true });
      if (!found.ok) return fail(found.error);
      const { host, file, session } = found;
      const listing = await (await filesOf(session)).listDir(session, file);
      if (!listing.ok) return fail(clean(host, listing.error));
      const lines = listing.entries.map(
        ({ name, type, size }) => `${LABELS[type]}  ${(type === "file" ? String(size) : "").padStart(9)}  ${name}`,
      );
      const more = listing.more ? "\n… (more entries not shown)" : "";
      return { text: clean(host, `${file} on ${host.name}:\n${UNTRUSTED}\n${lines.join("\n") || "(empty)"}${more}`) };
    },

    async read(args: ToolArgs): Promise<ToolAnswer> {
      const found = await target(args);
      if (!found.ok) return fail(found.error);
      const { host, file, rel, session } = found;
      // Comes before `readFile`, so no content is fetched until the person has agreed.
      const refused = await askToRead(found);
      if (refused) return refused;
      const read = await (await filesOf(session)).readFile(session, file);
      activity.file({ host, op: "read", path: file, ok: read.ok, ...(!read.ok && { error: read.error }) });
      if (!read.ok) {
        // Records that the task knows the file is absent. The null hash then matches when a later
        // check finds it still missing.
        if (read.missing) await seen(host, file).saw(null);
        return fail(clean(host, read.error));
      }
      // The text is cleaned before it is numbered, so offsets and the total refer to the cleaned
      // lines. `part` keeps `from` and `next` for the tracker.
      const { total, text, ...part } = numberLines(clean(host, read.text, textKind(file)), {
        offset: Math.floor(numberArg(args.offset, 1, [1, Number.MAX_SAFE_INTEGER])),
        limit: Math.floor(numberArg(args.limit, 2_000, [1, 5_000])),
      });
      // The hash covers the whole file, though one part was shown. If a first read ends with
      // `next` 2001, the file becomes known once reads continue from there to the end under the
      // same hash.
      await seen(host, file).read(read.hash, part);
      return { text: clean(host, `${rel} on ${host.name} (${total} lines):\n${UNTRUSTED}\n${text}`) };
    },

    async search(args: ToolArgs): Promise<ToolAnswer> {
      const pattern = textArg(args.pattern);
      if (!pattern || pattern.length > LONGEST_PATTERN) return fail("Give a search pattern.");
      const found = await target(args, { folder: true });
      if (!found.ok) return fail(found.error);
      const { host, workspace, file, rel, session } = found;
      const heading = `Matches for /${pattern}/ under ${rel} on ${host.name}:\n${UNTRUSTED}\n`;
      // Answers with a normal text instead of an error, since listing and reading still work over
      // this connection.
      if (!(await hasShell(session))) {
        const note = "(searching needs a shell, and this account has file access only: list folders and read files instead)";
        return { text: clean(host, heading + note) };
      }
      const matches = await searchFiles(session, file, pattern);
      if (!matches.ok) return fail(clean(host, matches.error));
      const questionFor = await questionsIn(found);
      // Nobody is asked during a search: matches in files that would need a question are dropped.
      const open = matches.found.filter((line) => !questionFor(line.file));
      const lines = open.map(({ file: path, match }) => {
        // The slash in the prefix matters: with the workspace /srv/app, a path in /srv/app2 must
        // stay absolute.
        const name = path.startsWith(`${workspace}/`) ? path.slice(workspace.length + 1) : path;
        return `${name}:${match}`;
      });
      // The note on secrets appears on any server that asks, whether or not a match was dropped,
      // so it doesn't reveal one.
      const notes = [
        !matches.whole && "… (the search was not finished in time)",
        host.askBeforeChanges && "(Files that look like secrets are left out. Read one of them, and the user is asked.)",
      ];
      // Notes are added after clipping, so a long result can't cut them off.
      const text = [clipText(cleanFound(host, lines.join("\n"))) || "(no matches)", ...notes].filter(Boolean).join("\n");
      return { text: clean(host, heading + text) };
    },
  };
}
