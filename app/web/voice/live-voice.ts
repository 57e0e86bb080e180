import { createListeners } from "../../common/listeners.ts";
import { speechLanguage } from "../foundation/look/preferences.ts";
import { joinTranscripts, newRecognizer, type Recognizer } from "./recognizer.ts";
import { NO_MICROPHONE } from "./record-speech.ts";
import { isInterruption, nextSpokenChunk } from "./speech-chunks.ts";

/** Silence in ms after which the recognized text is sent. */
const LIVE_SILENCE_MS = 1_100;
const RESTART_MS = 100;
/** Length in characters of Velmo's latest speech that is compared with the microphone's input to detect an echo. */
const ECHO_LENGTH = 600;
const BLOCKED = "Microphone access was blocked. Allow it in your browser to talk to Velmo.";
const FATAL: Record<string, string> = {
  "not-allowed": BLOCKED,
  "service-not-allowed": BLOCKED,
  "audio-capture": NO_MICROPHONE,
};

export type LiveState = {
  phase: "listening" | "thinking" | "speaking";
  /** The text being recognized, and the last text that was sent. */
  heard: string;
  lastSaid: string;
  /** The sentence that is being spoken. */
  caption: string;
  muted: boolean;
  error: string;
};
/** The chat's state: the agent's answer, whether the agent is working, and why it is blocked. */
export type Reply = { text: string; active: boolean; blocked: string };
type Host = {
  send: (text: string) => PromiseLike<unknown>;
  stopAgent: () => void;
  voice: () => SpeechSynthesisVoice | null;
};

/** A spoken conversation: sends recognized text after a pause, and speaks the answer sentence by sentence while it is being written. */
export function createLiveVoice(host: Host) {
  let state: LiveState = { phase: "listening", heard: "", lastSaid: "", caption: "", muted: false, error: "" };
  const { subscribe, tell } = createListeners();
  function change(next: Partial<LiveState>) {
    state = { ...state, ...next };
    tell();
  }

  let reply: Reply = { text: "", active: false, blocked: "" };
  type LiveTurn = { baseline: string | null; sawAgentActive: boolean; offset: number; finished: boolean; spokeBlocked: boolean };
  let turn: LiveTurn | null = null;
  let recognizer: Recognizer | null = null;
  let open = false;
  /** The index of the first recognition result that isn't sent yet, and the unsent text of the previous recognizer. */
  let from = 0;
  let before = "";
  let silence: ReturnType<typeof setTimeout> | undefined;
  let echo = "";
  /** Utterances that are queued or being spoken. Events of removed ones are ignored. */
  const pieces = new Set<SpeechSynthesisUtterance>();

  function listen() {
    if (!open || state.muted || state.error || recognizer) return;
    const mine = newRecognizer();
    if (!mine) return change({ error: "Live mode needs a browser with speech recognition, such as Chrome or Edge." });
    recognizer = mine;
    from = 0;
    before = state.heard;
    mine.onresult = ({ results }) => hear(results);
    mine.onerror = ({ error }) => FATAL[error] && change({ error: FATAL[error] });
    mine.onend = () => {
      recognizer = null;
      setTimeout(listen, RESTART_MS);
    };
    mine.start();
  }
  /** Restarts the recognizer, which discards its results. */
  function restartRecognizer() {
    if (recognizer) recognizer.abort();
    else listen();
  }

  function hear(results: SpeechRecognitionResultList) {
    const newest = results.length - 1;
    if (state.phase === "speaking" && isInterruption(results[newest]?.[0]?.transcript ?? "", echo)) {
      from = newest;
      before = "";
      endTurn();
    }
    if (state.phase !== "listening" || state.muted) return;
    const heard = `${before} ${joinTranscripts(results, from)}`.trim();
    change({ heard });
    clearTimeout(silence);
    if (heard) silence = setTimeout(say, LIVE_SILENCE_MS);
  }

  function say() {
    const said = state.heard;
    const mine: LiveTurn = {
      baseline: reply.text || null,
      sawAgentActive: false,
      offset: 0,
      finished: false,
      spokeBlocked: false,
    };
    turn = mine;
    change({ phase: "thinking", heard: "", caption: "", lastSaid: said });
    restartRecognizer();
    host.send(said).then(undefined, () => turn === mine && finish());
  }

  /** Speaks the new part of a growing answer. */
  function follow(next: Reply) {
    reply = next;
    if (!turn || turn.finished) return;
    const { text, active, blocked } = next;
    turn.sawAgentActive ||= active;
    // Still the answer to the previous message.
    if (text === turn.baseline) return;
    turn.baseline = null;
    const isFinal = !active && (turn.sawAgentActive || text.trim() !== "");
    const chunk = nextSpokenChunk(text, turn.offset, isFinal);
    if (chunk) turn.offset = chunk.end;
    if (chunk?.text) speak(chunk.text);
    if (blocked && !turn.spokeBlocked) {
      turn.spokeBlocked = true;
      speak(`I need you on screen for a moment. ${blocked}`);
    }
    if (!isFinal) return;
    turn.finished = true;
    if (!pieces.size) finish();
  }

  function speak(text: string) {
    const piece = new SpeechSynthesisUtterance(text);
    const voice = host.voice();
    piece.voice = voice;
    piece.lang = voice?.lang || speechLanguage();
    piece.rate = 1.05;
    piece.onstart = () => {
      if (!pieces.has(piece)) return;
      echo = `${echo} ${text}`.slice(-ECHO_LENGTH);
      change({ caption: text });
    };
    const end = () => {
      if (!pieces.delete(piece) || pieces.size) return;
      if (turn?.finished) finish();
      else change({ phase: "thinking" });
    };
    piece.onend = end;
    piece.onerror = end;
    pieces.add(piece);
    change({ phase: "speaking" });
    speechSynthesis.speak(piece);
  }

  function finish() {
    turn = null;
    change({ phase: "listening", caption: "" });
    restartRecognizer();
  }
  function stopSpeaking() {
    pieces.clear();
    speechSynthesis.cancel();
  }
  /** Stops the agent and its speech, and listens again. */
  function endTurn() {
    stopSpeaking();
    if (turn && reply.active) host.stopAgent();
    turn = null;
    change({ phase: "listening", caption: "" });
  }
  function forgetHeard() {
    clearTimeout(silence);
    change({ heard: "" });
    restartRecognizer();
  }

  return {
    get: () => state,
    subscribe,
    follow,
    interrupt() {
      endTurn();
      forgetHeard();
    },
    setMuted(muted: boolean) {
      change({ muted });
      forgetHeard();
    },
    open() {
      open = true;
      listen();
    },
    close() {
      open = false;
      clearTimeout(silence);
      recognizer?.abort();
      stopSpeaking();
    },
  };
}
