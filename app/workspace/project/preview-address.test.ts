/*
 * Runs previewUrlToOpen over a table of runner states: five are refused, and one yields its
 * address trimmed and normalised.
 */
import { expect, test } from "vitest";
import { previewUrlToOpen } from "./preview-address.ts";

test.each([
  [null, "The app is not running"],
  [{ status: "failed", url: "http://127.0.0.1:1" }, "The app is not running"],
  [{ status: "running", url: " " }, "has not said its address yet"],
  [{ status: "running", url: "soon" }, "not a web address: soon"],
  [{ status: "running", url: "file:///etc/passwd" }, "not a web page: file:///etc/passwd"],
  [{ status: "running", url: " http://127.0.0.1:5173 " }, "http://127.0.0.1:5173/"],
] as const)("the browser gets only a running app's page: %j", (runner, expected) => {
  const answer = previewUrlToOpen(runner);
  // A substring is enough, so each row names just the telling part of a message.
  expect(answer.ok ? answer.url : answer.message).toContain(expected);
});
