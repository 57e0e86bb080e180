/*
 * Lists the exports that fit an app and produces each file as a stream of bytes. PDF, image and
 * video come finished from the server. Office files are built in the page from a model read from
 * the app, and building exports write out what an app method returns. The last two groups share
 * one reading path: it connects to the app, collects the data in pieces, falls back to a direct
 * call on older servers and releases the connection at the end. The remaining functions word
 * errors and sizes for the person.
 */
import { deserialize, type RpcStub } from "capnweb";
import type { Brimlo, BrimloConnection, OutputKind } from "../../../server-api/index.ts";
import { isMissingMethodError } from "../foundation/errors.ts";
import { FileWriteError } from "../foundation/file-transfers.ts";
import {
  Building2,
  Clapperboard,
  FileIcon,
  FileText,
  type Icon,
  ImageIcon,
  Presentation,
  Ruler,
  Shapes,
  Table2,
} from "../ui/index.ts";
import { type Transcoder, transcodeToPng } from "./pictures.ts";

type FileKind = {
  /** Used in the menu and in messages: "Word (.docx)". */
  label: string;
  /** Includes the dot. */
  extension: string;
  contentType: string;
  /** Type of the file: "Word document". */
  description: string;
  icon: Icon;
};
type App = RpcStub<Brimlo>;
type Bytes = ReadableStream<Uint8Array>;

/**
 * The signal stops the reading of app data. The server formats don't use it, so a caller that
 * wants to stop waiting for them has to combine the promise with `untilAborted`.
 */
type Start = (brimlo: App, chatId?: number | null, signal?: AbortSignal) => Promise<Bytes>;
/** Menu item for an export. `start` creates the complete file from the app's version in the given chat. */
export type ExportItem = FileKind & { id: string; start: Start };

/** Format whose file is created in this page from the app's data. */
export type ClientExportFormat = FileKind & {
  /** Id of the app's output format. */
  outputId: string;
  /** App method that returns the data. */
  readMethod: "getDocument" | "getDeck";
  /** Rejects if the data can't be converted to this format. */
  build: (model: unknown, title: string, transcode: Transcoder) => Promise<Uint8Array>;
};

/** Formats that the server creates from any app. */
const SERVER_EXPORTS: ExportItem[] = [
  {
    id: "pdf",
    label: "PDF",
    extension: ".pdf",
    contentType: "application/pdf",
    description: "PDF document",
    icon: FileIcon,
    start: async (brimlo, chatId) => brimlo.exportPdf(chatId),
  },
  {
    id: "png",
    label: "Image (PNG)",
    extension: ".png",
    contentType: "image/png",
    description: "PNG image",
    icon: ImageIcon,
    start: async (brimlo, chatId) => brimlo.exportPng(chatId),
  },
  {
    id: "mp4",
    label: "Video (MP4)",
    extension: ".mp4",
    contentType: "video/mp4",
    description: "MP4 video",
    icon: Clapperboard,
    start: async (brimlo, chatId) => brimlo.exportMp4(chatId),
  },
];

const CLIENT_EXPORTS: ClientExportFormat[] = [
  {
    outputId: "document",
    label: "Word (.docx)",
    extension: ".docx",
    contentType: "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
    description: "Word document",
    icon: FileText,
    readMethod: "getDocument",
    async build(model, _title, transcode) {
      // The builder is loaded only when someone exports to this format. The explicit type is
      // required: TypeScript accepts a call to an assertion function only if the name it is called
      // on has a declared type.
      const word: typeof import("./word/build-docx.ts") = await import("./word/build-docx.ts");
      word.assertDocsDocument(model);
      return word.buildDocx(model, { transcode });
    },
  },
  {
    outputId: "spreadsheet",
    label: "Excel (.xlsx)",
    extension: ".xlsx",
    contentType: "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
    description: "Excel workbook",
    icon: Table2,
    readMethod: "getDocument",
    async build(model) {
      const excel: typeof import("./excel/build-xlsx.ts") = await import("./excel/build-xlsx.ts");
      // The model comes from the app as unknown data, so it is checked before the builder relies
      // on its shape.
      excel.assertSheetsWorkbook(model);
      return excel.buildXlsx(model);
    },
  },
  {
    outputId: "presentation",
    label: "PowerPoint (.pptx)",
    extension: ".pptx",
    contentType: "application/vnd.openxmlformats-officedocument.presentationml.presentation",
    description: "PowerPoint presentation",
    icon: Presentation,
    readMethod: "getDeck",
    async build(model, title, transcode) {
      const powerpoint: typeof import("./powerpoint/build-pptx.ts") = await import("./powerpoint/build-pptx.ts");
      powerpoint.assertSlidesDeck(model);
      return powerpoint.buildPptx(model, { title, transcode });
    },
  },
];

/**
 * `connectionExport` is defined further down, which works because function declarations are
 * hoisted. It must not become a constant below this list.
 */
const BUILDING_EXPORTS: ExportItem[] = [
  {
    id: "dxf",
    label: "AutoCAD drawing (.dxf)",
    extension: ".dxf",
    contentType: "image/vnd.dxf",
    description: "DXF plans",
    icon: Ruler,
    start: connectionExport("exportDxf"),
  },
  {
    id: "ifc",
    label: "IFC model for BIM (.ifc)",
    extension: ".ifc",
    contentType: "application/x-step",
    description: "IFC model",
    icon: Building2,
    start: connectionExport("exportIfc"),
  },
  {
    id: "json",
    label: "Duzuve scene (.json)",
    extension: ".json",
    contentType: "application/json",
    description: "Duzuve scene",
    icon: Shapes,
    start: connectionExport("exportDuzuve"),
  },
];

/** Returns the available exports for an app, in menu order. */
export function exportItemsFor(output: OutputKind | null | undefined, title: string): ExportItem[] {
  // Without an output, the id is undefined and matches no format, so only the server formats
  // remain.
  const formats = CLIENT_EXPORTS.filter(({ outputId }) => outputId === output?.id);
  return [
    ...SERVER_EXPORTS,
    ...formats.map((format) => ({
      ...format,
      id: format.extension.slice(1),
      // The title is the one from when the menu items were created. The signal covers reading
      // only: once building has begun, it runs to its end.
      start: async (brimlo: App, chatId?: number | null, signal?: AbortSignal) => {
        const model = await readFrom(brimlo, format.readMethod, chatId, signal);
        return streamOf(await format.build(model, title, transcodeToPng));
      },
    })),
    ...(output?.id === "building" ? BUILDING_EXPORTS : []),
  ];
}

/**
 * The cast only satisfies the type of Blob, which doesn't accept arrays on shared memory.
 */
const streamOf = (bytes: Uint8Array) => new Blob([bytes as Uint8Array<ArrayBuffer>]).stream();
const errorText = (error: unknown) => (error instanceof Error ? error.message : String(error));

/** Resolves like `work`. Rejects as soon as the signal is aborted, also if it already is. */
export function untilAborted<Value>(work: PromiseLike<Value>, signal: AbortSignal): Promise<Value> {
  const aborted = new Promise<never>((_, reject) => {
    const abort = () => reject(signal.reason);
    // A signal that is already aborted fires no further event, so it has to be checked first.
    if (signal.aborted) abort();
    else signal.addEventListener("abort", abort, { once: true });
  });
  // The work itself isn't stopped, only the waiting. If it fails later, the race has already
  // handled the rejection, so none is reported as unhandled.
  return Promise.race([work, aborted]);
}

/** Calls a method of the app's server object and returns its result. A large document on a slow line can take many minutes. */
async function readFrom(brimlo: App, method: string, chatId?: number | null, signal?: AbortSignal): Promise<unknown> {
  // Stands before the try block: if connecting fails, there is nothing to release and the error
  // keeps its own message.
  const connection = (await brimlo.connectToBrimlo(chatId)) as unknown as BrimloConnection & Disposable;
  try {
    // The await is necessary. Without it, the finally block would release the connection while the
    // data is still being read, and the catch block would miss a rejection.
    return await readInPieces(brimlo, method, chatId, signal).catch((error) => {
      if (!isMissingMethodError(error)) throw error;
      // An older server: all other messages of the session are queued behind the result.
      const answer = (async () => connection[method]!())();
      // This call has no stream that could be cancelled, so the signal can only end the waiting.
      return signal ? untilAborted(answer, signal) : answer;
    });
  } catch (cause) {
    // An abort is wrapped here too. Callers should therefore check their signal rather than the
    // type of the error.
    throw new Error(`This app could not be read for export: ${errorText(cause)}`, { cause });
  } finally {
    connection[Symbol.dispose]();
  }
}

async function readInPieces(brimlo: App, method: string, chatId?: number | null, signal?: AbortSignal): Promise<unknown> {
  const pieces: string[] = [];
  // The signal has no effect during this wait. If it is aborted meanwhile, the pipe below cancels
  // the stream as soon as it arrives.
  const content = await brimlo.exportData(method, chatId);
  // Resolves after the last piece and rejects on abort, so incomplete text is never parsed.
  await content.pipeTo(new WritableStream({ write: (piece) => void pieces.push(piece) }), { signal });
  return deserialize(pieces.join(""));
}

function connectionExport(method: string): ExportItem["start"] {
  return async (brimlo, chatId, signal) => {
    const content = await readFrom(brimlo, method, chatId, signal);
    // Text such as a DXF drawing is written as it is. Everything else becomes JSON with an
    // indentation of two spaces.
    return streamOf(new TextEncoder().encode(typeof content === "string" ? content : JSON.stringify(content, null, 2)));
  };
}

export function exportFailureToast({ id, label }: ExportItem, error: unknown): { title: string; description: string } {
  const description = errorText(error);
  // Comes first, so that a video that can't be written to disk is reported as a problem with
  // saving.
  if (error instanceof FileWriteError) return { title: `Could not save the ${label} file`, description };
  // Recognized by the message text, in upper or lower case, since there is no error class for it
  // here.
  if (id === "mp4" && /nothing to record/i.test(description)) return { title: "This app has no video to export", description };
  return { title: `Could not export ${label}`, description };
}

/**
 * Units are powers of 1024: 1536 bytes give "2 KB" and 1,572,864 bytes give "1.5 MB".
 */
export function formatFileSize(bytes: number): string {
  if (bytes < 1024) return `${bytes} bytes`;
  return bytes < 1024 ** 2 ? `${Math.round(bytes / 1024)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}
