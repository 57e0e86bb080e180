/**
 * Events about deleted and renamed workspaces, for all lists of workspaces in this window. `moment` is a logical clock: an event overrides
 * lists that were requested before it, but not newer ones, which may contain later changes.
 */
import type { BrimloSummary } from "../../../server-api/index.ts";

const DELETED_EVENT = "brimlos:workspace-deleted";
const TITLE_EVENT = "brimlos:workspace-title";
type Titled = { id: string; title: string };

let moment = 0;
let lastAsked = 0;
const deleted = new Map<string, number>();
const titles = new Map<string, { title: string; at: number }>();

function listen<Detail>(name: string, listener: (detail: Detail) => void): () => void {
  const receive = (event: Event) => listener((event as CustomEvent<Detail>).detail);
  window.addEventListener(name, receive);
  return () => window.removeEventListener(name, receive);
}

export function announceWorkspaceDeleted(id: string): void {
  deleted.set(id, ++moment);
  window.dispatchEvent(new CustomEvent(DELETED_EVENT, { detail: id }));
}
export const onWorkspaceDeleted = (listener: (id: string) => void) => listen(DELETED_EVENT, listener);

export function announceWorkspaceTitle(id: string, title: string): void {
  const known = titles.get(id);
  // Skip known titles, unless a list was requested since: that list may contain another title.
  if (!title || (known?.title === title && known.at > lastAsked)) return;
  titles.set(id, { title, at: ++moment });
  window.dispatchEvent(new CustomEvent(TITLE_EVENT, { detail: { id, title } }));
}
export const onWorkspaceTitle = (listener: (news: Titled) => void) => listen<Titled>(TITLE_EVENT, listener);

/** Call this before requesting a list, and pass the result to `applyWorkspaceEvents`. */
export function beginList(): number {
  lastAsked = moment;
  return moment;
}
/** Applies the events that happened after the list was requested. */
export const applyWorkspaceEvents = <Item extends Pick<BrimloSummary, "id" | "title">>(
  list: readonly Item[],
  asked: number,
): Item[] =>
  list
    .filter(({ id }) => !((deleted.get(id) ?? 0) > asked))
    .map((item) => {
      const news = titles.get(item.id);
      return news && news.at > asked && news.title !== item.title ? { ...item, title: news.title } : item;
    });
