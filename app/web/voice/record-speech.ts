import { MAX_RECORDING_MS, recordingToWav } from "./wav.ts";

export const NO_MICROPHONE = "No microphone was found.";
const NO_SPEECH = "No speech was heard. Try again, and click the mic again when you're done.";

export const canRecord = () => typeof MediaRecorder !== "undefined" && Boolean(navigator.mediaDevices?.getUserMedia);

/** Records until `signal` aborts, or up to the maximum length of a recording. */
function recordClip(stream: MediaStream, signal: AbortSignal) {
  const recorder = new MediaRecorder(stream);
  const chunks: Blob[] = [];
  recorder.ondataavailable = ({ data }) => chunks.push(data);
  let end = () => {};
  const over = new Promise<void>((resolve) => {
    end = resolve;
  });
  const clip = new Promise<Blob>((resolve) => {
    // Also fires when the microphone is unplugged.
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

/** Resolves with null if the person cancels during the permission prompt. A stream that is granted later is closed at once. */
async function microphone(signal: AbortSignal): Promise<MediaStream | null> {
  const asked = navigator.mediaDevices.getUserMedia({ audio: true });
  const calledOff = new Promise<null>((resolve) => signal.addEventListener("abort", () => resolve(null)));
  const stream = await Promise.race([asked, calledOff]);
  if (!stream)
    asked.then(
      (late) => {
        for (const track of late.getTracks()) track.stop();
      },
      () => {},
    );
  return stream;
}

type Dictation = {
  /** Aborted to end the dictation, or automatically after a recording without speech. */
  end: AbortController;
  transcribe: (wav: Uint8Array) => PromiseLike<string>;
  onPhase: (phase: "listening" | "transcribing") => void;
  /** Receives the whole text so far. */
  onTranscript: (text: string) => void;
  /** Recordings that couldn't be transcribed are retained: `again` retries them and inserts the text in its place. */
  onError: (sentence: string, again?: () => void) => void;
};

/**
 * Transcribes speech until `end` aborts. Long dictations are split into recordings, which are transcribed while the next one runs. Resolves
 * after all transcriptions, with whether all succeeded.
 */
export async function recordSpeech({ end, transcribe, onPhase, onTranscript, onError }: Dictation): Promise<boolean> {
  let stream: MediaStream | null;
  try {
    stream = await microphone(end.signal);
  } catch (error) {
    const missing = error instanceof DOMException && error.name === "NotFoundError";
    onError(missing ? NO_MICROPHONE : "Microphone access was blocked. Allow it in your system settings to use voice input.");
    return false;
  }
  if (!stream) return true;
  /** The text of each recording, in order. */
  const texts: string[] = [];
  const notWritten = new Map<number, Blob>();

  async function transcribeClip(clip: Blob, place: number) {
    texts[place] = "";
    try {
      const wav = await recordingToWav(clip);
      texts[place] = wav ? (await transcribe(wav)).trim() : "";
      notWritten.delete(place);
      if (!texts[place]) return end.abort();
      onTranscript(texts.filter(Boolean).join(" "));
    } catch (error) {
      notWritten.set(place, clip);
      onError((error instanceof Error && error.message) || "Voice input failed. Try again.", again);
    }
  }
  async function again() {
    for (const [place, clip] of [...notWritten]) await transcribeClip(clip, place);
  }

  let written = Promise.resolve();
  let last: Promise<Blob> | null = null;
  for (let place = 0; !end.signal.aborted && stream.active; place++) {
    if (!last) onPhase("listening");
    const { clip, over } = recordClip(stream, end.signal);
    last = clip;
    written = written.then(async () => transcribeClip(await clip, place));
    await over;
  }
  await last;
  for (const track of stream.getTracks()) track.stop();
  if (!last) return true;
  onPhase("transcribing");
  await written;
  if (!texts.some(Boolean) && !notWritten.size) onError(NO_SPEECH);
  return !notWritten.size;
}
