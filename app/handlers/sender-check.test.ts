import { expect, test } from "vitest";
import { appSenderCheck, type Frame, isOfflinePageSender, senderRejection } from "./sender-check.ts";

/** Creates a frame within parent frames, the innermost URL first. */
const framed = (...urls: string[]): Frame | null => {
  const [url, ...above] = urls;
  return url === undefined ? null : { url, parent: framed(...above) };
};
const gone = {
  parent: null,
  get url(): string {
    throw new Error("Render frame was disposed");
  },
};
const notApp = "sender is not the app";
const inside = "sender is inside a page that is not the app";

test.each([
  ["the studio", framed("velmo://app/local/1?a#b"), null],
  ["a frame of the application in the studio", framed("velmo://app/a", "velmo://app/"), null],
  ["no frame", null, { origin: null, reason: "no sender frame" }],
  ["a frame that has gone", gone, { origin: null, reason: "sender frame is gone" }],
  ["a frame whose parent has gone", { url: "velmo://app/", parent: gone }, { origin: null, reason: "sender frame is gone" }],
  ["a sign-in page", framed("https://GitHub.com/login"), { origin: "https://github.com", reason: notApp }],
  ["another host that begins alike", framed("velmo://app.example.com/"), { origin: "velmo://app.example.com", reason: notApp }],
  ["a user before the host", framed("velmo://me:secret@app/"), { origin: "velmo://app/", reason: notApp }],
  ["an agent's page in the studio", framed("about:srcdoc", "velmo://app/"), { origin: "about://", reason: notApp }],
  ["no address", framed("", "velmo://app/"), { origin: "", reason: notApp }],
  [
    "the application framed by others",
    framed("velmo://app/", "https://example.com/"),
    { origin: "https://example.com", reason: inside },
  ],
  ["32 frames", framed(...Array(32).fill("velmo://app/")), null],
  ["33 frames", framed(...Array(33).fill("velmo://app/")), { origin: null, reason: inside }],
])("checks a sender by all its frames: %s", (_name, senderFrame, refusal) => {
  expect(senderRejection({ senderFrame })).toEqual(refusal);
});

test.each([
  [true, "http://localhost:5173", ["velmo://app"]],
  [false, "http://localhost:5173/", ["velmo://app", "http://localhost:5173"]],
  [false, "velmo://app", ["velmo://app"]],
])("accepts the URL of a development studio only in development (packaged: %s, %s)", (packaged, uiUrl, allowed) => {
  expect(appSenderCheck(packaged, uiUrl).allowed).toEqual(allowed);
});

test.each([
  ["file:///opt/velmo%20app/chrome/offline.html?from=x#y", true],
  ["file:///opt/velmo%20app/chrome/../offline.html", false],
  ["file://server/opt/velmo%20app/chrome/offline.html", false],
  ["file:///opt/velmo%2Fapp/chrome/offline.html", false],
  ["https://example.com/opt/velmo%20app/chrome/offline.html", false],
])("recognises the offline page: %s", (url, expected) => {
  const page = "/opt/velmo app/chrome/offline.html";
  expect(isOfflinePageSender({ senderFrame: framed(url) }, page)).toBe(expected);
  expect(isOfflinePageSender({ senderFrame: framed(url, "velmo://app/") }, page)).toBe(false);
});
