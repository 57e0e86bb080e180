/** Parses key names and shortcuts that the agent may press. */
export type Key = { key: string; code: string; vk: number; text?: string; modifiers: number };

const MODIFIER_BITS: Record<string, number> = { alt: 1, control: 2, ctrl: 2, shift: 8 };
const SHORTCUT = 1 | 2 | 4;

const NAMED_KEYS: Record<string, Omit<Key, "modifiers">> = {
  enter: { key: "Enter", code: "Enter", vk: 13, text: "\r" },
  tab: { key: "Tab", code: "Tab", vk: 9 },
  escape: { key: "Escape", code: "Escape", vk: 27 },
  esc: { key: "Escape", code: "Escape", vk: 27 },
  backspace: { key: "Backspace", code: "Backspace", vk: 8 },
  delete: { key: "Delete", code: "Delete", vk: 46 },
  space: { key: " ", code: "Space", vk: 32, text: " " },
  arrowup: { key: "ArrowUp", code: "ArrowUp", vk: 38 },
  arrowdown: { key: "ArrowDown", code: "ArrowDown", vk: 40 },
  arrowleft: { key: "ArrowLeft", code: "ArrowLeft", vk: 37 },
  arrowright: { key: "ArrowRight", code: "ArrowRight", vk: 39 },
  home: { key: "Home", code: "Home", vk: 36 },
  end: { key: "End", code: "End", vk: 35 },
  pageup: { key: "PageUp", code: "PageUp", vk: 33 },
  pagedown: { key: "PageDown", code: "PageDown", vk: 34 },
};

/** Windows virtual key code. 0 for punctuation: its character code belongs to another key, for example "." to Delete. */
export function virtualKeyCode(key: string): number {
  if (/^[a-z\d ]$/i.test(key)) return key.toUpperCase().charCodeAt(0);
  return Object.hasOwn(NAMED_KEYS, key.toLowerCase()) ? NAMED_KEYS[key.toLowerCase()]!.vk : 0;
}

/** Parses a key such as "Enter" or "Control+a". `error` is a message for the agent. */
export function parseKey(text: unknown): Key | { error: string } {
  const parts = String(text ?? "")
    .split("+")
    .map((part) => part.trim())
    .filter(Boolean);
  const name = parts.pop();
  if (!name) return { error: "Which key?" };
  let modifiers = 0;
  for (const part of parts) {
    const bit = Object.hasOwn(MODIFIER_BITS, part.toLowerCase()) && MODIFIER_BITS[part.toLowerCase()];
    if (!bit) return { error: `${JSON.stringify(part)} is not a modifier key I can press (Control, Shift, Alt).` };
    modifiers |= bit;
  }
  if (Object.hasOwn(NAMED_KEYS, name.toLowerCase())) return { ...NAMED_KEYS[name.toLowerCase()]!, modifiers };
  if (!/^[a-z\d]$/i.test(name)) {
    return {
      error: `${JSON.stringify(name)} is not a key I can press. Use a named key (Enter, Tab, Escape, Backspace, Delete, Space, an arrow, Home, End, PageUp, PageDown) or a single letter or digit.`,
    };
  }
  const upper = name.toUpperCase();
  return {
    key: name,
    code: `${/\d/.test(name) ? "Digit" : "Key"}${upper}`,
    vk: upper.charCodeAt(0),
    ...(!(modifiers & SHORTCUT) && { text: name }),
    modifiers,
  };
}

const MAC_COMMANDS = new Map([
  ["a", "selectAll"],
  ["x", "cut"],
  ["z", "undo"],
]);
/** On macOS, the system maps shortcuts to editing commands. Sent key events must name the command themselves. */
export const commandsOf = (key: string, modifiers: number) =>
  process.platform === "darwin" && modifiers === 4 ? [MAC_COMMANDS.get(key.toLowerCase()) ?? []].flat() : [];

/** Matches the codes of keys that type or delete text. */
const EDITS = /^(?:Key|Digit|Space|Backspace|Delete)/;
/** Whether the key changes a field's text. */
export const changesText = ({ key, code, modifiers }: Key) => EDITS.test(code) && !(modifiers & SHORTCUT && /^[ac]$/i.test(key));

/** Whether the key only moves the caret, the focus or the page, or closes something. */
export const onlyMoves = ({ code, modifiers }: Key) =>
  !(modifiers & (1 | 4)) && /^(?:Tab|Escape|Arrow\w+|Home|End|Page\w+)$/.test(code);
/** Whether the key only edits the text of a field that has the focus. */
export const onlyEdits = ({ key, code, modifiers }: Key) =>
  modifiers & SHORTCUT ? modifiers === 2 && /^(?:[ayz]|Backspace|Delete)$/i.test(key) : EDITS.test(code);
/** Whether the key is Enter. Terminals also take Control+j and Control+m for it. */
export const isEnter = ({ key, modifiers }: Key) => (modifiers ? modifiers === 2 && /^[jm]$/i.test(key) : key === "Enter");

/** Whether the key copies, cuts or pastes. */
export const usesClipboard = ({ key, modifiers }: Key) => Boolean(modifiers & 2) && /^[cvx]$/i.test(key);

/** Whether the key changes the selected option. Some pages react to this immediately. */
export const choosesIn = ({ tag, type }: { tag: string; type: string }, { code }: Key) =>
  (tag === "select" && /^(?:Arrow|Page|Home|End|Key|Digit)/.test(code)) || (type === "radio" && code.startsWith("Arrow"));
