import { readdirSync, readFileSync, statSync } from "node:fs";
import { join, relative } from "node:path";
import { isRecord } from "../../common/is-record.ts";
import { pluralize } from "../../common/pluralize.ts";

type NotebookCheck = { ok: boolean; errors: string[]; cells: number };

/** Checks whether a notebook has the structure that Jupyter needs to open it. */
export function validateNotebook(text: string): NotebookCheck {
  let notebook: unknown;
  try {
    notebook = JSON.parse(text);
  } catch (error) {
    return { ok: false, errors: [`Not valid JSON: ${(error as Error).message.slice(0, 120)}`], cells: 0 };
  }
  if (!isRecord(notebook)) return { ok: false, errors: ["The top level must be a JSON object."], cells: 0 };

  const errors: string[] = [];
  const { nbformat, nbformat_minor, metadata, cells } = notebook;
  if (nbformat !== 4) errors.push(`"nbformat" must be 4 (found ${JSON.stringify(nbformat)}).`);
  if (!Number.isInteger(nbformat_minor)) errors.push('"nbformat_minor" must be an integer, e.g. 5.');
  if (!isRecord(metadata)) errors.push('"metadata" must be an object (with a "kernelspec" and "language_info").');
  if (!Array.isArray(cells)) return { ok: false, errors: [...errors, '"cells" must be an array of cells.'], cells: 0 };
  if (!cells.length) errors.push("The notebook has no cells.");
  for (const [at, cell] of cells.entries()) errors.push(...cellErrors(cell).map((error) => `cells[${at}]${error}`));
  return { ok: !errors.length, errors: errors.slice(0, 10), cells: cells.length };
}

function cellErrors(cell: unknown): string[] {
  if (!isRecord(cell)) return [" must be an object."];
  const { cell_type: type, metadata, source, execution_count: count, outputs } = cell;
  if (type !== "code" && type !== "markdown" && type !== "raw") {
    return ['.cell_type must be "code", "markdown" or "raw".'];
  }
  const isSource = typeof source === "string" || (Array.isArray(source) && source.every((line) => typeof line === "string"));
  return [
    !isRecord(metadata) && ".metadata must be an object (use {}).",
    !isSource && ".source must be a string or an array of strings.",
    type === "code" && count !== null && !Number.isInteger(count) && ".execution_count must be null or an integer.",
    type === "code" && !Array.isArray(outputs) && ".outputs must be an array (use []).",
  ].filter((error) => error !== false);
}

type Entry = { path: string; isFolder: boolean };

// Cache of folder contents: folders are scanned often, and a folder of photos contains thousands of files. Valid while the mtime is the
// same.
const listed = new Map<string, { changedAt: number; entries: Entry[] }>();
/** Folders that changed within this many ms aren't cached: the next change could have the same mtime. */
const SAME_MOMENT_MS = 1_000;

/** Returns the notebooks and folders directly in a folder. */
function entriesOf(folder: string): Entry[] {
  const changedAt = statSync(folder).mtimeMs;
  const known = listed.get(folder);
  if (known?.changedAt === changedAt) return known.entries;
  const entries = readdirSync(folder, { withFileTypes: true })
    .filter(({ name }) => !name.startsWith(".") && name !== "node_modules")
    .filter((entry) => entry.isDirectory() || (entry.isFile() && entry.name.endsWith(".ipynb")))
    .map((entry) => ({ path: join(folder, entry.name), isFolder: entry.isDirectory() }));
  if (listed.size >= 5_000) listed.clear();
  if (Date.now() - changedAt > SAME_MOMENT_MS) listed.set(folder, { changedAt, entries });
  return entries;
}

/** Returns the notebooks in a folder and one level down. */
function findNotebooks(dir: string): string[] {
  const search = (folder: string, deeper: boolean): string[] => {
    try {
      return entriesOf(folder).flatMap(({ path, isFolder }) => (!isFolder ? [path] : deeper ? search(path, false) : []));
    } catch {
      return [];
    }
  };
  return search(dir, true);
}

type NotebookLine = { name: string; ok: boolean; line: string };

// Cache of check results: folders are scanned often, and notebooks with images can be large. Valid while time and size are the same.
const checked = new Map<string, { stamp: string; result: NotebookCheck }>();

function checkFile(path: string): NotebookCheck {
  const { mtimeMs, size } = statSync(path);
  const stamp = `${mtimeMs} ${size}`;
  const known = checked.get(path);
  if (known?.stamp === stamp) return known.result;
  const result = validateNotebook(readFileSync(path, "utf8"));
  if (checked.size >= 500) checked.clear();
  checked.set(path, { stamp, result });
  return result;
}

/** Returns one sentence for each notebook in a folder: valid, or its errors. */
export function describeNotebooks(dir: string): NotebookLine[] {
  return findNotebooks(dir).map((path) => {
    const name = relative(dir, path);
    try {
      const { ok, errors, cells } = checkFile(path);
      const line = ok
        ? `${name}: valid nbformat 4 notebook, ${pluralize(cells, "cell")}.`
        : `${name}: NOT a valid notebook -- ${errors.join(" ")}`;
      return { name, ok, line };
    } catch (error) {
      const { code, message } = error as NodeJS.ErrnoException;
      return { name, ok: false, line: `${name}: cannot be read (${code ?? message}).` };
    }
  });
}
