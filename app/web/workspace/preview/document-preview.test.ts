/*
 * Runs unfinished agent code through extractDocumentBlocks, each case with and without the call in
 * front, then drives DocumentPreview with fake timers and a substitute connection that records
 * what is sent and when it is released.
 */
import type { RpcStub } from "capnweb";
import { expect, test, vi } from "vitest";
import type { Brimlo } from "../../../../server-api/index.ts";
import { extractDocumentBlocks } from "./document-blocks.ts";
import { DocumentPreview } from "./document-preview.ts";

const CALL = "await brimlo.setDocument([";
test.each([
  ['"<p>Hello', ["<p>Hello"]],
  ['"<p>One</p>", `<hr>`, "<span>no block</span>", "<p> </p>"', ["<p>One</p>", "<hr>"]],
  ["`<p>$" + "{name({ a: '}' })}</p>`, ` <h2>Two</h2> `", ["<h2>Two</h2>"]],
  ["// '<p>not sent</p>'\n/* \"<p>nor this</p>\" */ '<p>sent</p>'", ["<p>sent</p>"]],
  [String.raw`"<p>\x41\u00e9\u{1F600}\q\n</p>"`, ["<p>Aé😀q\n</p>"]],
  [String.raw`"<p>\u{110000}x</p>"`, ["<p>\ufffdx</p>"]],
  ['"<p>broken\n</p>" + "<p>next</p>"', ["<p>broken"]],
  ['"<p>a\\', ["<p>a"]],
])("the document in %j", (code, blocks) => {
  expect(extractDocumentBlocks(CALL + code)).toEqual(blocks);
  expect(extractDocumentBlocks(code)).toBeNull();
});

test("only the latest blocks are sent, one call at a time, and the final empty preview before the connection closes", async () => {
  vi.useFakeTimers();
  const sent: string[][] = [];
  const release = vi.fn();
  const connection = {
    previewDraft: async ({ blocks }: { blocks: string[] }) => void sent.push(blocks),
    [Symbol.dispose]: release,
  };
  const brimlo = { connectToBrimlo: async () => connection } as unknown as RpcStub<Brimlo>;
  const target = { key: "1", brimlo, chatId: 0 };
  const preview = new DocumentPreview();
  // All forty arrive before any timer runs. The first is sent, those in between are dropped, and
  // 40 is the next to go out.
  for (let piece = 1; piece <= 40; piece++) preview.follow(`${CALL}"<p>${piece}</p>"`, target);
  await vi.advanceTimersByTimeAsync(200);
  expect(sent).toEqual([["<p>1</p>"]]);
  await vi.advanceTimersByTimeAsync(100);
  // Block 41 is overtaken by the null that follows at once, so it never appears in `sent`. The
  // null becomes the final empty list, and the connection has to stay open until that is sent.
  preview.follow(`${CALL}"<p>41</p>"`, target);
  preview.follow(null, target);
  expect(release).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(600);
  expect(sent).toEqual([["<p>1</p>"], ["<p>40</p>"], []]);
  expect(release).toHaveBeenCalledOnce();
  vi.useRealTimers();
});
