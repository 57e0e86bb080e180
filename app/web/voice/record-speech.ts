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

/** The person may call it off while access is still asked for: one that is given later closes at once. */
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
  /** Aborted by whoever wants it to end, and by itself when nobody speaks any more. */
  end: AbortController;
  transcribe: (wav: Uint8Array) => PromiseLike<string>;
  onPhase: (phase: "listening" | "transcribing") => void;
  /** Gets all that was said so far. */
  onTranscript: (text: string) => void;
  /** What couldn't be written down is kept: `again` tries it once more, and puts it in its place. */
  onError: (sentence: string, again?: () => void) => void;
};

/**
 * Has everything written down that is said until the end. Whoever speaks for longer than one recording goes on in the next, while
 * the one before is written down. Settles when all of it was tried, and says whether all of it is there.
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
  /** Of each recording, in their order. */
  const texts: string[] = [];
  const notWritten = new Map<number, Blob>();

  async function writeDown(clip: Blob, place: number) {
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
    for (const [place, clip] of [...notWritten]) await writeDown(clip, place);
  }

  let written = Promise.resolve();
  let last: Promise<Blob> | null = null;
  for (let place = 0; !end.signal.aborted && stream.active; place++) {
    if (!last) onPhase("listening");
    const { clip, over } = recordStretch(stream, end.signal);
    last = clip;
    written = written.then(async () => writeDown(await clip, place));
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
