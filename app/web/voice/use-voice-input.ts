import { useCallback, useEffect, useRef, useState } from "react";
import { isConnectionError } from "../foundation/errors.ts";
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
 * Writes down what the person says. A browser that recognises speech does it by itself; elsewhere the transcriber gets recordings,
 * and another one after each reconnect: keep it the same function until then. `onTranscript` gets all that was said since `start`,
 * also when the words come after the view has gone.
 */
export function useVoiceInput(
  onTranscript: (text: string) => void,
  onError: (sentence: string) => void,
  transcriber?: Transcriber,
) {
  const [phase, setPhase] = useState<"idle" | "listening" | "transcribing">("idle");
  const told = useRef({ onTranscript, onError });
  told.current = { onTranscript, onError };
  const running = useRef<{ stop: (sent: boolean) => void } | null>(null);
  const transcribe = useNewestTranscriber(transcriber);

  const stop = useCallback((sent = false) => running.current?.stop(sent), []);
  useEffect(() => () => running.current?.stop(false), []);

  function recognize() {
    const recognizer = newRecognizer();
    if (!recognizer) return;
    const end = () => {
      running.current = null;
      setPhase("idle");
    };
    recognizer.onresult = ({ results }) => told.current.onTranscript(joinTranscripts(results));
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

  async function record() {
    const end = new AbortController();
    running.current = { stop: () => end.abort() };
    try {
      await recordSpeech({
        end,
        transcribe,
        onPhase: setPhase,
        onTranscript: (text) => told.current.onTranscript(text),
        onError: (sentence) => told.current.onError(sentence),
      });
    } finally {
      running.current = null;
      setPhase("idle");
    }
  }

  return {
    supported: canRecognize() || (transcriber !== undefined && canRecord()),
    listening: phase === "listening",
    transcribing: phase === "transcribing",
    start() {
      if (running.current) return;
      if (canRecognize()) recognize();
      else void record();
    },
    /** `sent` when the message has gone: what was heard until then is in it. */
    stop,
  };
}

/** Asks the newest transcriber, and the next one again when the connection was lost meanwhile: nobody has to say it all twice. */
function useNewestTranscriber(transcriber: Transcriber | undefined): Transcriber {
  const newest = useRef(transcriber);
  const waiting = useRef<(() => void)[]>([]);
  useEffect(() => {
    newest.current = transcriber;
    for (const goOn of waiting.current.splice(0)) goOn();
  }, [transcriber]);
  return async function transcribe(wav) {
    for (;;) {
      const asked = newest.current;
      try {
        if (asked) return await asked(wav);
      } catch (error) {
        if (!isConnectionError(error)) throw error;
      }
      if (newest.current === asked) await new Promise<void>((goOn) => waiting.current.push(goOn));
    }
  };
}
