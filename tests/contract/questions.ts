/*
 * Checks that aborting a signal settles an open message box with its cancel answer.
 */
import assert from "node:assert/strict";
import { BaseWindow, dialog } from "electron";
import type { Point } from "./main.ts";

export const questions: Point[] = [
  [
    "a native question closes as cancelled when its signal fires",
    async () => {
      const window = new BaseWindow({ width: 400, height: 300 });
      const stop = new AbortController();
      // The cancel button is neither first nor last, so an answer of 0 or 2 fails the test.
      const options = { message: "Go on?", buttons: ["Yes", "Later", "No"], cancelId: 1, signal: stop.signal };
      const asked = dialog.showMessageBox(window, options);
      setTimeout(() => stop.abort(), 1_000);
      assert.equal((await asked).response, 1);
      window.destroy();
    },
  ],
];
