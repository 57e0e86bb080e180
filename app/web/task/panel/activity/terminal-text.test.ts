/*
 * Checks that overwritten lines and control codes leave only the final text, and that a style
 * carries over between two chunks.
 */
import { expect, test } from "vitest";
import { plainTerminalText, readTerminalText } from "./terminal-text.ts";

test.each([
  ["10%\r50%\r100%\ndone\r\n", "100%\ndone\n"],
  ["\u001b[2K\u001b[1Gone\u001b[2K\u001b[1Gtwo", "two"],
  ["\u001b[32m✓\u001b[39m a\u001b]0;title\u0007b\u001b[?25l", "✓ ab"],
  ["|\b/\b- ready", "- ready"],
])("%j reads %j", (printed, shown) => expect(plainTerminalText(printed)).toBe(shown));

test("colors continue until they are reset, also in later chunks", () => {
  const first = readTerminalText("a\u001b[1;31mbad");
  // Passing `first.style` is what keeps " still" bold and red. Color 196 is in the cube: 196 - 16
  // = 180, which gives steps 5, 0, 0 and so rgb(255,0,0).
  const second = readTerminalText(" still\u001b[0m \u001b[38;5;196mred\u001b[38;2;1;2;3mdark", first.style);
  expect([...first.runs, ...second.runs].map(({ text, style }) => [text, style.color, style.bold])).toEqual([
    ["a", undefined, undefined],
    ["bad", 1, true],
    [" still", 1, true],
    [" ", undefined, undefined],
    ["red", "rgb(255,0,0)", undefined],
    ["dark", "rgb(1,2,3)", undefined],
  ]);
});
