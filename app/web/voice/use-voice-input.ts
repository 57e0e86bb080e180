import { useCallback, useEffect, useRef, useState } from "react";
import { canRecognize, joinTranscripts, newRecognizer } from "./recognizer.ts";
import { canRecord, NO_MICROPHONE, recordSpeech } from "./record-speech.ts";

type Transcriber = (wav: Uint8Array) => PromiseLike<string>;

/** Messages for errors of the browser's speech recognition. Empty ones are not shown, as when nothing was said. */
const FAILURES: Record<string, string> = {
  "not-allowed": "Microphone access was blocked. Allow it in your browser to use voice input.",
  "service-not-allowed": "Microphone access was blocked. Allow it in your browser to use voice input.",
  "audio-capture": NO_MICROPHONE,
  network: "Voice input couldn't reach this browser's speech service. Check your connection, or try Chrome.",
  "no-speech": "",
  aborted: "",
};

/**
 * Dictation with the browser's speech recognition, or with recordings for `transcriber` if the browser has none. `onTranscript` receives
 * the whole text since `start`, possibly after the component was unmounted. `dictation` is the same object for all calls after one `start`.
 */
export function useVoiceInput(
  onTranscript: (text: string, dictation: object) => void,
  onError: (sentence: string, again?: () => void) => void,
  transcriber?: Transcriber,
) {
  const [phase, setPhase] = useState<"idle" | "asking" | "listening" | "transcribing">("idle");
  const told = useRef({ onTranscript, onError });
  told.current = { onTranscript, onError };
  const running = useRef<{ stop: (sent: boolean) => void; done?: Promise<boolean> } | null>(null);

  const stop = useCallback(() => running.current?.stop(false), []);
  useEffect(() => () => running.current?.stop(false), []);

  function recognize() {
    const recognizer = newRecognizer();
    if (!recognizer) return;
    const end = () => {
      running.current = null;
      setPhase("idle");
    };
    const dictation = {};
    recognizer.onresult = ({ results }) => told.current.onTranscript(joinTranscripts(results), dictation);
    recognizer.onerror = ({ error }) => {
      const sentence = FAILURES[error] ?? "Voice input stopped unexpectedly.";
      if (sentence) told.current.onError(sentence);
    };
    recognizer.onend = end;
    // When a message is sent, it already contains the text: further results would fill the empty composer again.
    running.current = { stop: (sent) => (sent ? recognizer.abort() : recognizer.stop()) };
    setPhase("listening");
    try {
      recognizer.start();
    } catch {
      end();
      told.current.onError("Voice input could not start. Try again.");
    }
  }

  async function record(transcribe: Transcriber) {
    const end = new AbortController();
    setPhase("asking");
    const done = recordSpeech({
      end,
      transcribe,
      onPhase: setPhase,
      onTranscript: (text) => told.current.onTranscript(text, end),
      onError: (sentence, again) => told.current.onError(sentence, again),
    });
    running.current = { stop: () => end.abort(), done };
    try {
      await done;
    } finally {
      running.current = null;
      setPhase("idle");
    }
  }

  return {
    supported: canRecognize() || (transcriber !== undefined && canRecord()),
    /** True from the click on the microphone, also during the permission prompt. */
    on: phase === "asking" || phase === "listening",
    listening: phase === "listening",
    transcribing: phase === "transcribing",
    start() {
      if (running.current) return;
      if (canRecognize()) recognize();
      else if (transcriber) void record(transcriber);
    },
    stop,
    /** Ends the dictation before a message is sent. Resolves with whether the text is complete. */
    async finish() {
      const { current } = running;
      current?.stop(true);
      return (await current?.done) ?? true;
    },
  };
}
