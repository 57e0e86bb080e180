import { isDesktop } from "../foundation/desktop.ts";
import { speechLanguage } from "../foundation/look/preferences.ts";

/** The browser's speech recognition, as far as it is used here. */
export type Recognizer = {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onresult: ((event: { results: SpeechRecognitionResultList }) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start: () => void;
  /** Ends it after what was said last. */
  stop: () => void;
  /** Ends it at once; nothing more is heard. */
  abort: () => void;
};

function getRecognition(): (new () => Recognizer) | null {
  // The desktop application has the class and no service behind it.
  if (typeof window === "undefined" || isDesktop()) return null;
  const { SpeechRecognition, webkitSpeechRecognition } = window as unknown as Record<string, (new () => Recognizer) | undefined>;
  return SpeechRecognition ?? webkitSpeechRecognition ?? null;
}

export const canRecognize = () => getRecognition() !== null;

/** Whether people can talk with Velmo: that takes ears and a voice. */
export const isLiveVoiceSupported = () => canRecognize() && "speechSynthesis" in window;

/** Listens in the person's language until it is ended; null where nothing recognises speech. */
export function newRecognizer(): Recognizer | null {
  const Recognition = getRecognition();
  if (!Recognition) return null;
  const recognizer = new Recognition();
  return Object.assign(recognizer, { lang: speechLanguage(), continuous: true, interimResults: true });
}

/** What was heard in all results from one on. */
export const joinTranscripts = (results: SpeechRecognitionResultList, from = 0) =>
  Array.from(results)
    .slice(from)
    .map((result) => result[0]?.transcript ?? "")
    .join("")
    .replace(/\s+/g, " ")
    .trim();
