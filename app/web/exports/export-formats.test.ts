/*
 * Tests the export menu's formats with fake app objects instead of a server. The fakes cover both
 * ways of reading data: a stream of serialized pieces, and the direct method call that is used
 * when the server doesn't know the streaming method. Counters for connections and releases show
 * that a connection is given back after success, failure and cancellation. The last test checks
 * the wording of messages, file sizes and file names.
 */
import { serialize } from "capnweb";
import { expect, onTestFinished, test, vi } from "vitest";
import { ExportContentError, exportFileName, FileWriteError } from "../foundation/file-transfers.ts";
import { exportFailureToast, exportItemsFor, formatFileSize } from "./export-formats.ts";

const kind = (id: string) => ({ id, noun: "", plural: "", icon: "" });
/**
 * Without an id, the output is null, as for an app whose kind isn't known.
 */
const itemsFor = (id?: string) => exportItemsFor(id ? kind(id) : null, "App");
const EVERYWHERE = ["PDF", "Image (PNG)", "Video (MP4)"];

test.each([
  [undefined, []],
  ["site", []],
  ["document", ["Word (.docx)"]],
  ["building", ["AutoCAD drawing (.dxf)", "IFC model for BIM (.ifc)", "Duzuve scene (.json)"]],
])("export formats of a %s app", (id, more) => {
  expect(itemsFor(id).map(({ label }) => label)).toEqual([...EVERYWHERE, ...more]);
});

const streamOf = (...pieces: string[]) =>
  new ReadableStream({
    start(controller) {
      for (const piece of pieces) controller.enqueue(piece);
      controller.close();
    },
  });

// Both runs expect identical files and errors, so the fallback can't be told apart from the
// stream.
test.each(["current", "older"])("building exports come from the app's methods, on a server that is %s", async (server) => {
  const chats: number[] = [];
  let released = 0;
  const methods: Record<string, () => Promise<unknown>> = {
    exportDxf: async () => "0\nSECTION",
    exportDuzuve: async () => ({ walls: ["🧱"] }),
    exportIfc: async () => {
      throw new Error("No walls yet.");
    },
  };
  const app = {
    async exportData(method: string, chat: number) {
      // The text matters: the error has to be recognized as an unknown method, or the export would
      // fail instead of falling back.
      if (server === "older") throw new TypeError("'exportData' is not a function.");
      expect(chat).toBe(7);
      // Spreading the string sends one character per piece, so the reader must join them all
      // before parsing.
      return streamOf(...serialize(await methods[method]!()));
    },
    async connectToBrimlo(chat: number) {
      chats.push(chat);
      return { ...methods, [Symbol.dispose]: () => released++ };
    },
  };
  const make = async (id: string) => {
    const item = itemsFor("building").find((one) => one.id === id)!;
    return new Response(await item.start(app as never, 7)).text();
  };
  // A string is written unchanged, an object as indented JSON.
  expect(await make("dxf")).toBe("0\nSECTION");
  expect(await make("json")).toBe('{\n  "walls": [\n    "🧱"\n  ]\n}');
  await expect(make("ifc")).rejects.toThrow("This app could not be read for export: No walls yet.");
  // Three exports, including the failed one, each connect once and release once.
  expect([chats, released]).toEqual([[7, 7, 7], 3]);
  app.connectToBrimlo = () => Promise.reject(new Error("The app didn’t start."));
  // A failed connection keeps its own message, without the prefix for unreadable apps.
  await expect(make("dxf")).rejects.toThrow(/^The app didn’t start\.$/);
});

test("an export waits for an app that takes minutes, until the person cancels", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const start = (app: object, signal: AbortSignal) =>
    itemsFor("building")
      .at(-3)!
      .start(app as never, null, signal);
  const released = vi.fn();
  // This method never answers, so on an older server only cancelling can end the export.
  const connectToBrimlo = async () => ({ exportDxf: () => new Promise(() => {}), [Symbol.dispose]: released });
  const after = (stream: ReadableStream) => ({
    connectToBrimlo,
    // The third argument of setTimeout is handed to resolve, so the stream arrives after ten
    // minutes.
    exportData: () => new Promise((resolve) => setTimeout(resolve, 600_000, stream)),
  });
  // Not awaited yet, because the promise can't settle until the fake clock moves.
  const file = start(after(streamOf(serialize("0\nSECTION"))), new AbortController().signal);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await new Response(await file).text()).toBe("0\nSECTION");

  const cancel = vi.fn();
  const older = { connectToBrimlo, exportData: () => Promise.reject(new TypeError("'exportData' is not a function.")) };
  for (const app of [after(new ReadableStream({ cancel })), older]) {
    const cancelling = new AbortController();
    // The expectation is attached before the abort, so that the rejection is never unhandled.
    const cancelled = expect(start(app, cancelling.signal)).rejects.toThrow();
    await vi.advanceTimersByTimeAsync(1_000);
    cancelling.abort();
    // The data arrives after the person has cancelled.
    await vi.advanceTimersByTimeAsync(600_000);
    await cancelled;
  }
  // Only the first app delivers a stream, and it is cancelled on arrival.
  expect(cancel).toHaveBeenCalledOnce();
  expect(released).toHaveBeenCalledTimes(3);
});

test("export errors have readable messages", () => {
  const title = (id: string, error: unknown) =>
    exportFailureToast(itemsFor("document").find((item) => item.id === id)!, error).title;
  expect(title("docx", new FileWriteError("It is open."))).toBe("Could not save the Word (.docx) file");
  expect(title("mp4", new ExportContentError("There is NOTHING TO RECORD."))).toBe("This app has no video to export");
  // The special message is for videos only; thrown strings work like errors.
  expect(title("pdf", "nothing to record")).toBe("Could not export PDF");
  // 1536 bytes are 1.5 KB, which is rounded to 2.
  expect([1023, 1536, 1024 ** 2].map(formatFileSize)).toEqual(["1023 bytes", "2 KB", "1.0 MB"]);
  expect(["Q3 report: final?", " ../", "con", "Größe", "خطة ٢٠٢٦"].map((name) => exportFileName(name, ".pdf"))).toEqual([
    "Q3-report-final.pdf",
    "app.pdf",
    "con-file.pdf",
    "Größe.pdf",
    "خطة-٢٠٢٦.pdf",
  ]);
});
