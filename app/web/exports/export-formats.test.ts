import { expect, onTestFinished, test, vi } from "vitest";
import { ExportContentError, exportFileName, FileWriteError } from "../foundation/file-transfers.ts";
import { exportFailureToast, exportItemsFor, formatFileSize } from "./export-formats.ts";

const kind = (id: string) => ({ id, noun: "", plural: "", icon: "" });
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

test("building exports come from the app's methods, and its connection is always disposed of", async () => {
  const events: string[] = [];
  const connection = {
    exportDxf: async () => "0\nSECTION",
    exportDuzuve: async () => ({ walls: [1] }),
    exportIfc: async () => {
      throw new Error("No walls yet.");
    },
    [Symbol.dispose]: () => events.push("released"),
  };
  const connectToBrimlo = async (chat: number) => {
    events.push(`chat ${chat}`);
    return connection;
  };
  const make = async (id: string) => {
    const item = itemsFor("building").find((one) => one.id === id)!;
    return new Response(await item.start({ connectToBrimlo } as never, 7)).text();
  };
  expect(await make("dxf")).toBe("0\nSECTION");
  expect(await make("json")).toBe('{\n  "walls": [\n    1\n  ]\n}');
  await expect(make("ifc")).rejects.toThrow("This app could not be read for export: No walls yet.");
  expect(events).toEqual(["chat 7", "released", "chat 7", "released", "chat 7", "released"]);
});

test("an export waits for an app that takes minutes, until the person cancels", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const events: string[] = [];
  const connection = {
    exportDxf: () => new Promise((resolve) => setTimeout(resolve, 600_000, "0\nSECTION")),
    [Symbol.dispose]: () => events.push("released"),
  };
  const [dxf] = itemsFor("building").slice(-3);
  const app = { connectToBrimlo: async () => connection } as never;
  const file = dxf!.start(app, null, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(await new Response(await file).text()).toBe("0\nSECTION");
  const cancelling = new AbortController();
  const cancelled = dxf!.start(app, null, cancelling.signal);
  await vi.advanceTimersByTimeAsync(1_000);
  cancelling.abort();
  await expect(cancelled).rejects.toThrow();
  // Cancelled before the app's connection was open.
  await expect(dxf!.start(app, null, cancelling.signal)).rejects.toThrow();
  expect(events).toEqual(["released", "released", "released"]);
});

test("export errors have readable messages", () => {
  const title = (id: string, error: unknown) =>
    exportFailureToast(itemsFor("document").find((item) => item.id === id)!, error).title;
  expect(title("docx", new FileWriteError("It is open."))).toBe("Could not save the Word (.docx) file");
  expect(title("mp4", new ExportContentError("There is NOTHING TO RECORD."))).toBe("This app has no video to export");
  expect(title("pdf", "nothing to record")).toBe("Could not export PDF");
  expect([1023, 1536, 1024 ** 2].map(formatFileSize)).toEqual(["1023 bytes", "2 KB", "1.0 MB"]);
  expect(["Q3 report: final?", " ../", "con", "Größe", "خطة ٢٠٢٦"].map((name) => exportFileName(name, ".pdf"))).toEqual([
    "Q3-report-final.pdf",
    "app.pdf",
    "con-file.pdf",
    "Größe.pdf",
    "خطة-٢٠٢٦.pdf",
  ]);
});
