import { AudioLines, IconButton, Mic } from "../ui/index.ts";
import { isLiveVoiceSupported } from "./recognizer.ts";
import type { useVoiceInput } from "./use-voice-input.ts";

type Props = {
  voice: ReturnType<typeof useVoiceInput>;
  /** The composer can't be edited now. */
  disabled: boolean;
  onStart: () => void;
  /** The person has finished speaking. */
  onStop: () => void;
  onStartLive?: () => void;
};

/** The composer's buttons for dictation and live conversation. A button is hidden if the browser doesn't support it. */
export function VoiceButtons({ voice, disabled, onStart, onStop, onStartLive }: Props) {
  const { supported, on, transcribing } = voice;
  const name = on ? "Stop voice input" : "Voice input";
  return (
    <span className="me-1.5 flex gap-0.5 empty:hidden">
      {supported && (
        <IconButton
          label={transcribing ? "Writing down what you said…" : name}
          aria-label={transcribing ? "Transcribing voice input" : name}
          aria-pressed={on}
          // Blue while the microphone is on.
          className="rounded-full aria-pressed:bg-(--live-tint) aria-pressed:text-live aria-pressed:ring-4 aria-pressed:ring-live/8"
          busy={transcribing}
          disabled={disabled && !on}
          onClick={on ? onStop : onStart}
        >
          <Mic />
        </IconButton>
      )}
      {onStartLive && isLiveVoiceSupported() && (
        <IconButton
          label="Live voice conversation"
          aria-label="Start live voice conversation"
          disabled={disabled}
          onClick={onStartLive}
        >
          <AudioLines />
        </IconButton>
      )}
    </span>
  );
}
