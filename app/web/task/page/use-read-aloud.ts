import { useCallback, useEffect, useRef, useState } from "react";
import { speechLanguage } from "../../foundation/look/preferences.ts";
import { speakableText } from "../../voice/markdown-to-speech.ts";

const getSpeech = () => (typeof window !== "undefined" && "speechSynthesis" in window ? window.speechSynthesis : null);

/** Reads one reply aloud. Stops when another reply starts or the page unmounts. */
export function useReadAloud() {
  const [speaking, setSpeaking] = useState<string | null>(null);
  const current = useRef<string | null>(null);
  useEffect(() => () => getSpeech()?.cancel(), []);
  const toggle = useCallback((replyId: string, text: string) => {
    const speech = getSpeech();
    if (!speech) return;
    const stops = current.current === replyId;
    speech.cancel();
    current.current = stops ? null : replyId;
    setSpeaking(current.current);
    if (stops) return;
    const words = new SpeechSynthesisUtterance(speakableText(text));
    words.lang = speechLanguage();
    const end = () => {
      // The `end` event of a cancelled reply may arrive after the next reply has started.
      if (current.current !== replyId) return;
      current.current = null;
      setSpeaking(null);
    };
    words.onend = end;
    words.onerror = end;
    speech.speak(words);
  }, []);
  return { speaking, available: getSpeech() !== null, toggle };
}
