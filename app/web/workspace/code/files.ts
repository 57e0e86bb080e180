import * as Y from "yjs";
import { MAX_CODE_LENGTH, MAX_CODE_MESSAGE } from "../../../common/code-document.ts";
import { oncePerFrame } from "../../foundation/next-frame.ts";
import { addToast } from "../../ui/index.ts";

/** The files of an app, by path. */
export type Files = Y.Map<Y.Text>;
export type FileChangeStatus = "added" | "deleted" | "modified" | "unchanged";
/** `fileChangeStatuses` is null if there is nothing to compare with. */
export type FileList = { names: readonly string[]; fileChangeStatuses: ReadonlyMap<string, FileChangeStatus> | null };

export const filesIn = (document: Y.Doc, root: string): Files => document.getMap<Y.Text>(root);

/** Returns the parts of a data URL if the text is an image. Agents store images like this, because an app's files are texts. */
export function readImageUrl(text: string): { type: string; data: string } | null {
  const [head, type] = /^data:(image\/[\w.+-]+);base64,/.exec(text) ?? [];
  return head && type ? { type, data: text.slice(head.length) } : null;
}

/** Returns whether `more` characters fit into the size limit of the workspace's code. Shows an error if not. */
export function hasRoom(document: Y.Doc, more: number): boolean {
  if (more <= 0) return true;
  const texts = [...document.share.keys()].flatMap((root) => [...filesIn(document, root).values()]);
  const size = texts.reduce((sum, text) => sum + (text instanceof Y.Text ? text.length : 0), more);
  if (size <= MAX_CODE_LENGTH) return true;
  const would = (size / 1_000_000).toLocaleString("en-US", { maximumFractionDigits: 1 });
  addToast({
    title: "That doesn’t fit into the code",
    description: `${MAX_CODE_MESSAGE} With this they would hold ${would} million. Nothing else was changed.`,
    variant: "error",
  });
  return false;
}

const has = (files: Files, name: string) => files.get(name) instanceof Y.Text;
/** Returns whether the file exists on one side only, or has different texts. */
export function fileDiffers(base: Files, branch: Files, name: string): boolean {
  if (has(base, name) !== has(branch, name)) return true;
  return has(base, name) && base.get(name)!.toString() !== branch.get(name)!.toString();
}

/** Returns the names of the changed files. */
export const changedKeysOf = (events: readonly Y.YEvent<Y.AbstractType<unknown>>[]): string[] =>
  events.flatMap((event) => (event.path.length ? [String(event.path[0])] : [...event.changes.keys.keys()]));

/** Returns the first unused name of the form "utils-2.ts". */
export function freeName(files: Files, name: string): string {
  const dot = name.lastIndexOf(".");
  const end = dot > name.lastIndexOf("/") + 1 ? dot : name.length;
  for (let number = 2; ; number++) {
    const free = `${name.slice(0, end)}-${number}${name.slice(end)}`;
    if (!files.has(free)) return free;
  }
}

/** Live list of files with their change status. Updates at most once per frame, and compares only files that were touched. */
export class FileChanges {
  #base: Files;
  #branch: Files | null;
  #differing: Set<string>;
  #touched = new Set<string>();
  /** The texts of the files. A new text object under the same name is another file. */
  #texts: readonly unknown[];
  #list: FileList;
  #listeners = new Set<() => void>();
  #frame = oncePerFrame(() => this.#update());

  constructor(base: Files, branch: Files | null) {
    this.#base = base;
    this.#branch = branch;
    this.#differing = new Set(branch ? this.#names().filter((name) => fileDiffers(base, branch, name)) : []);
    this.#list = this.#read();
    this.#texts = this.#textsOf(this.#list);
  }

  get = () => this.#list;
  subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    if (this.#listeners.size === 1) {
      this.#base.observeDeep(this.#note);
      this.#branch?.observeDeep(this.#note);
      // Without listeners, no changes were recorded, so compare all files.
      for (const name of this.#names()) this.#touched.add(name);
      this.#update();
    }
    return () => {
      this.#listeners.delete(listener);
      if (this.#listeners.size) return;
      this.#base.unobserveDeep(this.#note);
      this.#branch?.unobserveDeep(this.#note);
      this.#frame.cancel();
    };
  };

  // Sorted by UTF-16 code units, so that the order doesn't depend on the locale.
  #names = () => {
    const entries = [...this.#base, ...(this.#branch ?? [])];
    return [...new Set(entries.flatMap(([name, text]) => (text instanceof Y.Text ? [name] : [])))].sort();
  };
  #note = (events: Y.YEvent<Y.AbstractType<unknown>>[]) => {
    const listed = events.some(({ path }) => !path.length);
    if (!this.#branch && !listed) return;
    for (const name of changedKeysOf(events)) this.#touched.add(name);
    // Changes of the list itself are applied immediately, because the person may select, rename or delete files.
    if (listed) this.#update();
    else this.#frame.ask();
  };
  #read(): FileList {
    const [base, branch] = [this.#base, this.#branch];
    const names = this.#names();
    if (!branch) return { names, fileChangeStatuses: null };
    const statusOf = (name: string): FileChangeStatus =>
      !has(base, name) ? "added" : !has(branch, name) ? "deleted" : this.#differing.has(name) ? "modified" : "unchanged";
    return { names, fileChangeStatuses: new Map(names.map((name) => [name, statusOf(name)])) };
  }
  #textsOf = ({ names }: FileList) => [this.#base, this.#branch].flatMap((files) => names.map((name) => files?.get(name)));
  #update() {
    if (this.#branch) {
      for (const name of this.#touched) {
        if (fileDiffers(this.#base, this.#branch, name)) this.#differing.add(name);
        else this.#differing.delete(name);
      }
    }
    this.#touched.clear();
    const before = this.#list;
    const next = this.#read();
    const texts = this.#textsOf(next);
    const isSame =
      texts.every((text, at) => text === this.#texts[at]) &&
      next.names.length === before.names.length &&
      next.names.every(
        (name, at) => name === before.names[at] && next.fileChangeStatuses?.get(name) === before.fileChangeStatuses?.get(name),
      );
    this.#texts = texts;
    if (isSame) return;
    this.#list = next;
    for (const listener of this.#listeners) listener();
  }
}
