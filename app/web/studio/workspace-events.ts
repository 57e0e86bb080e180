/**
 * How pages tell the lists of workspaces that one is gone for the person or has another title. What is announced holds for lists that were
 * asked for before it; the server knows it by the time of the next one, and perhaps something newer.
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
  // A list that was asked for since may have brought another one.
  if (!title || (known?.title === title && known.at > lastAsked)) return;
  titles.set(id, { title, at: ++moment });
  window.dispatchEvent(new CustomEvent(TITLE_EVENT, { detail: { id, title } }));
}
export const onWorkspaceTitle = (listener: (news: Titled) => void) => listen<Titled>(TITLE_EVENT, listener);

/** Called when a list is asked for; `withNews` needs the answer. */
export function beginList(): number {
  lastAsked = moment;
  return moment;
}
/** A list from the server, with what was announced since it was asked for. */
export const withNews = <Item extends Pick<BrimloSummary, "id" | "title">>(list: readonly Item[], asked: number): Item[] =>
  list
    .filter(({ id }) => !((deleted.get(id) ?? 0) > asked))
    .map((item) => {
      const news = titles.get(item.id);
      return news && news.at > asked && news.title !== item.title ? { ...item, title: news.title } : item;
    });
