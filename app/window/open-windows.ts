import { BaseWindow } from "electron";

const aside = new Set<BaseWindow>();

/** Returns the windows that the person has open. */
export const openWindows = () => BaseWindow.getAllWindows().filter((window) => !window.isDestroyed() && !aside.has(window));

/** Excludes a window from `openWindows`: the hidden window of a page check, or a popup that a web page opened, such as for a sign-in. */
export function excludeWindow(window: BaseWindow) {
  aside.add(window);
  window.once("closed", () => aside.delete(window));
}

/** Closes the excluded windows after the person's last one. Otherwise the application would keep running. */
export function closeExcludedWindows() {
  for (const window of aside) window.destroy();
}
