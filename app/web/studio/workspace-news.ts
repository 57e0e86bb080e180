/** How pages tell the lists of workspaces that one was deleted or has another title. Known until the page is reloaded. */
import type { BrimloSummary } from "../../../server-api/index.ts";

const DELETED_EVENT = "brimlos:workspace-deleted";
const TITLE_EVENT = "brimlos:workspace-title";
const deleted = new Set<string>();
const titles = new Map<string, string>();

function listen<Detail>(name: string, listener: (detail: Detail) => void): () => void {
  const receive = (event: Event) => listener((event as CustomEvent<Detail>).detail);
  window.addEventListener(name, receive);
  return () => window.removeEventListener(name, receive);
}

export function announceWorkspaceDeleted(id: string): void {
  deleted.add(id);
  window.dispatchEvent(new CustomEvent(DELETED_EVENT, { detail: id }));
}
export const isWorkspaceDeleted = (id: string) => deleted.has(id);
export const onWorkspaceDeleted = (listener: (id: string) => void) => listen(DELETED_EVENT, listener);

export function announceWorkspaceTitle(id: string, title: string): void {
  if (!title || titles.get(id) === title) return;
  titles.set(id, title);
  window.dispatchEvent(new CustomEvent(TITLE_EVENT, { detail: { id, title } }));
}
export const onWorkspaceTitle = (listener: (id: string, title: string) => void) =>
  listen<{ id: string; title: string }>(TITLE_EVENT, ({ id, title }) => listener(id, title));

/** A list from the server, with the titles that are newer. */
export const applyAnnouncedTitles = <Item extends Pick<BrimloSummary, "id" | "title">>(workspaces: readonly Item[]): Item[] =>
  workspaces.map((workspace) => {
    const title = titles.get(workspace.id);
    return title === undefined || title === workspace.title ? workspace : { ...workspace, title };
  });
