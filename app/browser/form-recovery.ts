/**
 * Whatever the person writes on web pages, Velmo keeps a copy, but for what fields for secrets hold. So a page may go at any time
 * and by anybody's doing: what stood in its fields can be put back when its address is shown again, also after the next start.
 */
import type { WebContents } from "electron";
import type { TabState } from "../bridge/records.ts";
import { canPersistDraft } from "../common/can-persist-draft.ts";
import { isSecretField } from "./agent/protected-fields.ts";
import { type Told, WORLD, type Written } from "./form-input-script.ts";
import { askPageScripts } from "./page-connection.ts";

type Kept = Omit<Written, "about"> & {
  label: string;
  document: string;
  frame: string;
  /** Whether it was written in a window that the page opened. */
  isInWindow: boolean;
  load: string;
  /** Where the page was when it was written, and where it was last while it stood there. */
  urls: [string, string];
};
export type FormRecovery = ReturnType<typeof createFormRecovery>;

const DAYS = 7;
const MAX = 500;
const SAVE_MS = 1_000;

const addressOf = (url: string) => url.split("#")[0]!;
export function readKept(stored: string | null): Kept[] | null {
  try {
    const kept = JSON.parse(stored ?? "null");
    return Array.isArray(kept) && kept.every((one) => typeof one?.words === "string" && Array.isArray(one.urls)) ? kept : null;
  } catch {
    return null;
  }
}

/** `file` outlasts this run, where it can. */
export function createFormRecovery(file: { load: () => Kept[] | null; save: (kept: Kept[]) => unknown }) {
  let kept = file.load() ?? [];
  let saving: NodeJS.Timeout | undefined;
  /** The pages of this run's documents, and those documents that are open. */
  const pages = new Map<string, WebContents>();
  const open = new Set<string>();
  /** The windows that pages opened, each with the tab that it began in: there, the person is offered what they wrote in it. */
  const openers = new Map<WebContents, WebContents>();
  /** The load of each page, which all of its frames share. */
  const loads = new WeakMap<WebContents, string>();
  /** Words whose field was not found again on their page. */
  const homeless = new Set<string>();
  /** Words that the person is done with, though pages still report them. */
  const done = new Set<string>();
  const nameOf = ({ document, id }: Kept) => `${document} ${id}`;
  const openerOf = ({ document }: Kept) => openers.get(pages.get(document)!);
  const windowsOf = (page: WebContents) =>
    [...openers].flatMap(([opened, opener]) => (opener === page && !opened.isDestroyed() ? [opened] : []));

  function save() {
    clearTimeout(saving);
    saving = undefined;
    file.save(kept);
  }
  function set(all: Kept[]) {
    const oldest = Date.now() - DAYS * 86_400_000;
    kept = all.filter(({ at }) => at > oldest).slice(-MAX);
    saving ??= setTimeout(save, SAVE_MS).unref();
  }
  const isLost = ({ document, isThere }: Kept) => !isThere || !open.has(document);
  /** What was last written at the page's address, or in a window that it opened, and isn't there any more. */
  function lostAt(page: WebContents): Kept[] {
    const url = addressOf(page.getURL());
    const lost = kept
      .filter((one) => (one.urls.includes(url) || openerOf(one) === page) && isLost(one))
      .toSorted((one, other) => one.at - other.at);
    return lost.filter(({ load }) => load === lost.at(-1)?.load);
  }
  function drop(all: readonly Kept[]) {
    const names = all.map(nameOf);
    for (const name of names) done.add(name);
    set(kept.filter((one) => !names.includes(nameOf(one))));
  }

  return {
    /** Forgets which documents of a page are open: another one is there, or none. */
    left(page: WebContents) {
      const gone = [...open].filter((document) => pages.get(document) === page);
      for (const document of gone) open.delete(document);
      loads.delete(page);
      if (gone.length && saving) save();
    },
    /** A page, or a window that it opened, has opened another one. */
    opened: (window: WebContents, tab: WebContents) => void openers.set(window, tab),
    hear(page: WebContents, { document, frame, fields }: Told) {
      open.add(document);
      pages.set(document, page);
      const opener = openers.get(page);
      const home = opener && !opener.isDestroyed() ? opener : page;
      const load = loads.get(home) ?? document;
      loads.set(home, load);
      const before = kept.filter((one) => one.document === document);
      const url = addressOf(home.getURL());
      const place = { document, frame, load, isInWindow: opener !== undefined };
      const now = fields
        .filter(({ about, words }) => !isSecretField(about) && canPersistDraft(words))
        .map(({ about, ...one }): Kept => {
          // A page may have gone to another address since, without a load.
          const known = before.find(({ id, at }) => id === one.id && at === one.at);
          return { ...one, label: about.label.trim().slice(0, 100), ...place, urls: known?.urls ?? [url, url] };
        })
        .filter((one) => !done.has(nameOf(one)));
      set([...kept.filter((one) => one.document !== document), ...now]);
    },
    /** The page has another address without a load, such as that of a draft which it has saved. */
    moved(page: WebContents) {
      const url = addressOf(page.getURL());
      const isHere = (one: Kept) => pages.get(one.document) === page || openerOf(one) === page;
      set(kept.map((one) => (isHere(one) && !isLost(one) ? { ...one, urls: [one.urls[0], url] } : one)));
    },
    /** How much of what was written on a page, whatever it showed, has gone from there by now. */
    async lostFrom(page: WebContents): Promise<number> {
      const own = () => kept.filter(({ document }) => pages.get(document) === page);
      // What was done a moment ago may not be told yet.
      if (own().length) await askPageScripts(page, WORLD, "globalThis.velmoLook?.()", 500).catch(() => {});
      return own().filter(isLost).length;
    },
    /** What the tab says of it. */
    stateFor(page: WebContents): TabState["written"] {
      const lost = lostAt(page);
      const isClosed = ({ isInWindow }: Kept) => isInWindow && !windowsOf(page).length;
      const placed = lost.filter((one) => !homeless.has(nameOf(one)) && !isClosed(one));
      if (placed.some(({ byPerson }) => !byPerson)) return "kept";
      if (placed.length < lost.length) return "homeless";
      return placed.length ? "left" : null;
    },
    async putBack(page: WebContents) {
      const lost = lostAt(page);
      // Of several texts from one field, the last.
      const last = [...new Map(lost.map((one) => [`${one.isInWindow} ${one.frame} ${one.place}`, one])).values()];
      async function putInto(place: WebContents, all: readonly Kept[]): Promise<Kept[]> {
        const put = `globalThis.velmoPutBack?.(${JSON.stringify(all)})`;
        const answers = all.length ? await askPageScripts<number[]>(place, WORLD, put, 2_000).catch(() => []) : [];
        return answers.flatMap(({ answer }) => answer.map((at) => all[at]!));
      }
      const [inPage, inWindows] = [false, true].map((is) => last.filter(({ isInWindow }) => isInWindow === is));
      const put = [putInto(page, inPage!), ...windowsOf(page).map((opened) => putInto(opened, inWindows!))];
      const found = (await Promise.all(put)).flat();
      for (const one of last) if (!found.includes(one)) homeless.add(nameOf(one));
      drop(found);
    },
    /** All of it as one text. */
    textFor(page: WebContents) {
      const lost = lostAt(page);
      return lost.map(({ label, words }) => (lost.length > 1 && label ? `${label}: ${words}` : words)).join("\n");
    },
    forget: (page: WebContents) => drop(lostAt(page)),
    /** Forgets all but what was written on the pages that are open, and at their addresses. */
    forgetBut(urls: readonly string[]) {
      const spared = urls.map(addressOf);
      set(kept.filter((one) => open.has(one.document) || one.urls.some((url) => spared.includes(url))));
      save();
    },
  };
}
