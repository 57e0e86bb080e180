/*
 * Checks that the WAV encoder cuts off overlong input, writes sizes that match the shortened file,
 * and clamps samples.
 */
import { expect, test } from "vitest";
import { MAX_VOICE_WAV_BYTES } from "../../common/voice-recording.ts";
import { encodeWav } from "./wav.ts";

test("a recording above the limit is truncated to a valid file, with clamped samples", () => {
  const samples = new Float32Array(16_000 * 70);
  samples.set([1.5, -1.5, 0.5, -0.5]);
  const wav = encodeWav(samples, 16_000);
  expect(wav.length).toBe(MAX_VOICE_WAV_BYTES);
  const view = new DataView(wav.buffer);
  expect([view.getUint32(4, true), view.getUint32(40, true)]).toEqual([wav.length - 8, wav.length - 44]);
  // 0.5 × 32,767 is 16,383.5, and storing it as an integer drops the fraction. Negative samples
  // scale by 32,768.
  expect([0, 1, 2, 3].map((index) => view.getInt16(44 + index * 2, true))).toEqual([32_767, -32_768, 16_383, -16_384]);
});
