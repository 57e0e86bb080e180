/*
 * Asks the person for an answer or a path through HTML pages. The message box builds one page and
 * turns the submitted form into a button index. The open and save dialogs share a loop in which a
 * submitted form either leads to another page, for a folder change or a problem, or ends the
 * dialog; saving adds a message box before a file is replaced. The error box doesn't wait for its
 * answer, so its promise is kept for `errorBoxClosed`.
 */
import { existsSync, readdirSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { app } from "./app.ts";
import { escapeHtml, pageHtml } from "./pages.ts";
import { askOnPage } from "./prompt-page.ts";

export type MessageBoxOptions = {
  message: string;
  type?: string;
  title?: string;
  detail?: string;
  buttons?: string[];
  defaultId?: number;
  cancelId?: number;
  checkboxLabel?: string;
  checkboxChecked?: boolean;
  noLink?: boolean;
  signal?: AbortSignal;
};
type FileBox = {
  title?: string;
  message?: string;
  buttonLabel?: string;
  defaultPath?: string;
  properties?: string[];
  filters?: { name: string; extensions: string[] }[];
};

// Electron accepts an optional parent window as the first argument. It is ignored here.
type ParentWindow = { contentView: unknown };
/**
 * Tells a window from options by its `contentView` property. If the first argument is a window or
 * missing, the second one counts, which can be undefined; the file dialogs then use `{}`.
 */
const optionsOf = <T extends object>(first: ParentWindow | null | undefined | T, second?: T) =>
  (!first || "contentView" in first ? second : first) as T;

async function showMessageBox(parent: ParentWindow | null | undefined | MessageBoxOptions, given?: MessageBoxOptions) {
  const options = optionsOf(parent, given);
  const buttons = options.buttons?.length ? options.buttons : ["OK"];
  // Without a `cancelId`, the first button labelled "Cancel" or "No" is used: 1 for `["Replace",
  // "Cancel"]`. If there is none, `findIndex` returns -1, which `Math.max` raises to 0.
  const cancelId =
    options.cancelId ??
    Math.max(
      0,
      buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    );
  const main = options.defaultId ?? 0;
  const id = "detail";
  const html = pageHtml(
    options.title ?? options.message,
    `<main role="dialog" aria-modal="true" aria-label="${escapeHtml(options.message)}"${options.detail ? ` aria-describedby="${id}"` : ""}>
<h1>${escapeHtml(options.message)}</h1>${options.detail ? `<p id="${id}">${escapeHtml(options.detail)}</p>` : ""}<form>
${options.checkboxLabel ? `<label><input type="checkbox" name="checked"${options.checkboxChecked ? " checked" : ""}>${escapeHtml(options.checkboxLabel)}</label>` : ""}
${buttons
  .map((label, index) => {
    const marks = `${index === main ? ' class="main" autofocus' : ""}${index === cancelId ? " data-cancel" : ""}`;
    return `<button name="button" value="${index}"${marks}>${escapeHtml(label)}</button>`;
  })
  .join("")}</form></main>`,
  );
  const form = await askOnPage(html, { width: 480, height: 220, signal: options.signal });
  // The button values are indexes into `buttons`, so the submitted number is the response. Without
  // a form, the checkbox counts as unchecked, even if it was checked at first.
  return { response: form ? Number(form.get("button")) : cancelId, checkboxChecked: form?.has("checked") ?? false };
}

/** Resolves a path that the person typed, relative to their home folder. `~` is supported. */
const fromTyped = (text: string) => resolve(homedir(), text.trim().replace(/^~(?=\/|$)/, homedir()));

/** Returns the HTML list of a folder's entries. Hidden ones aren't listed, but can be typed. */
function folderListHtml(folder: string, withFiles: boolean): string {
  let names: { name: string; isFolder: boolean }[] = [];
  try {
    // `isFolder` follows symbolic links, so a link to a folder is listed as a folder. Folders come
    // before files, each group sorted by name.
    names = readdirSync(folder, { withFileTypes: true })
      .map((entry) => ({ name: entry.name, isFolder: isFolder(join(folder, entry.name)) }))
      .filter(({ name, isFolder }) => !name.startsWith(".") && (isFolder || withFiles))
      .sort((one, other) => Number(other.isFolder) - Number(one.isFolder) || one.name.localeCompare(other.name));
  } catch {
    // The folder can't be read; a path can still be typed.
  }
  const row = (path: string, label: string) =>
    `<li><button name="go" value="${escapeHtml(path)}"><span>${escapeHtml(label)}</span></button>`;
  // The cut comes after the sort, so files are dropped before folders in a long list.
  const rows = names.slice(0, 500).map(({ name, isFolder }) => row(join(folder, name), isFolder ? `${name}/` : name));
  // A root folder is its own parent, so it gets no "../" row.
  return `<menu class="places" aria-label="In ${escapeHtml(folder)}">${dirname(folder) === folder ? "" : row(dirname(folder), "../")}${rows.join("")}</menu>`;
}
/**
 * `existsSync` comes first because `statSync` throws for a missing path or a broken link.
 */
const isFolder = (path: string) => existsSync(path) && statSync(path).isDirectory();

/**
 * `check` gets an absolute path. It returns the problem to show, or null to accept the path.
 */
type PathWords = { title: string; button: string; withFiles: boolean; check: (path: string) => string | null };
/**
 * `page` and `next` share `path`: a submitted form changes it, the next page is drawn from it, and
 * at the end it is the result.
 */
async function askPath(options: FileBox, { title: usual, button, withFiles, check }: PathWords) {
  const title = options.message ?? options.title ?? usual;
  let path = options.defaultPath ? fromTyped(options.defaultPath) : homedir();
  const page = (problem = "") => {
    // A path that doesn't exist yet shows its parent: `/home/me/new.txt` lists `/home/me`.
    const shown = isFolder(path) ? path : dirname(path);
    // The Enter key submits a form with its first submit button. The hidden "choose" button takes
    // that place; otherwise Enter would open the first folder of the list.
    return pageHtml(
      title,
      `<main role="dialog" aria-modal="true" aria-label="${escapeHtml(title)}"><h1>${escapeHtml(title)}</h1><p role="alert">${escapeHtml(problem)}</p><form>
<button name="button" value="choose" hidden></button>
<label>Path<input type="text" name="path" aria-label="Path" autofocus autocomplete="off" spellcheck="false" value="${escapeHtml(path)}"></label>${folderListHtml(shown, withFiles)}
<button name="button" value="cancel" data-cancel>Cancel</button>
<button name="button" value="choose" class="main">${escapeHtml(options.buttonLabel ?? button)}</button></form></main>`,
    );
  };
  // Returns the HTML of another page, or null to end the dialog with this form.
  const next = (form: URLSearchParams) => {
    const chosen = form.get("go");
    if (chosen) {
      // Keep the typed name of a new file when the folder changes.
      const name = options.defaultPath && !withFiles && !isFolder(path) ? basename(form.get("path") ?? path) : "";
      // With `new.txt` as the name, a click on `/home/me/docs` gives `/home/me/docs/new.txt`. A
      // click on a file only fills in its path; the person still has to confirm it.
      path = isFolder(chosen) ? join(chosen, name) : chosen;
      return page();
    }
    if (form.get("button") !== "choose" || !form.get("path")?.trim()) return null;
    // Stored before the check, so that a page with a problem shows the typed path again.
    path = fromTyped(form.get("path")!);
    const problem = check(path);
    return problem && page(problem);
  };
  const form = await askOnPage(page(), { width: 520, height: 420, next });
  // `next` also ends the dialog for a cancellation or an empty path, so the form has to be tested
  // again here.
  return form?.get("button") === "choose" && form.get("path")?.trim() ? path : null;
}

async function showOpenDialog(parent: ParentWindow | null | undefined | FileBox, given?: FileBox) {
  const options = optionsOf(parent, given) ?? {};
  const folder = options.properties?.includes("openDirectory") ?? false;
  const path = await askPath(options, {
    title: folder ? "Choose a folder" : "Choose a file",
    button: "Open",
    withFiles: !folder,
    check: (path) => {
      if (!existsSync(path)) return "There is nothing at that path.";
      return folder && !isFolder(path) ? "That is a file, not a folder." : null;
    },
  });
  return { canceled: path === null, filePaths: path === null ? [] : [path] };
}

async function mayReplace(path: string) {
  const message = `${basename(path)} already exists. Do you want to replace it?`;
  // "Replace" has index 0. "Cancel" is both the default button and the derived `cancelId`, so a
  // box that ends without an answer replaces nothing.
  return (await showMessageBox({ type: "warning", message, buttons: ["Replace", "Cancel"], defaultId: 1 })).response === 0;
}

async function showSaveDialog(parent: ParentWindow | null | undefined | FileBox, given?: FileBox) {
  const options = optionsOf(parent, given) ?? {};
  // If the person doesn't want to replace the file, the dialog starts again from the original
  // options.
  for (;;) {
    const path = await askPath(options, {
      title: "Save as",
      button: "Save",
      withFiles: false,
      check: (path) => (isFolder(path) ? "That is a folder. Add a name for the file." : null),
    });
    if (path === null || !existsSync(path) || (await mayReplace(path))) return { canceled: path === null, filePath: path ?? "" };
  }
}

/** Shows an error without blocking the caller, as in Electron. The application waits for the answer before it exits. */
function showErrorBox(title: string, content: string) {
  console.error(`[velmo] ${title}\n${content}`);
  // The `catch` keeps a failed box from becoming an unhandled rejection, and lets waiting code
  // continue.
  pendingError = showMessageBox({ type: "error", message: title, detail: content, buttons: ["OK"] }).catch(() => {});
}
let pendingError: Promise<unknown> | null = null;

/** Resolves when the last error box was answered, or when no person can answer it. */
export function errorBoxClosed(): Promise<unknown> {
  if (!pendingError || app.hasScreen) return pendingError ?? Promise.resolve();
  if (!app.commandLine.hasSwitch("remote-debugging-port")) return Promise.resolve();
  // Without a screen, the box can still be answered through the debugging port, but the exit is
  // held up for at most 30 seconds.
  return Promise.race([pendingError, new Promise((done) => setTimeout(done, 30_000))]);
}

export const dialog = { showMessageBox, showOpenDialog, showSaveDialog, showErrorBox };
