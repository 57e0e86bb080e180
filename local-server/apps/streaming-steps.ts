import type { ChatStreamEvent, WorkpieceFile } from "../../server-api/index.ts";
import { createArgumentReader } from "../chats/streamed-arguments.ts";
import type { ToolRequest } from "../models/model-stream.ts";
import type { CodeStore } from "./code-store.ts";
import { changeOf, fileKey, filesOf, writeText } from "./document.ts";
import type { AppTools, Turn } from "./tools.ts";

const PAUSE_MS = 100;

/** Streams what an agent is writing to the pages: code to run, and files as they grow. */
export function createStreamingSteps(tools: AppTools, codeStore: CodeStore, turn: Turn, tell: (event: ChatStreamEvent) => void) {
  const { workspaceId, chatId } = turn;
  const readers = new Map<string, (delta: string) => void>();
  /** Callbacks that emit which file a tool call works on, as soon as the app is known. */
  const aims = new Map<string, () => void>();
  const branch = codeStore.branch(workspaceId, chatId);
  const before = filesOf(branch);
  let shown = false;

  /** Reads the arguments of a tool call that names a file. */
  function fileReader(toolCallId: string, writes: boolean) {
    const known: Record<string, string> = { brimlo: "", filename: "", content: "" };
    let target: WorkpieceFile | null = null;
    let last = 0;
    function aim() {
      const app = target ? null : tools.appFor(turn, known.brimlo);
      if (!app) return;
      target = { workpieceId: app.id, filename: known.filename! };
      tell({ type: "toolCallTarget", toolCallId, file: target });
      if (writes) tell({ type: "setActiveFile", file: target });
    }
    aims.set(toolCallId, () => known.filename && aim());
    function show(isWhole: boolean) {
      if (!target || (!isWhole && Date.now() - last < PAUSE_MS)) return;
      last = Date.now();
      const { workpieceId, filename } = target;
      const content = known.content!;
      // Fill up with the old lines, as long as the new text is incomplete.
      const old = before.get(fileKey(workpieceId, filename))?.split("\n") ?? [];
      const rest = isWhole ? [] : old.slice(content.split("\n").length);
      const update = changeOf(branch, () => writeText(branch, workpieceId, filename, [content, ...rest].join("\n")));
      if (update) tell({ type: "codeUpdate", update });
      shown ||= update !== null;
    }
    return createArgumentReader((field, piece, done) => {
      if (!(field in known)) return;
      known[field] += piece;
      if (known.filename && (done || field === "content")) aim();
      if (writes && field === "content") show(done);
    });
  }
  function reader({ id: toolCallId, name }: ToolRequest) {
    if (name === "readFile") return fileReader(toolCallId, false);
    if (name === "writeFile" || name === "editFile") return fileReader(toolCallId, true);
    let format = "";
    return createArgumentReader((field, piece, done) => {
      if (name === "executeCode" && field === "code" && piece) tell({ type: "toolCodeDelta", toolCallId, delta: piece });
      if (name !== "createBrimlo" || field !== "format") return;
      format += piece;
      const output = done && tools.kindOf(format);
      if (output) tell({ type: "toolCallOutputFormat", toolCallId, output });
    });
  }

  return {
    started(request: ToolRequest) {
      tell({ type: "toolCallStarted", toolCallId: request.id, toolName: request.name });
      readers.set(request.id, reader(request));
    },
    more: ({ id }: ToolRequest, delta: string) => readers.get(id)?.(delta),
    /** Called when the tool call runs: apps created by earlier calls exist now. */
    begins: ({ id }: ToolRequest) => aims.get(id)?.(),
    /** Tells the pages to discard the streamed code. */
    end() {
      if (shown) tell({ type: "codeReset" });
      tell({ type: "setActiveFile" });
    },
  };
}
