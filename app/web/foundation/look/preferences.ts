import { defineSetting, useSetting } from "../setting.ts";

export const SPEECH_LANGUAGES = [
  { tag: "", label: "Same as this computer" },
  { tag: "en-US", label: "English (United States)" },
  { tag: "en-GB", label: "English (United Kingdom)" },
  { tag: "en-IN", label: "English (India)" },
  { tag: "ta-IN", label: "தமிழ் (Tamil)" },
  { tag: "hi-IN", label: "हिन्दी (Hindi)" },
  { tag: "te-IN", label: "తెలుగు (Telugu)" },
  { tag: "kn-IN", label: "ಕನ್ನಡ (Kannada)" },
  { tag: "ml-IN", label: "മലയാളം (Malayalam)" },
  { tag: "es-ES", label: "Español" },
  { tag: "fr-FR", label: "Français" },
  { tag: "de-DE", label: "Deutsch" },
  { tag: "ja-JP", label: "日本語" },
] as const;

export type Preferences = {
  /** "mod-enter" sends with Control or Command and Enter, so that Enter alone begins a new line. */
  sendKey: "enter" | "mod-enter";
  /** Whether a finished task raises a notification of the system. */
  taskNotifications: boolean;
  /** Empty for the computer's own. */
  speechLanguage: (typeof SPEECH_LANGUAGES)[number]["tag"];
};

export const PREFERENCES_KEY = "velmo:prefs";

/** A whole record from whatever was stored. */
export function normalizePreferences(value: unknown): Preferences {
  const given = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  return {
    sendKey: given.sendKey === "mod-enter" ? "mod-enter" : "enter",
    taskNotifications: given.taskNotifications === true,
    speechLanguage: SPEECH_LANGUAGES.find(({ tag }) => tag === given.speechLanguage)?.tag ?? "",
  };
}

const preferences = defineSetting(PREFERENCES_KEY, (stored) => normalizePreferences(JSON.parse(stored ?? "null")));
export const readPreferences = preferences.get;
/** The preferences as they are now, also when another window changes them. */
export const usePreferences = () => useSetting(preferences)[0];

/** Changes some of them, in every window at once. What isn't a component hears of it by the window's event. */
export function setPreferences(patch: Partial<Preferences>): Preferences {
  const next = normalizePreferences({ ...readPreferences(), ...patch });
  preferences.set(next);
  window.dispatchEvent(new CustomEvent("velmo:prefs-changed", { detail: next }));
  return next;
}

/** Whether people mostly touch this device: its on-screen Enter key must be able to begin a line. */
export const isCoarsePointer = () => typeof window !== "undefined" && !!window.matchMedia?.("(pointer: coarse)").matches;

type SendKeyPress = Pick<KeyboardEvent, "key" | "shiftKey" | "altKey" | "ctrlKey" | "metaKey">;
/** Whether a key press in a message box sends the message. The caller then keeps the box from adding a line. */
export function isSendKeyEvent(event: SendKeyPress | { nativeEvent: SendKeyPress }): boolean {
  const press = "nativeEvent" in event ? event.nativeEvent : event;
  if (press.key !== "Enter") return false;
  if (readPreferences().sendKey === "mod-enter") return (press.ctrlKey || press.metaKey) && !press.shiftKey && !press.altKey;
  return !press.shiftKey && !isCoarsePointer();
}

/** The language to listen for and to read aloud in. */
export const speechLanguage = () => readPreferences().speechLanguage || navigator.language || "en-US";
