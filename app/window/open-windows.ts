import { BaseWindow } from "electron";

const unseen = new Set<BaseWindow>();

/** The windows that a person has open. */
export const openWindows = () => BaseWindow.getAllWindows().filter((window) => !window.isDestroyed() && !unseen.has(window));

/** Keeps a window that nobody is to see, such as that of a page check, from coming forward in place of a person's own. */
export function keepUnseen(window: BaseWindow) {
  unseen.add(window);
  window.once("closed", () => unseen.delete(window));
}

/** Ends what would keep the application running, unseen, once a person has closed the last window. */
export function closeUnseen() {
  for (const window of unseen) window.destroy();
}
