/*
 * Checks the zoom steps, the keyboard shortcuts and the stored factor. The first two are tables
 * over pure functions; the last test joins a store and a controller through a real file, whose
 * content it reads back.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createZoomController, createZoomStore, type KeyPress, nextZoom, zoomShortcut } from "./zoom.ts";

const folder = mkdtempSync(join(tmpdir(), "velmo-zoom-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

// A factor between two steps goes to the nearest one in the direction asked: 0.7 leads to 0.75 or
// 0.67. At either end it stays at the limit.
test.each([
  [1, "in", 1.1],
  [0.7, "in", 0.75],
  [0.7, "out", 0.67],
  [1.5, "in", 1.5],
  [0.5, "out", 0.5],
  [1.25, "reset", 1],
] as const)("from %d, %s leads to %d", (from, action, to) => expect(nextZoom(from, action)).toBe(to));

/**
 * Ctrl is held by default; each row overrides only what differs.
 */
const press: KeyPress = { type: "keyDown", key: "", code: "", control: true, meta: false, alt: false, shift: false };
// "+" counts wherever the layout puts it, but Shift with the minus key types "_" and does nothing.
// Ctrl with Alt is AltGr, which types a character. On macOS only Cmd counts.
test.each([
  [{ key: "+", code: "BracketRight" }, "linux", "in"],
  [{ key: "_", code: "Minus", shift: true }, "linux", null],
  [{ key: "0", code: "Digit0" }, "win32", "reset"],
  [{ key: "}", code: "Digit0", alt: true }, "win32", null],
  [{ key: "=", code: "Equal" }, "darwin", null],
  [{ key: "=", code: "Equal", control: false, meta: true }, "darwin", "in"],
  [{ key: "=", code: "Equal", type: "keyUp" }, "linux", null],
] as const)("%j on %s means %s", (keys, platform, action) => {
  expect(zoomShortcut({ ...press, ...keys }, platform)).toBe(action);
});

test("stores the factor when the person changes it, and repairs an invalid file", () => {
  const file = join(folder, "zoom.json");
  const store = createZoomStore(file);
  expect(store.load()).toBe(1);
  // Loading without a file must not create one.
  expect(() => readFileSync(file)).toThrow();
  const zoom = createZoomController(store.load(), { save: store.save });
  expect([zoom.reset(), zoom.zoomIn(), zoom.zoomIn()]).toEqual([1, 1.1, 1.25]);
  expect(store.load()).toBe(1.25);
  for (const text of ['{"zoomFactor":0.44}', '{"zoomFactor":"1.1"}', "null", "{"]) {
    writeFileSync(file, text);
    // The order matters: `load` writes the repaired file, which is then read.
    expect([store.load(), JSON.parse(readFileSync(file, "utf8"))]).toEqual([1, { zoomFactor: 1 }]);
  }
});
