import { randomUUID } from "node:crypto";
import type { WebContents } from "./web-contents.ts";

/** Goes with each question about a key, so that no page can ask one. */
export const KEY_SECRET = randomUUID();

/** The keys that the application menu answers, as pages report them: modifiers in a fixed order, then the key. */
export const menuKeys = {
  /** `menu.ts` fills both in, so that pages need no menu to know its keys. */
  all: (): string[] => ["F10"],
  press: (_keys: string, _home: WebContents): void => {},
};

/** Gives a key to the menu when it answers to it; `home` is the own page of the window that it was pressed in. */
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
