import { expect, test } from "vitest";
import { createAttachmentTray } from "./attachment-tray.ts";
import type { prepareAttachment } from "./prepare-attachment.ts";
import { partsOf, taskDestination } from "./task-attachments.ts";

function boxWith(prepare?: typeof prepareAttachment) {
  const notices: (string | null)[] = [];
  return { box: createAttachmentTray(taskDestination({ say: (notice) => notices.push(notice), prepare })), notices };
}
const file = (name: string, content: BlobPart, type = "") => new File([content], name, { type });
const settled = () => new Promise((resolve) => setTimeout(resolve, 20));

test("each file is accepted or rejected individually", async () => {
  const prepared: (() => void)[] = [];
  const { box } = boxWith(async (source) => {
    await new Promise<void>((resolve) => prepared.push(resolve));
    return { blob: source, mimeType: source.type };
  });
  const shown = () => box.get().map(({ name, state, error = "" }) => [name, state, error.slice(0, 40)]);
  void box.addFiles(Array.from({ length: 11 }, (_, index) => file(`${index}.png`, "x", "image/png")));
  // The eleventh image is rejected before the others are ready.
  expect(shown().at(-1)).toEqual(["10.png", "error", "A message can carry up to 10 pictures."]);
  const [first, second] = box.get();
  box.remove([first!.id]);
  for (const ready of prepared) ready();
  await settled();
  expect(shown().map(([name]) => name)).not.toContain("0.png");
  expect(second).toMatchObject({ state: "preparing" });
  box.retry([box.get().at(-1)!.id]);
  prepared.at(-1)!();
  await settled();
  expect(partsOf(box.get().map(({ carried }) => carried))).toHaveLength(10);

  box.remove(box.get().map(({ id }) => id));
  void box.addFiles([
    file("logo.svg", "<svg/>", "image/svg+xml"),
    file("a.pdf", "x", "application/pdf"),
    file("big.txt", "x".repeat(129 * 1024), "text/plain"),
    file("key.txt", "-----BEGIN PRIVATE KEY-----", "text/plain"),
    file("notes.md", "hello"),
  ]);
  await settled();
  expect(shown()).toEqual([
    ["logo.svg", "ready", ""],
    ["a.pdf", "error", "Tasks on this computer take pictures (PN"],
    ["big.txt", "error", "Text files must be 128 KB or smaller. Fo"],
    ["key.txt", "error", "key.txt holds a private key, so it was n"],
    ["notes.md", "ready", ""],
  ]);
  expect(partsOf(box.get().map(({ carried }) => carried)).map(({ type }) => type)).toEqual(["text", "text"]);
});

test("files that no message can contain are copied to the new task's folder, except private keys", async () => {
  const box = createAttachmentTray(taskDestination({ say: () => {}, isNew: true }));
  void box.addFiles([
    file("a.pdf", "x", "application/pdf"),
    file("big.txt", "x".repeat(129 * 1024), "text/plain"),
    file("notes.md", "hello"),
    file("server.key", "-----BEGIN PRIVATE KEY-----"),
  ]);
  await settled();
  const inFolder = box.get().flatMap(({ carried }) => (carried && "forFolder" in carried ? [carried.forFolder.name] : []));
  expect(inFolder).toEqual(["a.pdf", "big.txt"]);
  expect(partsOf(box.get().map(({ carried }) => carried))).toHaveLength(1);
  expect(box.get().at(-1)!.error).toBe("server.key holds a private key, so it was not attached.");
});

test("a folder without usable files shows the reason", () => {
  const { box, notices } = boxWith();
  const inside = (path: string, content: string) =>
    Object.defineProperty(file(path.split("/").at(-1)!, content), "webkitRelativePath", { value: path });
  box.addFolder([inside("shop/.env", "A=1")]);
  expect(box.get()).toEqual([]);
  expect(notices.at(-1)).toMatch(/^Nothing to attach from "shop". Skipped 1 file/);
  box.addFolder([inside("shop/a.ts", "let a"), inside("shop/.env", "A=1")]);
  expect(notices.at(-1)).toMatch(/^Attached 1 file from "shop". Skipped 1 file/);
  expect(box.get()).toMatchObject([{ name: "shop/a.ts", folder: { name: "shop" } }]);
});
