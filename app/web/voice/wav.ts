import { MAX_VOICE_WAV_BYTES } from "../../common/voice-recording.ts";

const VOICE_SAMPLE_RATE = 16_000;
const HEADER_BYTES = 44;
/** Maximum length in ms of a recording whose WAV file the server accepts. */
export const MAX_RECORDING_MS = Math.floor(((MAX_VOICE_WAV_BYTES - HEADER_BYTES) / (VOICE_SAMPLE_RATE * 2)) * 1000);

/** Encodes a mono WAV file with 16 bits per sample. Truncates it at the upload limit, since the timer that ends a recording may be late. */
export function encodeWav(samples: Float32Array, sampleRate: number): Uint8Array {
  const kept = samples.subarray(0, (MAX_VOICE_WAV_BYTES - HEADER_BYTES) / 2);
  const bytes = new Uint8Array(HEADER_BYTES + kept.length * 2);
  const view = new DataView(bytes.buffer);
  const write = (at: number, text: string) => bytes.set(new TextEncoder().encode(text), at);
  write(0, "RIFF");
  view.setUint32(4, 36 + kept.length * 2, true);
  write(8, "WAVEfmt ");
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, 1, true);
  view.setUint32(24, sampleRate, true);
  view.setUint32(28, sampleRate * 2, true);
  view.setUint16(32, 2, true);
  view.setUint16(34, 16, true);
  write(36, "data");
  view.setUint32(40, kept.length * 2, true);
  kept.forEach((sample, index) => {
    const level = Math.max(-1, Math.min(1, sample));
    view.setInt16(HEADER_BYTES + index * 2, level * (level < 0 ? 32_768 : 32_767), true);
  });
  return bytes;
}

/** Converts a recording to WAV; null if it is too short to contain sound. */
export async function recordingToWav(clip: Blob): Promise<Uint8Array | null> {
  const decoder = new AudioContext();
  try {
    const sound = await decoder.decodeAudioData(await clip.arrayBuffer()).catch(() => null);
    if (!sound) return null;
    const length = Math.max(1, Math.ceil(sound.duration * VOICE_SAMPLE_RATE));
    const mixer = new OfflineAudioContext(1, length, VOICE_SAMPLE_RATE);
    const source = mixer.createBufferSource();
    source.buffer = sound;
    source.connect(mixer.destination);
    source.start();
    return encodeWav((await mixer.startRendering()).getChannelData(0), VOICE_SAMPLE_RATE);
  } finally {
    void decoder.close();
  }
}
