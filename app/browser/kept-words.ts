/**
 * Whatever the person writes on web pages, Velmo keeps a copy, but for what fields for secrets hold. So a page may go at any time
 * and by anybody's doing: what stood in its fields can be put back when its address is shown again, also after the next start.
 */
import type { WebContents } from "electron";
import type { JsonFile } from "../common/json-file.ts";
import { protectedFieldReason } from "./agent/protected-fields.ts";
import { askBeside } from "./page-connection.ts";
import { type Told, WORLD, type Written } from "./typed-words.ts";

type Kept = Omit<Written, "about"> & { label: string; document: string; frame: string; url: string; load: string };
export type KeptWords = ReturnType<typeof createKeptWords>;

const DAYS = 7;
const MOST = 500;
const SAVE_MS = 1_000;

const addressOf = (url: string) => url.split("#")[0]!;
export const readKept = (stored: unknown): Kept[] | null =>
  Array.isArray(stored) && stored.every((one) => typeof one?.words === "string" && typeof one.url === "string") ? stored : null;

export function createKeptWords(file: Pick<JsonFile<Kept[]>, "load" | "save">) {
  let kept = file.load() ?? [];
  let saving: NodeJS.Timeout | undefined;
  /** The pages of this run's documents, and those documents that are open. */
  const pages = new Map<string, number>();
  const open = new Set<string>();
  /** The load of each page, which all of its frames share. */
  const loads = new WeakMap<WebContents, string>();
  /** What has no place any more on the page that it was written on. */
  const homeless = new Set<string>();
  const nameOf = ({ document, id }: Kept) => `${document} ${id}`;

  function save() {
    clearTimeout(saving);
    saving = undefined;
    file.save(kept);
  }
  function set(all: Kept[]) {
    const oldest = Date.now() - DAYS * 86_400_000;
    kept = all.filter(({ at }) => at > oldest).slice(-MOST);
    saving ??= setTimeout(save, SAVE_MS).unref();
  }
  const isLost = ({ document, isThere }: Kept) => !isThere || !open.has(document);
  /** What was last written at the page's address and isn't there any more. */
  function lostAt(page: WebContents): Kept[] {
    const url = addressOf(page.getURL());
    const lost = kept.filter((one) => one.url === url && isLost(one)).toSorted((one, other) => one.at - other.at);
    return lost.filter(({ load }) => load === lost.at(-1)?.load);
  }

  return {
    /** Forgets which documents of a page are open: another one is there, or none. */
    left(page: WebContents) {
      const gone = [...open].filter((document) => pages.get(document) === page.id);
      for (const document of gone) open.delete(document);
      loads.delete(page);
      if (gone.length && saving) save();
    },
    hear(page: WebContents, { document, frame, fields }: Told) {
      open.add(document);
      pages.set(document, page.id);
      const load = loads.get(page) ?? document;
      loads.set(page, load);
      const before = kept.filter((one) => one.document === document);
      const url = addressOf(page.getURL());
      const now = fields
        .filter(({ about }) => protectedFieldReason(about) === null)
        .map(({ about, ...one }) => {
          // A page may have gone to another address since, without a load.
          const known = before.find(({ id, at }) => id === one.id && at === one.at);
          return { ...one, label: about.label.trim().slice(0, 100), document, frame, load, url: known?.url ?? url };
        });
      set([...kept.filter((one) => one.document !== document), ...now]);
    },
    /** How much of what was written on a page, whatever it showed, has gone from there by now. */
    async lostFrom(page: WebContents): Promise<number> {
      const own = () => kept.filter(({ document }) => pages.get(document) === page.id);
      // What was done a moment ago may not be told yet.
      if (own().length) await askBeside(page, WORLD, "globalThis.velmoLook?.()", 500).catch(() => {});
      return own().filter(isLost).length;
    },
    /** What the tab says of it. */
    stateFor(page: WebContents): "kept" | "homeless" | null {
      const lost = lostAt(page);
      return lost.length ? (lost.every((one) => homeless.has(nameOf(one))) ? "homeless" : "kept") : null;
    },
    async putBack(page: WebContents) {
      const lost = lostAt(page);
      const put = `globalThis.velmoPutBack?.(${JSON.stringify(lost)})`;
      const answers = await askBeside<number[]>(page, WORLD, put, 2_000).catch(() => []);
      const done = answers.flatMap(({ answer }) => answer);
      for (const [at, one] of lost.entries()) if (!done.includes(at)) homeless.add(nameOf(one));
      const names = lost.map(nameOf);
      set(kept.filter((one) => !names.includes(nameOf(one)) || homeless.has(nameOf(one))));
    },
    /** All of it as one text. */
    textFor(page: WebContents) {
      const lost = lostAt(page);
      return lost.map(({ label, words }) => (lost.length > 1 && label ? `${label}: ${words}` : words)).join("\n");
    },
    async forget(page: WebContents) {
      const lost = lostAt(page);
      // The page tells again what it has taken away itself.
      await askBeside(page, WORLD, "globalThis.velmoForget?.()", 500).catch(() => {});
      const names = lost.map(nameOf);
      set(kept.filter((one) => !names.includes(nameOf(one))));
    },
    /** Forgets all but what was written at some addresses. */
    forgetBut(urls: readonly string[]) {
      const spared = urls.map(addressOf);
      set(kept.filter(({ url }) => spared.includes(url)));
      save();
    },
  };
}
