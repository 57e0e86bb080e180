/*
 * Reads the colour tokens from the raw stylesheet and checks the contrast of text on surfaces in
 * both themes.
 */
import { expect, test } from "vitest";
import tokens from "./tokens.css?raw";

/** Returns the light and the dark value of a colour token. */
function colors(name: string): string[] {
  // A missing token, or one not written as two six-digit colours, gives null, and destructuring it
  // fails the test.
  const [, light, dark] = new RegExp(`--${name}: light-dark\\((#\\w{6}), (#\\w{6})\\)`).exec(tokens)!;
  return [light!, dark!];
}
function luminance(color: string): number {
  const [red, green, blue] = [1, 3, 5].map((at) => {
    const value = Number.parseInt(color.slice(at, at + 2), 16) / 255;
    return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

test.each(["ink", "ink-soft", "ink-faint", "link", "good", "warn", "bad", "live"])("%s is readable on every surface", (text) => {
  for (const surface of ["ground", "sunken", "surface", "raised", "tint"]) {
    for (const theme of [0, 1]) {
      // Sorted so that the ratio is at least 1 in either theme; black on white gives 1.05 / 0.05 =
      // 21.
      const [darker, lighter] = [luminance(colors(text)[theme]!), luminance(colors(surface)[theme]!)].sort((a, b) => a - b);
      expect((lighter! + 0.05) / (darker! + 0.05), `on ${surface}`).toBeGreaterThanOrEqual(4.5);
    }
  }
});
