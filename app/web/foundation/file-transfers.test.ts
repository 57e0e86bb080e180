/*
 * Checks what saving a generated file reports and leaves behind, in the desktop shell and in a
 * browser. Each test stubs `window` with the one entry point that it needs, the shell's `saveFile`
 * or the browser's `showSaveFilePicker`. Small helpers make the streams: one delivers the given
 * chunks, the other fails on the first read.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { FileWriteError, saveGeneratedFile } from "./file-transfers.ts";

const OPTIONS = { description: "App Blueprint", contentType: "application/octet-stream", extension: ".brimlo" };
const content = (...chunks: number[][]) =>
  new ReadableStream<Uint8Array>({
    start(controller) {
      for (const chunk of chunks) controller.enqueue(new Uint8Array(chunk));
      controller.close();
    },
  });
/**
 * "WebSocket" in this message matches the pattern of `isConnectionError`, and the desktop test
 * expects the standard text about a dropped connection instead of the raw error.
 */
const breaks = () =>
  new ReadableStream<Uint8Array>({ pull: (controller) => controller.error(new Error("Peer closed WebSocket: 1006")) });

beforeEach(() => {
  for (const level of ["error", "info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test("the desktop save dialog opens only after the content exists", async () => {
  const saveFile = vi.fn();
  vi.stubGlobal("window", { velmoDesktop: { saveFile } });
  const save = (produce: () => ReadableStream<Uint8Array>) => saveGeneratedFile(produce, "a.brimlo", OPTIONS);
  await expect(save(() => content([]))).rejects.toThrow("The App Blueprint came back empty (0 bytes), so nothing was saved.");
  await expect(save(breaks)).rejects.toThrow("The App Blueprint stopped part-way: The connection to Velmo dropped.");
  await expect(
    save(() => {
      throw new Error("No room");
    }),
  ).rejects.toThrow("The App Blueprint could not be made: No room");
  expect(saveFile).not.toHaveBeenCalled();

  saveFile.mockResolvedValueOnce({ ok: true, path: "C:\\Files\\b.brimlo", size: 3 });
  // The name comes from the path that the shell returns, "b.brimlo", not from the suggested
  // "a.brimlo".
  expect(await save(() => content([1], [2, 3]))).toEqual({ saved: true, name: "b.brimlo", size: 3, path: "C:\\Files\\b.brimlo" });
  // The chunks [1] and [2, 3] reach the shell joined, in order, as one run of 3 bytes.
  expect([...saveFile.mock.calls[0]![0].bytes]).toEqual([1, 2, 3]);
  saveFile.mockResolvedValueOnce({ ok: false, canceled: true });
  expect(await save(() => content([1]))).toEqual({ saved: false });
  saveFile.mockResolvedValueOnce({ ok: false });
  await expect(save(() => content([1]))).rejects.toEqual(new FileWriteError("The file could not be saved."));
});

test("a failed save in a browser leaves no empty file", async () => {
  // State of the picked file: `removed` counts the calls of `remove`, and `full` makes every write
  // throw before `size` changes.
  const file = { size: 0, removed: 0, full: false };
  const picked = {
    name: "mine.brimlo",
    getFile: async () => file,
    remove: async () => void file.removed++,
    createWritable: async () => ({
      write: async (bytes: Uint8Array) => {
        if (file.full) throw new Error("Disk full");
        file.size = bytes.length;
      },
      close: async () => {},
      abort: async () => {},
    }),
  };
  const showSaveFilePicker = vi.fn(async () => picked);
  vi.stubGlobal("window", { showSaveFilePicker });
  await expect(saveGeneratedFile(breaks, "a.brimlo", OPTIONS)).rejects.toThrow("stopped part-way");
  file.full = true;
  await expect(saveGeneratedFile(() => content([1]), "a.brimlo", OPTIONS)).rejects.toThrow(
    "mine.brimlo could not be written: Disk full",
  );
  // One removal for the broken stream and one for the failed write. The file was still at size 0
  // both times.
  expect(file.removed).toBe(2);
  file.full = false;
  expect(await saveGeneratedFile(() => content([1]), "a.brimlo", OPTIONS)).toEqual({ saved: true, name: "mine.brimlo", size: 1 });
  // Still 2, because a successful save must not remove the file.
  expect(file.removed).toBe(2);
  // The picker rejects with an `AbortError` when the person closes it; that counts as a cancelled
  // save, not as a failure.
  showSaveFilePicker.mockRejectedValueOnce(Object.assign(new Error("no"), { name: "AbortError" }));
  expect(await saveGeneratedFile(() => content([1]), "a.brimlo", OPTIONS)).toEqual({ saved: false });
});
