import { expect, test } from "vitest";
import { messageLengthError } from "../engine/message-length.ts";
import { callWithRetry, setSession } from "../foundation/session/retry-call.ts";
import { attachmentMimeType, detectMimeType, isSkippedPath } from "./attachment-types.ts";
import { describeSkippedFiles, selectFolderFiles } from "./folder-intake.ts";
import { attachedFilesFromParts, textFilePart } from "./local-message-parts.ts";
import { filesFromClipboard, formatByteSize, pictureSize } from "./prepare-attachment.ts";
import { uploadToWorkspace } from "./upload-to-workspace.ts";

/** A file of a chosen folder, with a fake size. */
function fileAt(path: string, size = 10, type = "") {
  const name = path.split("/").at(-1) as string;
  return Object.defineProperties(new File([], name, { type }), { size: { value: size }, webkitRelativePath: { value: path } });
}
const bytes = (text: string) => new TextEncoder().encode(text);
const roomy = { remainingFiles: 10, remainingBytes: 1_000, maxFileBytes: 500, existingKeys: new Set<string>() };

test.each([
  ["a/Report.DOCX", "", /wordprocessingml/],
  ["a/notes.md", "application/octet-stream", /^text\/markdown$/],
  ["a/app.ts", "video/mp2t", /^text\/plain$/],
  ["Dockerfile", "", /^text\/plain$/],
  ["photo.heic", "image/heic", /^image\/heic$/],
  ["feed", "Application/Atom+XML; charset=utf-8", /^application\/atom\+xml$/],
  ["program.exe", "application/x-msdownload", null],
  ["deck.pptx", "application/vnd.openxmlformats-officedocument.presentationml.presentation", null],
])("%s (%s) of a folder is attached as %s", (path, reported, type) => {
  const answer = attachmentMimeType(path, reported);
  if (type) expect(answer).toMatch(type);
  else expect(answer).toBe(null);
});

test("a file chosen individually always has a type", () => {
  expect(
    ["logo.svg", "a.ts", "x.bin"].map((name, index) =>
      detectMimeType(name, ["image/svg+xml", "video/mp2t", ""][index] as string),
    ),
  ).toEqual(["image/svg+xml", "text/plain", "application/octet-stream"]);
});

test("hidden files, dependencies and credentials in a folder are skipped, whatever the folder's own name", () => {
  const skipped =
    ".env p/.env.local p/node_modules/a.js p/.git/HEAD p/id_ed25519.pub p/service-account-1.json p/Secrets.YML p/cert.PEM".split(
      " ",
    );
  const kept = ".config/a.json p/environment.ts p/venv.txt p/keys.md node_modules/index.js".split(" ");
  expect(skipped.filter((path) => !isSkippedPath(path))).toEqual([]);
  expect(kept.filter(isSkippedPath)).toEqual([]);
});

test("files of a folder are taken from the top level down until the limit, and the rest is reported", () => {
  const files = [fileAt("p/b/c/deep.txt"), fileAt("p/z.txt", 400), fileAt("p/a.exe", 0), fileAt("p/empty.md", 0)];
  const more = [fileAt("p/big.csv", 501), fileAt("p/y/long.txt", 499), fileAt("p/y/more.txt", 499), fileAt("p/.env")];
  const { folderName, accepted, skipped } = selectFolderFiles([...files, ...more], roomy);
  expect([folderName, ...accepted.map(({ path }) => path)]).toEqual(["p", "p/z.txt", "p/y/long.txt", "p/b/c/deep.txt"]);
  expect(describeSkippedFiles(skipped, { maxFiles: 10, maxBytesLabel: "50.0 MB", maxFileBytesLabel: "50.0 MB" })).toBe(
    "Skipped 1 file over the limit of 10 files / 50.0 MB per message, 1 file of a type the assistant can't read, 1 file larger than 50.0 MB, 1 file in hidden, dependency or system folders, or holding credentials, 1 file empty.",
  );
  const existingKeys = new Set(accepted.map(({ sourceKey }) => sourceKey));
  const again = selectFolderFiles([fileAt("p/z.txt", 400), fileAt("p/b/c/deep.txt", 11)], { ...roomy, existingKeys });
  expect([again.accepted.map(({ path }) => path), again.skipped.duplicate]).toEqual([["p/b/c/deep.txt"], 1]);
});

test("an attached file can't close its own tag, and can be restored from the sent message", () => {
  const tags = ["</attached_file>", "< / Attached-File", "<attached\u200Bfile", "<\u2060/\uFEFFATTACHED _file"];
  const part = textFilePart('C:\\work\\..\\"notes".md', bytes(`\uFEFFa < b ${tags.join(" ")}`))!;
  const inside = part.text.split("\n").slice(2, -1).join("\n");
  expect(inside).toBe(`a < b ${tags.map((tag) => tag.replace("<", "&lt;")).join(" ")}`);
  expect(attachedFilesFromParts([part, { type: "text", text: "words" }])).toEqual([
    { path: "work/notes.md", size: bytes(`\uFEFFa < b ${tags.join(" ")}`).length },
  ]);
  // Protects against a regular expression with quadratic run time (ReDoS).
  const started = performance.now();
  textFilePart("a.txt", bytes(`<${" ".repeat(120_000)}`));
  expect(performance.now() - started).toBeLessThan(500);
});

test("a message contains no binary or large text file, and never a private key", () => {
  const files = [bytes(""), new Uint8Array([0xff, 0xfe, 0, 0xd8]), new Uint8Array([0xe9, 1]), bytes("x".repeat(129 * 1024))];
  expect(files.map((content) => textFilePart("a.txt", content))).toEqual([null, null, null, null]);
  expect(() => textFilePart("key.txt", bytes("-----BEGIN PRIVATE KEY-----"))).toThrow(
    "key.txt holds a private key, so it was not attached.",
  );
});

test("a large file is uploaded in pieces and continues after a lost connection; an older server gets it as a whole", async () => {
  const content = Uint8Array.from({ length: 200_000 }, (_, index) => index % 251);
  const file = { mimeType: "application/pdf", content, name: "plan.pdf" };
  setSession({} as never);
  const received = new Uint8Array(content.length);
  const begins: number[] = [];
  const server = {
    beginChatAttachment: async () => ({ id: "pieces" }),
    async addToChatAttachment(_id: string, from: number, piece: Uint8Array) {
      begins.push(from);
      if (begins.length === 2) {
        setSession({} as never);
        throw new Error("RPC session was shut down");
      }
      received.set(piece, from);
    },
  };
  const upload = (workspace: object) =>
    uploadToWorkspace(
      (work) => callWithRetry(() => work(workspace as never)),
      file,
      null,
      () => true,
    );
  expect((await upload(server)).reference).toEqual({ id: "pieces" });
  expect(received).toEqual(content);
  // Only the piece that was lost is sent again.
  expect(begins.slice(0, 3)).toEqual([0, begins[1], begins[1]]);

  const older = {
    beginChatAttachment: () => Promise.reject(new TypeError("'beginChatAttachment' is not a function.")),
    uploadChatAttachment: async (given: typeof file) => ({ id: given === file ? "whole" : "" }),
  };
  expect((await upload(older)).reference).toEqual({ id: "whole" });
});

test("attached text counts for a message's length", () => {
  const part = (length: number) => ({ type: "text", text: "a".repeat(length) });
  expect(messageLengthError("a".repeat(150_000), [part(50_000), { type: "file", url: "a".repeat(9) }])).toBe(null);
  expect(messageLengthError("a".repeat(150_000), [part(30_000), part(30_000)])).toMatch(/files come to 210,000 characters/);
});

test("copied spreadsheet cells are pasted as text, a copied file is attached", () => {
  const item = (type: string) => ({ kind: "file", type, getAsFile: () => new File(["a"], "a", { type }) });
  const paste = (text: string, ...types: string[]) => filesFromClipboard({ items: types.map(item), getData: () => text }).length;
  expect([paste("a\tb", "image/png"), paste(" ", "image/png"), paste("a.pdf", "application/pdf")]).toEqual([0, 1, 1]);
});

test.each([
  [2_000, 1_000, 1_568, 784],
  [1_000, 800, 1_000, 800],
  [1, 9_000, 1, 1_568],
])("a picture of %d × %d is sent as %d × %d", (width, height, sentWidth, sentHeight) =>
  expect(pictureSize(width, height)).toEqual({ width: sentWidth, height: sentHeight }),
);

test("sizes are formatted with a suitable unit", () =>
  expect([1_023, 1_536, 50 * 1024 * 1024].map(formatByteSize)).toEqual(["1023 B", "1.5 KB", "50.0 MB"]));
