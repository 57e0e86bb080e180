/*
 * Opens its own microphone stream while `on` is true, measures its loudness on each animation
 * frame and writes it straight to the element's style, so React doesn't render for each change.
 * The cleanup sets `over`, which ends the loop, and releases the stream.
 */
import { type RefObject, useEffect } from "react";

/** Writes the microphone's volume, from 0 to 1, into the element's CSS property `--level`; 0 without a microphone. */
export function useMicrophoneLevel(element: RefObject<HTMLElement | null>, on: boolean) {
  useEffect(() => {
    if (!on) return;
    let over = false;
    // Does nothing until a stream exists, so the cleanup can call it at any time.
    let close = () => {};
    async function measure() {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: { echoCancellation: true, noiseSuppression: true } });
      const audio = new AudioContext();
      close = () => {
        for (const track of stream.getTracks()) track.stop();
        void audio.close();
      };
      // The permission prompt can outlast the effect. The cleanup has then already called the
      // empty `close`, so the stream must be released here.
      if (over) return close();
      const analyser = audio.createAnalyser();
      analyser.fftSize = 512;
      audio.createMediaStreamSource(stream).connect(analyser);
      const samples = new Uint8Array(analyser.fftSize);
      let level = 0;
      (function draw() {
        if (over) return;
        analyser.getByteTimeDomainData(samples);
        // Silence is 128 in the byte samples. This is the mean square of the deviations, each
        // scaled to -1 to 1.
        const power = samples.reduce((sum, sample) => sum + ((sample - 128) / 128) ** 2, 0) / samples.length;
        // Smooths the jumps between frames: a root mean square of 0.1 becomes 0.6, which moves the
        // level from 0 to 0.18, then 0.306.
        level = 0.7 * level + 0.3 * Math.min(1, 6 * Math.sqrt(power));
        element.current?.style.setProperty("--level", level.toFixed(3));
        requestAnimationFrame(draw);
      })();
    }
    // Only the animation is missing then: speech recognition reports microphone errors.
    measure().catch(() => {});
    return () => {
      over = true;
      close();
      element.current?.style.setProperty("--level", "0");
    };
  }, [element, on]);
}
