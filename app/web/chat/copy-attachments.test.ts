/*
 * Runs `copyAttachments` against a simulated shell that records each finished copy and each end of
 * a batch. The first test follows a message through its whole cycle: files are copied, the
 * resulting parts go back into an attachment tray, and the tray's content is sent again. The
 * second test aborts in the middle of a batch. Both compare the recorded calls, because these show
 * whether a file was copied twice or a batch was ended as cancelled.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { LocalMessagePart } from "../engine/engine-records.ts";
import { createAttachmentTray } from "./attachment-tray.ts";
import { copyAttachments } from "./copy-attachments.ts";
import { attachedFilesFromParts, sentFiles, textFilePart } from "./local-message-parts.ts";
import { taskDestination } from "./task-attachments.ts";

afterEach(() => vi.unstubAllGlobals());

/** Simulates the shell. Files whose names start with "Pasted" aren't on disk. */
function withShell() {
  const added: unknown[][] = [];
  const ended: boolean[] = [];
  const add = async (dir: string, path: string, source: File, isAttached: boolean, _batch: string, base64?: string) => {
    // The first attempt for such a file fails with `hasPath: false`, which makes `copyFile` try
    // again with the content as base64. The failed attempt isn't recorded, so `added` has one
    // entry per copied file.
    if (source.name.startsWith("Pasted") && base64 === undefined) return { ok: false, error: "", hasPath: false };
    added.push([dir, path, base64]);
    return { ok: true, path: isAttached ? `.velmo/attached/${path}` : path };
  };
  const endAdding = async (_dir: string, _batch: string, isCancelled: boolean) => ended.push(isCancelled);
  vi.stubGlobal("window", { velmoDesktop: { local: { files: { add, endAdding } } } });
  return { added, ended };
}
const local = (path: string, part: LocalMessagePart | null = null) => {
  // Every file has four bytes and a picture type, whatever its name. That's why the progress says
  // "photo" even for "a.pdf", and why the sizes below are multiples of four, except for the note.
  return { source: new File(["four"], path.split("/").at(-1)!, { type: "image/jpeg" }), path, part };
};
const picture = (filename: string) => {
  return { type: "file" as const, mime: "image/jpeg", filename, url: `data:image/jpeg;base64,${btoa(filename)}` };
};

test("the message names each copied file or folder once, and can be taken back and sent again without another copy", async () => {
  const { added, ended } = withShell();
  const note = textFilePart("note.txt", new TextEncoder().encode("Dear Ada"));
  const files = [
    local("Trip/day/1.jpg"),
    local("Trip/2.jpg", picture("Trip/2.jpg")),
    local("a.pdf"),
    local("note.txt", note),
    local("Pasted.png", picture("Pasted.png")),
  ];
  const progress: (string | null)[] = [];
  const signal = new AbortController().signal;
  const options = { signal, onProgress: (text: string | null) => progress.push(text), isAttached: true };
  const parts = await copyAttachments("/task", files, options);
  expect(added.map(([, path, base64]) => [path, base64])).toEqual([
    ["Trip/day/1.jpg", undefined],
    ["Trip/2.jpg", undefined],
    ["a.pdf", undefined],
    ["note.txt", undefined],
    ["Pasted.png", btoa("four")],
  ]);
  // The final null comes from the `finally` block and hides the progress.
  expect(progress).toEqual([...[1, 2, 3, 4, 5].map((count) => `Copying photo ${count} of 5`), null]);
  // The two files in "Trip" are reported as one folder with 4 + 4 = 8 bytes. The note's size is
  // that of its text, "Dear Ada", not of the simulated file.
  expect(attachedFilesFromParts(parts)).toEqual([
    { path: ".velmo/attached/Trip", size: 8 },
    { path: ".velmo/attached/a.pdf", size: 4 },
    { path: "note.txt", size: 8 },
  ]);
  // The last part is the picture itself, and the one before it says where the copy is.
  expect(parts.at(-2)).toMatchObject({ text: expect.stringContaining('unchanged: ".velmo/attached/Pasted.png".') });

  // The engine adds fields to the parts.
  const sent = [{ type: "text", text: "My words" }, ...parts].map((part) => ({ ...part, id: "prt_1", messageID: "msg_1" }));
  const tray = createAttachmentTray(taskDestination({ say() {} }));
  await tray.addFiles(sentFiles(sent));
  await vi.waitFor(() => expect(tray.isWorking()).toBe(false));
  // Only the pasted picture has a preview. The picture in "Trip" belongs to a folder, which is a
  // single entry in the tray.
  expect(tray.get().map(({ name, previewUrl }) => [name, previewUrl])).toEqual([
    ["Trip", undefined],
    ["a.pdf", undefined],
    ["note.txt", undefined],
    ["Pasted.png", picture("Pasted.png").url],
  ]);
  // The carried attachments have parts but no source, so `copyAttachments` returns before it
  // starts a batch. The counts below therefore still show five copies and one end.
  expect(await copyAttachments("/task", tray.beginSending().carried, options)).toEqual(parts);
  expect([added.length, ended]).toEqual([5, [false]]);
});

test("copying can be cancelled, which deletes the copies", async () => {
  const { added, ended } = withShell();
  const abort = new AbortController();
  // Aborts when the second file is announced, just before it is copied.
  const onProgress = (text: string | null) => text?.includes(" 2 of") && abort.abort();
  const options = { signal: abort.signal, onProgress, isAttached: false };
  await expect(
    copyAttachments(
      "/task",
      ["1", "2", "3"].map((name) => local(name)),
      options,
    ),
  ).rejects.toThrow("abort");
  // The second copy still finishes, and the third never starts. The batch is ended twice as
  // cancelled: once by the abort listener and once by the `finally` block.
  expect([added.length, ended]).toEqual([2, [true, true]]);
});
