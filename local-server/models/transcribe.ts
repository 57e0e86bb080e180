/*
 * Turns a voice recording into text by sending it to a chat model as base64 audio with an
 * instruction. Failures that the provider causes become sentences the person can act on, and other
 * errors pass through unchanged.
 */
import { MAX_VOICE_WAV_BYTES } from "../../app/common/voice-recording.ts";
import { PublicError } from "../public-error.ts";
import type { Ai } from "./ai.ts";
import { askModel, OF_PROVIDER, TooLong } from "./model-stream.ts";

const WRITE_DOWN =
  "Write down what is said in this recording, word for word, in the language that is spoken. Answer with these words alone. If nobody speaks, answer with nothing at all.";

/** Timeout in ms. The person is waiting for the text and can try again. */
const PATIENCE = 60_000;

/** Transcribes a WAV recording with a model, at the account's cost. */
export async function transcribe(ai: Ai, accountId: string, model: string | undefined, wav: Uint8Array, signal: AbortSignal) {
  // Checked at runtime and before encoding, which makes the data a third longer.
  if (!(wav instanceof Uint8Array) || wav.length > MAX_VOICE_WAV_BYTES) throw new PublicError("This recording is too long.");
  const data = Buffer.from(wav).toString("base64");
  const content = [
    { type: "text", text: WRITE_DOWN },
    { type: "input_audio", input_audio: { data, format: "wav" } },
  ];
  // A signal of its own, so the `catch` can tell a timeout from the caller's abort.
  const limit = AbortSignal.timeout(PATIENCE);
  try {
    const asked = { model, messages: [{ role: "user", content }] };
    const { said } = await askModel(ai, accountId, asked, AbortSignal.any([signal, limit]), { busy: () => {} });
    return said.trim();
  } catch (error) {
    // Checked first, because a timeout can surface as different errors.
    if (limit.aborted) throw new PublicError("The model took too long to write this down.");
    if (error instanceof TooLong) throw new PublicError("The model can’t take a recording this long. Speak in shorter pieces.");
    if (!(error instanceof PublicError) || error.cause !== OF_PROVIDER.cause) throw error;
    console.warn("a recording could not be written down:", error.message);
    // A provider message such as "Audio input is not supported" selects the first sentence.
    throw new PublicError(
      /audio/i.test(error.message)
        ? "This model can’t listen to recordings. Type your message instead."
        : "The model couldn’t write this down. Try again, or type your message.",
    );
  }
}
