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
  /** "mod-enter": Ctrl+Enter or Command+Enter sends, and Enter inserts a line break. */
  sendKey: "enter" | "mod-enter";
  /** Show a system notification when a task finishes. */
  taskNotifications: boolean;
  /** Language tag. Empty means the browser's language. */
  speechLanguage: (typeof SPEECH_LANGUAGES)[number]["tag"];
};

export const PREFERENCES_KEY = "velmo:prefs";

/** Returns complete preferences for any stored value. Invalid fields get their defaults. */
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
/** Returns the current preferences. Updates when another window changes them. */
export const usePreferences = () => useSetting(preferences)[0];

/** Changes the given preferences in all windows. Code outside React can listen to the window event `velmo:prefs-changed`. */
export function setPreferences(patch: Partial<Preferences>): Preferences {
  const next = normalizePreferences({ ...readPreferences(), ...patch });
  preferences.set(next);
  window.dispatchEvent(new CustomEvent("velmo:prefs-changed", { detail: next }));
  return next;
}

/** Returns whether touch is the main input. Enter then inserts a line break, because on-screen keyboards have no Shift+Enter. */
export const isCoarsePointer = () => typeof window !== "undefined" && !!window.matchMedia?.("(pointer: coarse)").matches;

type SendKeyPress = Pick<KeyboardEvent, "key" | "shiftKey" | "altKey" | "ctrlKey" | "metaKey">;
/** Returns whether a key press in a message box sends the message. The caller must then call `preventDefault`. */
export function isSendKeyEvent(event: SendKeyPress | { nativeEvent: SendKeyPress }): boolean {
  const press = "nativeEvent" in event ? event.nativeEvent : event;
  if (press.key !== "Enter") return false;
  if (readPreferences().sendKey === "mod-enter") return (press.ctrlKey || press.metaKey) && !press.shiftKey && !press.altKey;
  return !press.shiftKey && !isCoarsePointer();
}

/** Language tag for speech recognition and for reading aloud. */
export const speechLanguage = () => readPreferences().speechLanguage || navigator.language || "en-US";
