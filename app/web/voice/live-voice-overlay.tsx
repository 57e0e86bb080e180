/*
 * Shows a spoken conversation as a dialog and connects it to the chat. The controller from
 * `createLiveVoice` holds the conversation's state: the chat's answer is passed in through
 * `follow`, and recognized text goes out through `send`. The component reads that state with
 * `useSyncExternalStore` and derives labels, caption and button actions from it. Mounting opens
 * the conversation and unmounting closes it.
 */
import { Dialog } from "radix-ui";
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from "react";
import { speechLanguage } from "../foundation/look/preferences.ts";
import { defineSetting, useSetting } from "../foundation/setting.ts";
import { IconButton, Mic, MicOff, returnFocus, Select, X } from "../ui/index.ts";
import { createLiveVoice, type LiveState } from "./live-voice.ts";
import { chooseLiveVoice, voicesFor } from "./speech-chunks.ts";
import { useMicrophoneLevel } from "./use-microphone-level.ts";
import "./live-voice.css";

type Props = {
  /** The agent's answer to the last message. */
  replyText: string;
  agentActive: boolean;
  /** Why the agent waits for the person; empty if it doesn't. */
  blockedReason: string;
  send: (text: string) => PromiseLike<unknown>;
  stopAgent: () => void;
  onClose: () => void;
};

const LIVE_PHASE_LABELS = { listening: "Listening", thinking: "Thinking", speaking: "Speaking" };
const chosenVoice = defineSetting("velmo.liveVoice.voice", (stored) => stored);

/**
 * An error hides everything else. While thinking, the person's last sent text is shown; while
 * speaking, the current sentence. The hints appear only when listening with nothing recognized
 * yet.
 */
function captionOf({ error, phase, muted, caption, lastSaid, heard }: LiveState): string {
  if (error) return error;
  if (phase !== "listening") return phase === "speaking" ? caption : lastSaid;
  return heard || (muted ? "Unmute to keep talking." : "Go ahead, I’m listening.");
}

/** A spoken conversation with the chat's agent, shown over the whole window. */
export function LiveVoiceOverlay(props: Props) {
  const { replyText, agentActive, blockedReason, onClose } = props;
  const { voices, voice, setVoiceURI } = useVoices();
  // The controller is created once, but props and voice change between renders. Its callbacks read
  // this ref when called, so a message is sent with the latest `send` and spoken with the latest
  // voice, without restarting the conversation.
  const now = useRef({ ...props, voice });
  now.current = { ...props, voice };
  // The state initializer keeps one controller across renders. Creating it in the render body
  // would lose the turn and the recognizer each time.
  const [live] = useState(() =>
    createLiveVoice({
      send: (text) => now.current.send(text),
      stopAgent: () => now.current.stopAgent(),
      voice: () => now.current.voice,
    }),
  );
  useEffect(() => {
    live.open();
    // `close` can be passed without its object because it doesn't use `this`. It also cancels a
    // pending send and stops speech, and a scheduled recognizer restart then does nothing.
    return live.close;
  }, [live]);
  // Also runs on mount, when no turn exists, so the answer already in the chat is stored but not
  // spoken. If that is "Done.", the first spoken message takes it as its baseline, and speech
  // starts once the text differs.
  useEffect(
    () => live.follow({ text: replyText, active: agentActive, blocked: blockedReason }),
    [live, replyText, agentActive, blockedReason],
  );
  const state = useSyncExternalStore(live.subscribe, live.get);
  const { phase, muted, error } = state;
  const orb = useRef<HTMLButtonElement>(null);
  useMicrophoneLevel(orb, !muted);
  // Decides what the orb does: it toggles the microphone while listening, and interrupts the agent
  // in the other phases. The microphone button in the footer toggles in every phase.
  const listening = phase === "listening";
  const toggle = () => live.setMuted(!muted);

  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Content
          className="live-voice"
          aria-describedby={undefined}
          onOpenAutoFocus={(event) => {
            // Without this, the dialog would focus its first focusable element, which is the voice
            // selection if there is one. The orb gets the focus instead, so that Enter or Space
            // works it at once.
            event.preventDefault();
            orb.current?.focus();
          }}
          onCloseAutoFocus={returnFocus}
          // The only elements outside are toasts: clicking one must not close the conversation.
          onInteractOutside={(event) => event.preventDefault()}
        >
          <Dialog.Title className="sr-only">Live voice conversation</Dialog.Title>
          <header className="flex h-14 w-full items-center justify-between">
            <strong className="text-read font-semibold">Live</strong>
            {voices.length > 1 && (
              <Select
                aria-label="Voice"
                className="w-45"
                value={voice?.voiceURI ?? null}
                options={voices.map(({ voiceURI, name }) => ({ value: voiceURI, label: name }))}
                onChange={setVoiceURI}
              />
            )}
          </header>
          <div className="flex min-h-0 flex-1 flex-col items-center justify-center text-center">
            <button
              ref={orb}
              type="button"
              className="live-orb"
              data-phase={phase}
              data-muted={muted || error ? "" : undefined}
              aria-label={listening ? (muted ? "Unmute" : "Mute") : "Interrupt"}
              onClick={listening ? toggle : live.interrupt}
            >
              {!listening && (
                <svg viewBox="0 0 40 40" aria-hidden="true">
                  <path d="M12 11.5 20 28l8-16.5" />
                </svg>
              )}
            </button>
            <div aria-live="polite" className="mt-10 max-w-110">
              <p className="text-base text-ink-soft">{muted ? "Muted" : !error && LIVE_PHASE_LABELS[phase]}</p>
              <p
                className={`mt-1.5 line-clamp-4 text-title text-balance ${error ? "text-bad" : phase === "thinking" ? "text-ink-soft" : ""}`}
              >
                {captionOf(state)}
              </p>
            </div>
            <p className="mt-3 h-4 text-small text-ink-soft">
              {!listening && !error && "Tap the circle or start talking to interrupt"}
            </p>
          </div>
          <footer className="flex gap-4 py-6">
            <IconButton
              label={muted ? "Unmute microphone" : "Mute microphone"}
              aria-pressed={muted}
              className="live-control"
              onClick={toggle}
            >
              {muted ? <MicOff /> : <Mic />}
            </IconButton>
            <IconButton label="End live conversation" className="live-control" onClick={onClose}>
              <X />
            </IconButton>
          </footer>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/** The voices for the person's language, and the selected one. Browsers load their voices asynchronously. */
function useVoices() {
  // The first call may return an empty list, so the event below reads it again. Until then there
  // may be no voice, and the selection stays hidden.
  const [all, setAll] = useState(() => speechSynthesis.getVoices());
  useEffect(() => {
    const follow = () => setAll(speechSynthesis.getVoices());
    speechSynthesis.addEventListener("voiceschanged", follow);
    return () => speechSynthesis.removeEventListener("voiceschanged", follow);
  }, []);
  // The stored choice is only a wish: `chooseLiveVoice` gets it together with the available voices
  // and the language, and its result is what is shown and spoken.
  const [chosen, setVoiceURI] = useSetting(chosenVoice);
  const language = speechLanguage();
  // Filters and chooses again only when an input changes, not on each render that recognized text
  // causes.
  return useMemo(
    () => ({ voices: voicesFor(all, language), voice: chooseLiveVoice(all, chosen, language), setVoiceURI }),
    [all, chosen, language, setVoiceURI],
  );
}
