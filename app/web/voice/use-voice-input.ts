import { useCallback, useEffect, useRef, useState } from "react";
import { canRecognize, joinTranscripts, newRecognizer } from "./recognizer.ts";
import { canRecord, NO_MICROPHONE, recordSpeech } from "./record-speech.ts";

type Transcriber = (wav: Uint8Array) => PromiseLike<string>;

/** What each failure of the browser's recogniser means to the person; the others mean that nobody spoke. */
const FAILURES: Record<string, string> = {
  "not-allowed": "Microphone access was blocked. Allow it in your browser to use voice input.",
  "service-not-allowed": "Microphone access was blocked. Allow it in your browser to use voice input.",
  "audio-capture": NO_MICROPHONE,
  network: "Voice input couldn't reach this browser's speech service. Check your connection, or try Chrome.",
  "no-speech": "",
  aborted: "",
};

/**
 * Writes down what the person says. A browser that recognises speech does it by itself; elsewhere the transcriber gets recordings.
 * `onTranscript` gets all that was said since `start`,
 * also when the words come after the view has gone; the same `dictation` comes with all words of one start.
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
    // The words of a message that is sent are in it already.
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
    /** The person has pressed the microphone; access may still be asked for. */
    on: phase === "asking" || phase === "listening",
    listening: phase === "listening",
    transcribing: phase === "transcribing",
    start() {
      if (running.current) return;
      if (canRecognize()) recognize();
      else if (transcriber) void record(transcriber);
    },
    stop,
    /** Ends it for a message that is to go: settles when all that was said is in the text, or says that something isn't. */
    async finish() {
      const { current } = running;
      current?.stop(true);
      return (await current?.done) ?? true;
    },
  };
}
