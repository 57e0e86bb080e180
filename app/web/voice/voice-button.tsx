import { IconButton, Mic } from "../ui/index.ts";
import type { useVoiceInput } from "./use-voice-input.ts";

type Props = {
  voice: ReturnType<typeof useVoiceInput>;
  /** Nothing can be written now. */
  disabled: boolean;
  onStart: () => void;
  /** The person has said it all. */
  onStop: () => void;
};

/** The microphone of a message box; away where nothing can listen. */
export function VoiceButton({ voice: { supported, listening, transcribing }, disabled, onStart, onStop }: Props) {
  if (!supported) return null;
  return (
    <IconButton
      label={transcribing ? "Writing down what you said…" : listening ? "Stop voice input" : "Voice input"}
      aria-label={transcribing ? "Transcribing voice input" : listening ? "Stop voice input" : "Voice input"}
      aria-pressed={listening}
      // Blue means that the person is heard.
      className="me-1.5 rounded-full aria-pressed:bg-(--live-tint) aria-pressed:text-live aria-pressed:ring-4 aria-pressed:ring-live/8"
      busy={transcribing}
      disabled={disabled && !listening}
      onClick={listening ? onStop : onStart}
    >
      <Mic />
    </IconButton>
  );
}
