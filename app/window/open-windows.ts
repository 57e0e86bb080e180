import { BaseWindow } from "electron";

const aside = new Set<BaseWindow>();

/** The windows that a person has open. */
export const openWindows = () => BaseWindow.getAllWindows().filter((window) => !window.isDestroyed() && !aside.has(window));

/**
 * Keeps a window that isn't a person's own from coming forward in place of theirs: that of a page check, which nobody is to see, or
 * one that a web page opened, such as for signing in.
 */
export function keepAside(window: BaseWindow) {
  aside.add(window);
  window.once("closed", () => aside.delete(window));
}

/** Ends what would keep the application running once a person has closed the last window of their own. */
export function closeAside() {
  for (const window of aside) window.destroy();
}
