/**
 * Replaces the engine's `edit` tool, which compares whole files on the engine's only thread: with 10,000 changed lines, all tasks would hang
 * for minutes. This module runs inside the engine, so it imports only Node's modules and those that `prepareAgentHome` copies.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, relative, resolve } from "node:path";
import { isSecretFile } from "../common/looks-secret.ts";

type Input = { filePath: string; oldString: string; newString: string; replaceAll?: boolean };
type Context = {
  directory: string;
  worktree: string;
  /** Rejects if the call isn't allowed. */
  ask: (request: { permission: string; patterns: string[]; always: string[]; metadata: object }) => Promise<unknown>;
};
/** A range of the old text. `lines` are its lines if their indentation or trailing spaces differ from the requested ones. */
type Place = { start: number; end: number; lines?: string[] };
type Replacement = { start: number; end: number; by: string };

const BYTE_ORDER_MARK = "\uFEFF";
/** Number of unchanged lines around each change in the patch. */
const CONTEXT = 3;

export default {
  description: `Replaces text in a file. Read the file first. "oldString" must occur exactly once, so add lines around it if needed, or set "replaceAll". Copy it with its indentation, but without the line numbers of the read tool. Without "oldString", a new file is created.`,
  args: {
    filePath: { type: "string", description: "The absolute path of the file" },
    oldString: { type: "string", description: "The text to replace" },
    newString: { type: "string", description: "The text to put there" },
    replaceAll: { type: "boolean", description: "Whether to replace every occurrence, for example to rename something" },
  },
  async execute(input: Input, { directory, worktree, ask }: Context) {
    const file = resolve(directory, input.filePath);
    const title = relative(worktree, file);
    const { diff } = editFile(file, input);
    await ask({ permission: "edit", patterns: [title], always: [], metadata: { filepath: file, diff } });
    // Apply the edit to the current text: the file may have changed while the request was open.
    const done = editFile(file, input);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, done.text);
    const { additions, deletions } = done;
    return {
      title,
      output: "The file was edited.",
      // The engine stores the metadata unencrypted.
      metadata: { ...(!isSecretFile(file) && { diff: done.diff }), filediff: { file, additions, deletions } },
    };
  },
};

/** Returns the file's text after an edit, with a patch. */
function editFile(file: string, { oldString, newString, replaceAll = false }: Input) {
  if (oldString === newString) throw new Error("oldString and newString are the same: there is nothing to change.");
  const isThere = existsSync(file);
  if (!oldString && isThere) throw new Error("The file exists. Say in oldString what to replace, or use the write tool.");
  if (oldString && !isThere) throw new Error(`There is no file ${file}.`);
  const stored = isThere ? readFileSync(file, "utf8") : "";
  const mark = stored.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : "";
  const text = stored.slice(mark.length);
  const withEndings = (part: string) => part.replace(/\r?\n/g, text.includes("\r\n") ? "\r\n" : "\n");
  const lines = linesOf(text);
  const wanted = withEndings(oldString);
  const places = oldString ? findPlaces(text, lines, wanted) : [{ start: 0, end: 0 }];
  if (!places.length) throw new Error("oldString isn't in the file. Read the file again, and copy the text exactly.");
  if (places.length > 1 && !replaceAll) {
    throw new Error(
      `oldString occurs ${places.length} times in the file. Add lines around it so that it occurs once, or set replaceAll.`,
    );
  }
  const by = oldString ? withEndings(newString) : newString;
  const replacements = places.map(({ start, end, lines: found }) => ({
    start,
    end,
    by: found ? withIndentation(by, linesOf(wanted), found) : by,
  }));
  const kept = replacements.map(({ start, by }, at) => text.slice(replacements[at - 1]?.end ?? 0, start) + by);
  return { text: mark + kept.join("") + text.slice(replacements.at(-1)!.end), ...patchOf(text, lines, replacements) };
}

/** Splits a text into lines that include their line endings. */
const linesOf = (text: string): string[] => text.match(/[^\n]*\n|[^\n]+/g) ?? [];
const indentationOf = (line = "") => /^[ \t]*/.exec(line)![0];

/** Finds all occurrences of a text. If there is none, finds lines that differ only in indentation and trailing spaces. */
function findPlaces(text: string, lines: readonly string[], wanted: string): Place[] {
  const found: Place[] = [];
  for (let start = text.indexOf(wanted); start >= 0; start = text.indexOf(wanted, start + wanted.length)) {
    found.push({ start, end: start + wanted.length });
  }
  if (found.length || !wanted.trim()) return found;

  const trimmed = linesOf(wanted).map((line) => line.trim());
  for (let at = 0, start = 0; at < lines.length; ) {
    const isMatch = trimmed.every((line, offset) => lines[at + offset]?.trim() === line);
    const passed = lines.slice(at, at + (isMatch ? trimmed.length : 1));
    const end = start + passed.join("").length;
    if (isMatch) {
      const ending = wanted.endsWith("\n") ? "" : /\r?\n$|$/.exec(passed.at(-1)!)![0];
      found.push({ start, end: end - ending.length, lines: passed });
    }
    at += passed.length;
    start = end;
  }
  return found;
}

/**
 * Changes the indentation of a new text in the way in which the file's lines differ from the requested ones. Deeper lines keep their
 * additional indentation. Throws if the right indentation is uncertain.
 */
function withIndentation(text: string, wanted: readonly string[], found: readonly string[]): string {
  const pairs = wanted.flatMap((line, at) => (line.trim() ? [{ from: indentationOf(line), to: indentationOf(found[at]) }] : []));
  const [first, ...others] = pairs;
  // The requested text may begin in the middle of its first line. All other lines are then exact.
  if ((others.length > 0 ? others : pairs).every(({ from, to }) => from === to)) {
    return text.replace(/^[ \t]*(?=\S)/, (own) => (own === first!.from ? first!.to : own));
  }
  const known = new Map<string, Set<string>>();
  for (const { from, to } of pairs) known.set(from, (known.get(from) ?? new Set()).add(to));
  const longestFirst = [...known.keys()].sort((a, b) => b.length - a.length);
  return text.replace(/^[ \t]*(?=\S)/gm, (own) => {
    const from = longestFirst.find((start) => own.startsWith(start)) ?? "";
    const [to, ...more] = known.get(from) ?? [];
    const rest = own.slice(from.length);
    // Tabs after spaces, or spaces after tabs, would have another depth than the rest of the file.
    const isMixed = to && rest && to.at(-1) !== rest[0];
    if (to === undefined || more.length || isMixed) {
      throw new Error("The indentation of oldString differs from the file. Read the file again, and copy the text exactly.");
    }
    return to + rest;
  });
}

/** Hunk of a unified diff. Line numbers start at 0. */
type Hunk = { start: number; end: number; newStart: number; newLength: number; rows: string[] };

const rowOf = (mark: string, line: string) =>
  line.endsWith("\n") ? mark + line.replace(/\r?\n$/, "") : `${mark}${line}\n\\ No newline at end of file`;
/** An empty range has the number of the line before. */
const rangeOf = (start: number, length: number) => `${length ? start + 1 : start},${length}`;

/** Returns a unified diff and the numbers of changed lines. They follow from the replacements, without a comparison of the texts. */
function patchOf(text: string, lines: readonly string[], replacements: readonly Replacement[]) {
  const hunks: Hunk[] = [];
  function addContext(hunk: Hunk, end: number) {
    for (const line of lines.slice(hunk.end, end)) {
      hunk.rows.push(rowOf(" ", line));
      hunk.end++;
      hunk.newLength++;
    }
  }
  let additions = 0;
  let deletions = 0;
  /** The first line that no replacement has reached yet, and its position in the text. */
  let line = 0;
  let position = 0;
  for (let next = 0; next < replacements.length; ) {
    while (line < lines.length && position + lines[line]!.length <= replacements[next]!.start) position += lines[line++]!.length;
    let start = line;
    let copied = position;
    const changed: string[] = [];
    do {
      const { start: from, end, by } = replacements[next++]!;
      changed.push(text.slice(copied, from), by);
      copied = end;
      while (line < lines.length && position <= end) position += lines[line++]!.length;
    } while (next < replacements.length && replacements[next]!.start < position);
    const now = linesOf(changed.join("") + text.slice(copied, position));

    // Lines at both ends may be unchanged.
    let same = 0;
    while (start < line && same < now.length && lines[start] === now[same]) {
      start++;
      same++;
    }
    let end = line;
    let newEnd = now.length;
    while (end > start && newEnd > same && lines[end - 1] === now[newEnd - 1]) {
      end--;
      newEnd--;
    }
    const added = now.slice(same, newEnd);

    let hunk = hunks.at(-1);
    if (!hunk || start - hunk.end > 2 * CONTEXT) {
      if (hunk) addContext(hunk, hunk.end + CONTEXT);
      const from = Math.max(0, start - CONTEXT);
      hunk = { start: from, end: from, newStart: from + additions - deletions, newLength: 0, rows: [] };
      hunks.push(hunk);
    }
    addContext(hunk, start);
    for (const row of lines.slice(start, end)) hunk.rows.push(rowOf("-", row));
    for (const row of added) hunk.rows.push(rowOf("+", row));
    hunk.end = end;
    hunk.newLength += added.length;
    additions += added.length;
    deletions += end - start;
  }
  const last = hunks.at(-1)!;
  addContext(last, last.end + CONTEXT);
  const diff = hunks.map(
    ({ start, end, newStart, newLength, rows }) =>
      `@@ -${rangeOf(start, end - start)} +${rangeOf(newStart, newLength)} @@\n${rows.join("\n")}\n`,
  );
  return { diff: diff.join(""), additions, deletions };
}
