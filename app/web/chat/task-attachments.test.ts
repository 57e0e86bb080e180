import { expect, test } from "vitest";
import { createAttachmentTray } from "./attachment-tray.ts";
import type { prepareAttachment } from "./prepare-attachment.ts";
import { partsOf, taskDestination } from "./task-attachments.ts";

function boxWith(prepare?: typeof prepareAttachment) {
  const notices: (string | null)[] = [];
  const box = createAttachmentTray(taskDestination({ say: (notice) => notices.push(notice), prepare }));
  return { box, notices, parts: () => partsOf(box.get().map(({ carried }) => carried)) };
}
const file = (name: string, content: BlobPart, type = "") => new File([content], name, { type });
const inFolder = (path: string, content: BlobPart, type = "") =>
  Object.defineProperty(file(path.split("/").at(-1)!, content, type), "webkitRelativePath", { value: path });
const settled = () => new Promise((resolve) => setTimeout(resolve, 20));

test("every file is copied as it is, and the model gets reduced copies of the first ten images", async () => {
  const prepared: string[] = [];
  const { box, parts } = boxWith(async (source) => {
    prepared.push(source.name);
    if (source.name === "1.jpg") throw new Error("Damaged");
    return { blob: file(source.name, "small"), mimeType: source.type };
  });
  const photos = Array.from({ length: 30 }, (_, index) => inFolder(`Trip/${index}.jpg`, "large", "image/jpeg"));
  box.addFolder(photos);
  await settled();
  expect(box.get().map(({ state, carried }) => [state, carried && "source" in carried && carried.source])).toEqual(
    photos.map((photo) => ["ready", photo]),
  );
  expect([prepared.length, parts().length]).toEqual([10, 9]);
  expect(parts()[0]).toMatchObject({ type: "file", filename: "Trip/0.jpg", url: `data:image/jpeg;base64,${btoa("small")}` });
});

test("the images of a message have a total limit", async () => {
  const { box, parts } = boxWith(async (source) => ({ blob: new Blob([new Uint8Array(6e6)]), mimeType: source.type }));
  await box.addFiles(["a", "b", "c", "d"].map((name) => file(name, "x", "image/png")));
  await expect.poll(() => box.isWorking()).toBe(false);
  expect([box.get().length, parts().length]).toEqual([4, 3]);
});

test("files of any type and size are attached, except private keys", async () => {
  const { box, parts } = boxWith();
  void box.addFiles([
    file("logo.svg", "<svg/>", "image/svg+xml"),
    file("scan.tiff", "x", "image/tiff"),
    file("a.pdf", "x", "application/pdf"),
    file("big.txt", "x".repeat(129 * 1024), "text/plain"),
    file("empty.txt", ""),
    file("notes.md", "hello"),
    file("key.txt", "-----BEGIN PRIVATE KEY-----", "text/plain"),
    file("server.key", "-----BEGIN PRIVATE KEY-----"),
  ]);
  await settled();
  const failed = box.get().flatMap(({ error }) => error ?? []);
  expect(failed).toEqual(["key.txt", "server.key"].map((name) => `${name} holds a private key, so it was not attached.`));
  expect(parts().map((part) => part.type === "text" && /path="([^"]+)/.exec(part.text)?.[1])).toEqual(["logo.svg", "notes.md"]);
});

test("two folders with the same name are both attached", () => {
  const { box, notices } = boxWith();
  for (const content of ["mum", "dad"]) box.addFolder([inFolder("Scans/1.jpg", content)]);
  expect([box.get().length, notices.at(-1)]).toEqual([2, null]);
});

test("a folder without usable files shows the reason", () => {
  const { box, notices } = boxWith();
  box.addFolder([inFolder("shop/.env", "A=1")]);
  expect(box.get()).toEqual([]);
  expect(notices.at(-1)).toMatch(/^Nothing to attach from "shop". Skipped 1 file/);
  box.addFolder([inFolder("shop/a.exe", ""), inFolder("shop/.env", "A=1")]);
  expect(notices.at(-1)).toMatch(/^Attached 1 file from "shop". Skipped 1 file/);
  expect(box.get()).toMatchObject([{ name: "shop/a.exe", folder: { name: "shop" } }]);
});
