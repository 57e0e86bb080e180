import { isDesktop } from "../foundation/desktop.ts";
import { speechLanguage } from "../foundation/look/preferences.ts";

/** The part of the browser's `SpeechRecognition` that is used here. */
export type Recognizer = {
  lang: string;
  continuous: boolean;
  interimResults: boolean;
  onresult: ((event: { results: SpeechRecognitionResultList }) => void) | null;
  onerror: ((event: { error: string }) => void) | null;
  onend: (() => void) | null;
  start: () => void;
  /** Ends recognition after the current utterance. */
  stop: () => void;
  /** Ends recognition immediately and discards pending results. */
  abort: () => void;
};

function getRecognition(): (new () => Recognizer) | null {
  // Electron has the class but no recognition service.
  if (typeof window === "undefined" || isDesktop()) return null;
  const { SpeechRecognition, webkitSpeechRecognition } = window as unknown as Record<string, (new () => Recognizer) | undefined>;
  return SpeechRecognition ?? webkitSpeechRecognition ?? null;
}

export const canRecognize = () => getRecognition() !== null;

/** Whether live conversations are supported: they need speech recognition and speech synthesis. */
export const isLiveVoiceSupported = () => canRecognize() && "speechSynthesis" in window;

/** A recognizer for the person's language that runs until it is stopped; null if the browser has none. */
export function newRecognizer(): Recognizer | null {
  const Recognition = getRecognition();
  if (!Recognition) return null;
  const recognizer = new Recognition();
  return Object.assign(recognizer, { lang: speechLanguage(), continuous: true, interimResults: true });
}

/** The text of all results from index `from` on. */
export const joinTranscripts = (results: SpeechRecognitionResultList, from = 0) =>
  Array.from(results)
    .slice(from)
    .map((result) => result[0]?.transcript ?? "")
    .join("")
    .replace(/\s+/g, " ")
    .trim();
