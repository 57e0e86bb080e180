import { MAX_RECORDING_MS, recordingToWav } from "./wav.ts";

export const NO_MICROPHONE = "No microphone was found.";
const NO_SPEECH = "No speech was heard. Try again, and click the mic again when you're done.";

export const canRecord = () => typeof MediaRecorder !== "undefined" && Boolean(navigator.mediaDevices?.getUserMedia);

/** Records until the signal, or as long as one recording may be. */
function recordStretch(stream: MediaStream, signal: AbortSignal) {
  const recorder = new MediaRecorder(stream);
  const chunks: Blob[] = [];
  recorder.ondataavailable = ({ data }) => chunks.push(data);
  let end = () => {};
  const over = new Promise<void>((resolve) => {
    end = resolve;
  });
  const clip = new Promise<Blob>((resolve) => {
    // Also when the microphone was unplugged.
    recorder.onstop = () => {
      end();
      resolve(new Blob(chunks, { type: recorder.mimeType }));
    };
  });
  recorder.start();
  const timer = setTimeout(end, MAX_RECORDING_MS);
  signal.addEventListener("abort", end);
  return {
    clip,
    over: over.then(() => {
      clearTimeout(timer);
      signal.removeEventListener("abort", end);
      if (recorder.state !== "inactive") recorder.stop();
    }),
  };
}

type Dictation = {
  /** Aborted by whoever wants it to end, and by itself when nobody speaks any more. */
  end: AbortController;
  transcribe: (wav: Uint8Array) => PromiseLike<string>;
  onPhase: (phase: "listening" | "transcribing") => void;
  /** Gets all that was said so far. */
  onTranscript: (text: string) => void;
  onError: (sentence: string) => void;
};

/**
 * Has everything written down that is said until the end. Whoever speaks for longer than one recording goes on in the next, while
 * the one before is written down. Settles when all of it is.
 */
export async function recordSpeech({ end, transcribe, onPhase, onTranscript, onError }: Dictation): Promise<void> {
  let stream: MediaStream;
  try {
    stream = await navigator.mediaDevices.getUserMedia({ audio: true });
  } catch (error) {
    const missing = error instanceof DOMException && error.name === "NotFoundError";
    return onError(
      missing ? NO_MICROPHONE : "Microphone access was blocked. Allow it in your system settings to use voice input.",
    );
  }
  const texts: string[] = [];
  let failed = false;
  async function writeDown(recorded: Promise<Blob>) {
    try {
      const wav = await recordingToWav(await recorded);
      const text = wav ? await transcribe(wav) : "";
      if (!text.trim()) return end.abort();
      texts.push(text);
      onTranscript(texts.join(" "));
    } catch (error) {
      failed = true;
      end.abort();
      onError((error instanceof Error && error.message) || "Voice input failed. Try again.");
    }
  }
  let written = Promise.resolve();
  let last: Promise<unknown> | null = null;
  // The person may have gone on while access was still asked for: then nothing is recorded.
  while (!end.signal.aborted && stream.active) {
    if (!last) onPhase("listening");
    const { clip, over } = recordStretch(stream, end.signal);
    last = clip;
    written = written.then(() => writeDown(clip));
    await over;
  }
  await last;
  for (const track of stream.getTracks()) track.stop();
  if (!last) return;
  onPhase("transcribing");
  await written;
  if (!texts.length && !failed) onError(NO_SPEECH);
}
