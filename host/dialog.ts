import { existsSync, statSync } from "node:fs";
import { basename, resolve } from "node:path";
import { app } from "./app.ts";
import { askOnPage } from "./ask-on-page.ts";
import { escapeHtml, pageHtml } from "./pages.ts";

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

// Electron takes an optional parent window first; the page of a dialog stands alone either way.
type ParentWindow = { contentView: unknown };
const optionsOf = <T extends object>(first: ParentWindow | null | undefined | T, second?: T) =>
  (!first || "contentView" in first ? second : first) as T;

async function showMessageBox(parent: ParentWindow | null | undefined | MessageBoxOptions, given?: MessageBoxOptions) {
  const options = optionsOf(parent, given);
  const buttons = options.buttons?.length ? options.buttons : ["OK"];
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
  const form = await askOnPage(html, { width: 480, height: 300 }, options.signal);
  return { response: form ? Number(form.get("button")) : cancelId, checkboxChecked: form?.has("checked") ?? false };
}

async function askPath(options: FileBox, words: { title: string; button: string; check: (path: string) => string | null }) {
  let path = options.defaultPath ?? "";
  let problem = "";
  for (;;) {
    const title = options.message ?? options.title ?? words.title;
    const html = pageHtml(
      title,
      `<main role="dialog" aria-modal="true" aria-label="${escapeHtml(title)}"><h1>${escapeHtml(title)}</h1><p role="alert">${escapeHtml(problem)}</p><form>
<label>Path<input type="text" name="path" aria-label="Path" autofocus value="${escapeHtml(path)}"></label>
<button type="submit" name="button" value="choose" class="main">${escapeHtml(options.buttonLabel ?? words.button)}</button>
<button type="submit" name="button" value="cancel" data-cancel>Cancel</button></form></main>`,
    );
    const form = await askOnPage(html, { width: 520, height: 260 });
    path = form?.get("path")?.trim() ?? "";
    if (form?.get("button") !== "choose" || !path) return null;
    path = resolve(path);
    problem = words.check(path) ?? "";
    if (!problem) return path;
  }
}

async function showOpenDialog(parent: ParentWindow | null | undefined | FileBox, given?: FileBox) {
  const options = optionsOf(parent, given) ?? {};
  const folder = options.properties?.includes("openDirectory") ?? false;
  const path = await askPath(options, {
    title: folder ? "Choose a folder" : "Choose a file",
    button: "Open",
    check: (path) => {
      if (!existsSync(path)) return "There is nothing at that path.";
      return folder && !statSync(path).isDirectory() ? "That is a file, not a folder." : null;
    },
  });
  return { canceled: path === null, filePaths: path === null ? [] : [path] };
}

async function mayReplace(path: string) {
  const message = `${basename(path)} already exists. Do you want to replace it?`;
  return (await showMessageBox({ type: "warning", message, buttons: ["Replace", "Cancel"], defaultId: 1 })).response === 0;
}

async function showSaveDialog(parent: ParentWindow | null | undefined | FileBox, given?: FileBox) {
  const options = optionsOf(parent, given) ?? {};
  for (;;) {
    const path = await askPath(options, { title: "Save as", button: "Save", check: () => null });
    if (path === null || !existsSync(path) || (await mayReplace(path))) return { canceled: path === null, filePath: path ?? "" };
  }
}

/** As in the shipping host, an error box needs no answer to go on; the application waits for it before it ends. */
function showErrorBox(title: string, content: string) {
  console.error(`[velmo] ${title}\n${content}`);
  pendingError = showMessageBox({ type: "error", message: title, detail: content, buttons: ["OK"] }).catch(() => {});
}
let pendingError: Promise<unknown> | null = null;

/** Settles when the last error box was answered, or when nobody can be there to answer it. */
export function errorAnswered(): Promise<unknown> {
  if (!pendingError || app.hasScreen) return pendingError ?? Promise.resolve();
  if (!app.commandLine.hasSwitch("remote-debugging-port")) return Promise.resolve();
  return Promise.race([pendingError, new Promise((done) => setTimeout(done, 30_000))]);
}

export const dialog = { showMessageBox, showOpenDialog, showSaveDialog, showErrorBox };
