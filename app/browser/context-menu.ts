/** The context menu of pages in the side panel. */
import type { ContextMenuParams, MenuItemConstructorOptions, WebContents } from "electron";
import { isBrowsableUrl } from "./addresses.ts";

/**
 * `reload` comes from the caller, so the menu doesn't decide how a page is reloaded.
 */
type Actions = { openInNewTab: (url: string) => void; reload: () => void; copy: (text: string) => void };

/**
 * Returns a menu template, not a menu. Enabled states are read once during the call, so each click
 * needs a new template.
 */
export function contextMenu(page: WebContents, clicked: ContextMenuParams, { openInNewTab, reload, copy }: Actions) {
  const { linkURL, isEditable, selectionText, editFlags, x, y } = clicked;
  const separator: MenuItemConstructorOptions = { type: "separator" };
  // This group and the two optional ones below end with their own separator, so a group that is
  // left out leaves no stray line.
  const link: MenuItemConstructorOptions[] = [
    { label: "Open Link in New Tab", click: () => openInNewTab(linkURL) },
    { label: "Copy Link Address", click: () => copy(linkURL) },
    separator,
  ];
  const edit: MenuItemConstructorOptions[] = [
    { role: "undo", enabled: editFlags.canUndo },
    { role: "redo", enabled: editFlags.canRedo },
    separator,
    { role: "cut", enabled: editFlags.canCut },
    { role: "copy", enabled: editFlags.canCopy },
    { role: "paste", enabled: editFlags.canPaste },
    { role: "selectAll" },
    separator,
  ];
  const history = page.navigationHistory;
  // Comes last in every menu and therefore has no separator at its end.
  const always: MenuItemConstructorOptions[] = [
    { label: "Back", enabled: history.canGoBack(), click: () => history.goBack() },
    { label: "Forward", enabled: history.canGoForward(), click: () => history.goForward() },
    { label: "Reload", click: reload },
    // `inspectElement` is missing in hosts without DevTools.
    ...(page.inspectElement ? [separator, { label: "Inspect Element", click: () => page.inspectElement?.(x, y) }] : []),
  ];
  // For text selected outside a field, where copying is the only edit offered.
  const selected: MenuItemConstructorOptions[] = selectionText ? [{ role: "copy" }, separator] : [];
  // A link that `isBrowsableUrl` refuses gets neither link entry, not even the one for copying.
  // Editable fields skip `selected`, since `edit` already contains Copy.
  return [...(linkURL && isBrowsableUrl(linkURL) ? link : []), ...(isEditable ? edit : selected), ...always];
}
