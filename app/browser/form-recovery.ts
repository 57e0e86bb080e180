/**
 * Form recovery: stores what the person types on web pages, except secrets, for 7 days. After a page was closed, reloaded or crashed, the
 * texts can be restored when its URL is shown again, also after a restart.
 */
import type { WebContents } from "electron";
import type { BrowserTabState } from "../bridge/records.ts";
import { canPersistDraft } from "../common/can-persist-draft.ts";
import { isSecretField } from "./agent/protected-fields.ts";
import { type FieldInput, type FormInputReport, WORLD } from "./form-input-script.ts";
import { askPageScripts } from "./page-connection.ts";

type StoredText = Omit<FieldInput, "about"> & {
  label: string;
  document: string;
  frame: string;
  /** Whether the text was typed in a popup window of the page. */
  isInWindow: boolean;
  load: string;
  /** The page's URL when the text was typed, and its last URL while the text was still in the field. */
  urls: [string, string];
};
export type FormRecovery = ReturnType<typeof createFormRecovery>;

const DAYS = 7;
const MAX = 500;
const SAVE_MS = 1_000;

const urlWithoutFragment = (url: string) => url.split("#")[0]!;
export function readKept(stored: string | null): StoredText[] | null {
  try {
    const kept = JSON.parse(stored ?? "null");
    return Array.isArray(kept) && kept.every((one) => typeof one?.words === "string" && Array.isArray(one.urls)) ? kept : null;
  } catch {
    return null;
  }
}

/** `file`: storage that survives a restart, if encryption is available. */
export function createFormRecovery(file: { load: () => StoredText[] | null; save: (kept: StoredText[]) => unknown }) {
  let kept = file.load() ?? [];
  let saving: NodeJS.Timeout | undefined;
  /** The page of each document seen since the start, and the ids of documents that are still open. */
  const pages = new Map<string, WebContents>();
  const open = new Set<string>();
  /** The tab that opened each popup window. Texts from a popup are offered for recovery in that tab. */
  const openers = new Map<WebContents, WebContents>();
  /** Id of each page's current load, shared by all of its frames. */
  const loads = new WeakMap<WebContents, string>();
  /** Texts whose field wasn't found when they were restored. */
  const unplacedTexts = new Set<string>();
  /** Texts that were restored or discarded. Pages may still report them. */
  const done = new Set<string>();
  const entryKey = ({ document, id }: StoredText) => `${document} ${id}`;
  const openerOf = ({ document }: StoredText) => openers.get(pages.get(document)!);
  const windowsOf = (page: WebContents) =>
    [...openers].flatMap(([opened, opener]) => (opener === page && !opened.isDestroyed() ? [opened] : []));

  function save() {
    clearTimeout(saving);
    saving = undefined;
    file.save(kept);
  }
  function set(all: StoredText[]) {
    const oldest = Date.now() - DAYS * 86_400_000;
    kept = all.filter(({ at }) => at > oldest).slice(-MAX);
    saving ??= setTimeout(save, SAVE_MS).unref();
  }
  const isLost = ({ document, isThere }: StoredText) => !isThere || !open.has(document);
  /** Texts of the last load of this URL, or of the page's popups, that are no longer in their fields. */
  function lostAt(page: WebContents): StoredText[] {
    const url = urlWithoutFragment(page.getURL());
    const lost = kept
      .filter((one) => (one.urls.includes(url) || openerOf(one) === page) && isLost(one))
      .toSorted((one, other) => one.at - other.at);
    return lost.filter(({ load }) => load === lost.at(-1)?.load);
  }
  function drop(all: readonly StoredText[]) {
    const names = all.map(entryKey);
    for (const name of names) done.add(name);
    set(kept.filter((one) => !names.includes(entryKey(one))));
  }

  return {
    /** Marks all documents of a page as closed, after a navigation or when the page was destroyed. */
    left(page: WebContents) {
      const gone = [...open].filter((document) => pages.get(document) === page);
      for (const document of gone) open.delete(document);
      loads.delete(page);
      if (gone.length && saving) save();
    },
    /** Records that a popup window was opened from a tab, directly or by another popup. */
    opened: (window: WebContents, tab: WebContents) => void openers.set(window, tab),
    hear(page: WebContents, { document, frame, fields }: FormInputReport) {
      open.add(document);
      pages.set(document, page);
      const opener = openers.get(page);
      const home = opener && !opener.isDestroyed() ? opener : page;
      const load = loads.get(home) ?? document;
      loads.set(home, load);
      const before = kept.filter((one) => one.document === document);
      const url = urlWithoutFragment(home.getURL());
      const place = { document, frame, load, isInWindow: opener !== undefined };
      const now = fields
        .filter(({ about, words }) => !isSecretField(about) && canPersistDraft(words))
        .map(({ about, ...one }): StoredText => {
          // Preserve the stored URLs: the page may have changed its URL since, without a load.
          const known = before.find(({ id, at }) => id === one.id && at === one.at);
          return { ...one, label: about.label.trim().slice(0, 100), ...place, urls: known?.urls ?? [url, url] };
        })
        .filter((one) => !done.has(entryKey(one)));
      set([...kept.filter((one) => one.document !== document), ...now]);
    },
    /** Updates the URLs after `history.pushState`, for example when a page has saved a draft and given it a URL. */
    moved(page: WebContents) {
      const url = urlWithoutFragment(page.getURL());
      const isHere = (one: StoredText) => pages.get(one.document) === page || openerOf(one) === page;
      set(kept.map((one) => (isHere(one) && !isLost(one) ? { ...one, urls: [one.urls[0], url] } : one)));
    },
    /** Number of texts typed on the page that are no longer in their fields. */
    async lostFrom(page: WebContents): Promise<number> {
      const own = () => kept.filter(({ document }) => pages.get(document) === page);
      // Make the page report its latest changes first.
      if (own().length) await askPageScripts(page, WORLD, "globalThis.velmoLook?.()", 500).catch(() => {});
      return own().filter(isLost).length;
    },
    /** The recovery state that the tab shows. */
    stateFor(page: WebContents): BrowserTabState["written"] {
      const lost = lostAt(page);
      const isClosed = ({ isInWindow }: StoredText) => isInWindow && !windowsOf(page).length;
      const placed = lost.filter((one) => !unplacedTexts.has(entryKey(one)) && !isClosed(one));
      if (placed.some(({ byPerson }) => !byPerson)) return "kept";
      if (placed.length < lost.length) return "homeless";
      return placed.length ? "left" : null;
    },
    async putBack(page: WebContents) {
      const lost = lostAt(page);
      // If one field had several texts, restore the newest.
      const last = [...new Map(lost.map((one) => [`${one.isInWindow} ${one.frame} ${one.place}`, one])).values()];
      async function putInto(place: WebContents, all: readonly StoredText[]): Promise<StoredText[]> {
        const put = `globalThis.velmoPutBack?.(${JSON.stringify(all)})`;
        const answers = all.length ? await askPageScripts<number[]>(place, WORLD, put, 2_000).catch(() => []) : [];
        return answers.flatMap(({ answer }) => answer.map((at) => all[at]!));
      }
      const [inPage, inWindows] = [false, true].map((is) => last.filter(({ isInWindow }) => isInWindow === is));
      const put = [putInto(page, inPage!), ...windowsOf(page).map((opened) => putInto(opened, inWindows!))];
      const found = (await Promise.all(put)).flat();
      for (const one of last) if (!found.includes(one)) unplacedTexts.add(entryKey(one));
      drop(found);
    },
    /** All lost texts joined into one, for the clipboard. */
    textFor(page: WebContents) {
      const lost = lostAt(page);
      return lost.map(({ label, words }) => (lost.length > 1 && label ? `${label}: ${words}` : words)).join("\n");
    },
    forget: (page: WebContents) => drop(lostAt(page)),
    /** Deletes all texts except those of open documents and of the given URLs. */
    forgetBut(urls: readonly string[]) {
      const spared = urls.map(urlWithoutFragment);
      set(kept.filter((one) => open.has(one.document) || one.urls.some((url) => spared.includes(url))));
      save();
    },
  };
}
