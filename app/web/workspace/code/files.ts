import * as Y from "yjs";
import { MAX_CODE_IN_WORDS, MAX_CODE_LENGTH } from "../../../common/code-document.ts";
import { oncePerFrame } from "../../foundation/next-frame.ts";
import { addToast } from "../../ui/index.ts";

/** The files of one app, by their paths. */
export type Files = Y.Map<Y.Text>;
export type FileChangeStatus = "added" | "deleted" | "modified" | "unchanged";
/** `statuses` is null where nothing is compared. */
export type FileList = { names: readonly string[]; statuses: ReadonlyMap<string, FileChangeStatus> | null };

export const filesIn = (document: Y.Doc, root: string): Files => document.getMap<Y.Text>(root);

/** Whether so many more characters still fit into the code that this document holds; says so where they don't. */
export function hasRoom(document: Y.Doc, more: number): boolean {
  if (more <= 0) return true;
  const texts = [...document.share.keys()].flatMap((root) => [...filesIn(document, root).values()]);
  const size = texts.reduce((sum, text) => sum + (text instanceof Y.Text ? text.length : 0), more);
  if (size <= MAX_CODE_LENGTH) return true;
  const would = (size / 1_000_000).toLocaleString("en-US", { maximumFractionDigits: 1 });
  addToast({
    title: "That doesn’t fit into the code",
    description: `${MAX_CODE_IN_WORDS} With this they would hold ${would} million. Nothing else was changed.`,
    variant: "error",
  });
  return false;
}

const has = (files: Files, name: string) => files.get(name) instanceof Y.Text;
/** Whether only one of the two has the file, or its texts are different. */
export function fileDiffers(base: Files, branch: Files, name: string): boolean {
  if (has(base, name) !== has(branch, name)) return true;
  return has(base, name) && base.get(name)!.toString() !== branch.get(name)!.toString();
}

/** The files that these changes touch. */
export const changedKeysOf = (events: readonly Y.YEvent<Y.AbstractType<unknown>>[]): string[] =>
  events.flatMap((event) => (event.path.length ? [String(event.path[0])] : [...event.changes.keys.keys()]));

/** "utils.ts" becomes "utils-2.ts", or the next number that is free. */
export function freeName(files: Files, name: string): string {
  const dot = name.lastIndexOf(".");
  const end = dot > name.lastIndexOf("/") + 1 ? dot : name.length;
  for (let number = 2; ; number++) {
    const free = `${name.slice(0, end)}-${number}${name.slice(end)}`;
    if (!files.has(free)) return free;
  }
}

/** The files to list, and how a branch changes each, kept true once for each frame. Only what was touched is compared again. */
export class FileChanges {
  #base: Files;
  #branch: Files | null;
  #differing: Set<string>;
  #touched = new Set<string>();
  /** What stands under the names: another text under the same one is another file. */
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
      // Nobody listened until now.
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

  // By the units of their texts, so that everybody sees one order.
  #names = () => {
    const entries = [...this.#base, ...(this.#branch ?? [])];
    return [...new Set(entries.flatMap(([name, text]) => (text instanceof Y.Text ? [name] : [])))].sort();
  };
  #note = (events: Y.YEvent<Y.AbstractType<unknown>>[]) => {
    const listed = events.some(({ path }) => !path.length);
    if (!this.#branch && !listed) return;
    for (const name of changedKeysOf(events)) this.#touched.add(name);
    // What can be chosen, named or deleted is never a frame behind.
    if (listed) this.#update();
    else this.#frame.ask();
  };
  #read(): FileList {
    const [base, branch] = [this.#base, this.#branch];
    const names = this.#names();
    if (!branch) return { names, statuses: null };
    const statusOf = (name: string): FileChangeStatus =>
      !has(base, name) ? "added" : !has(branch, name) ? "deleted" : this.#differing.has(name) ? "modified" : "unchanged";
    return { names, statuses: new Map(names.map((name) => [name, statusOf(name)])) };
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
      next.names.every((name, at) => name === before.names[at] && next.statuses?.get(name) === before.statuses?.get(name));
    this.#texts = texts;
    if (isSame) return;
    this.#list = next;
    for (const listener of this.#listeners) listener();
  }
}
