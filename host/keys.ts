import { randomUUID } from "node:crypto";
import type { WebContents } from "./web-contents.ts";

/** Authenticates requests about keys, so that pages can't send them. */
export const KEY_SECRET = randomUUID();

/** The keyboard shortcuts of the application menu, in the form in which pages report them: modifiers in a fixed order, then the key. */
export const menuKeys = {
  /** Both are assigned by `menu.ts`, so that pages don't have to import the menu. */
  all: (): string[] => ["F10"],
  press: (_keys: string, _home: WebContents): void => {},
};

/** Runs the menu item of a keyboard shortcut. Returns false if there is none. `home` is the main page of the window with the focus. */
export function menuTakes(event: { key: string; control: boolean; alt: boolean; shift: boolean }, home: WebContents): boolean {
  const key = event.key.length > 1 ? event.key.toUpperCase() : event.key.toLowerCase();
  const name = [event.control && "Ctrl", event.alt && "Alt", event.shift && "Shift", key].filter(Boolean).join("+");
  if (!menuKeys.all().includes(name)) return false;
  menuKeys.press(name, home);
  return true;
}

export function normalKeys(accelerator: string): string {
  const parts = accelerator.split("+").map((part) => part.toLowerCase());
  const key = accelerator.endsWith("+") ? "+" : parts.at(-1)!;
  const ctrl = parts.some((part) => ["cmdorctrl", "commandorcontrol", "ctrl", "control"].includes(part));
  return [
    ctrl && "Ctrl",
    parts.includes("alt") && "Alt",
    parts.includes("shift") && "Shift",
    key.length > 1 ? key.toUpperCase() : key,
  ]
    .filter(Boolean)
    .join("+");
}
