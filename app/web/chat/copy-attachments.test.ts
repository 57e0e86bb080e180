import { afterEach, expect, test, vi } from "vitest";
import { copyAttachments, filesOfMessage } from "./copy-attachments.ts";
import { attachedFilesFromParts } from "./local-message-parts.ts";

afterEach(() => vi.unstubAllGlobals());

/** Simulates the shell. Files whose names start with "Pasted" aren't on disk. */
function withShell() {
  const added: unknown[][] = [];
  const add = async (dir: string, path: string, source: File, isAttached: boolean, base64?: string) => {
    if (source.name.startsWith("Pasted") && base64 === undefined) return { ok: false, error: "", hasPath: false };
    added.push([dir, path, base64]);
    return { ok: true, path: isAttached ? `.velmo/attached/${path}` : path };
  };
  vi.stubGlobal("window", { velmoDesktop: { local: { files: { add } } } });
  return added;
}
const local = (path: string, text?: string) => ({
  source: new File(["four"], path.split("/").at(-1)!, { type: "image/jpeg" }),
  path,
  part: text ? { type: "text" as const, synthetic: true as const, text } : null,
});

test("the message names each copied file or folder once, and a message that is taken back returns the original files", async () => {
  const added = withShell();
  const files = [local("Trip/day/1.jpg"), local("Trip/2.jpg", "shown"), local("a.pdf"), local("Pasted.png", "pasted")];
  const progress: (string | null)[] = [];
  const signal = new AbortController().signal;
  const options = { signal, onProgress: (text: string | null) => progress.push(text), isAttached: true };
  const parts = await copyAttachments("/task", files, options);
  expect(added.map(([, path, base64]) => [path, base64])).toEqual([
    ["Trip/day/1.jpg", undefined],
    ["Trip/2.jpg", undefined],
    ["a.pdf", undefined],
    ["Pasted.png", btoa("four")],
  ]);
  expect(progress).toEqual([...[1, 2, 3, 4].map((count) => `Copying photo ${count} of 4`), null]);
  expect(attachedFilesFromParts(parts)).toEqual([
    { path: ".velmo/attached/Trip", size: 8 },
    { path: ".velmo/attached/a.pdf", size: 4 },
  ]);
  expect(parts.at(-1)).toMatchObject({ text: expect.stringContaining('unchanged: ".velmo/attached/Pasted.png".') });
  expect(filesOfMessage(parts)).toEqual(files.map(({ source }) => source));
});

test("copying can be cancelled between two files", async () => {
  const added = withShell();
  const abort = new AbortController();
  const onProgress = (text: string | null) => text?.includes(" 2 of") && abort.abort();
  const options = { signal: abort.signal, onProgress, isAttached: false };
  await expect(
    copyAttachments(
      "/task",
      ["1", "2", "3"].map((name) => local(name)),
      options,
    ),
  ).rejects.toThrow("abort");
  expect(added).toHaveLength(2);
});
