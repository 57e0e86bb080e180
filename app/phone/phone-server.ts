/**
 * Local HTTP server for the agent's phone. The guard inside the mobile runtime reports each step here and waits for approval. The coding
 * engine gets the tool that copies files to the phone. Both have their own token.
 */

import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { createKeyedQueue } from "../common/keyed-queue.ts";
import { bearerMatches, type ListenOptions, listenOnLoopback, readBody, sendJson } from "../common/loopback-server.ts";
import { createToolHandler, type ToolArguments, type ToolDescriptor } from "../tools/tool-server.ts";
import {
  type ApprovalMode,
  agreedTo,
  type Decision,
  type Facts,
  isAgreed,
  judgeAction,
  normalizeDecision,
  normalizeMode,
  type Verdict,
} from "./policy.ts";

const LIMITS = { check: 4_194_304, approve: 33_554_432 };
/** Endpoints of the guard with their size limits in bytes. `recheck` follows an approval and includes a new screenshot. */
const REPORTS: Record<string, number> = {
  "POST /guard/check": LIMITS.check,
  "POST /guard/recheck": LIMITS.approve,
  "POST /guard/approve": LIMITS.approve,
};

export const FILE_TOOL: ToolDescriptor = {
  name: "send_file_to_phone",
  title: "Send a file to the phone",
  description:
    "Copy a file from this computer onto the Android phone the mobile tools drive, so an app on the phone can use it: a photo or video to post, a document to attach. Pass the file's absolute path. Photos land in Pictures/Velmo, videos in Movies/Velmo, audio in Music/Velmo and anything else in Download/Velmo, and they show up in the gallery and in apps' pickers. Afterwards, refer to the file by name in the mobile task, e.g. \"the photo banner.png in the gallery\".",
  inputSchema: {
    type: "object",
    properties: {
      path: { type: "string", description: "Absolute path of the file on this computer." },
      device: {
        type: "string",
        description: "adb serial of the device, only when more than one is connected. Leave it out to use the agent's phone.",
      },
    },
    required: ["path"],
    additionalProperties: false,
  },
  annotations: { readOnlyHint: false, destructiveHint: false, idempotentHint: true, openWorldHint: false },
};

export type PhoneQuestion = { verdict: Extract<Verdict, { ask: true }>; facts: Facts };
/** Returns whether work on the phone, given by its task description, belongs to another task than the stopped one. */
type IsOtherTask = (task: string) => boolean;
type Options = ListenOptions & {
  /** Called for each request, so changes apply immediately. */
  getMode: () => ApprovalMode;
  /** Whether mobile automation is enabled. Called for each request. */
  isOn?: () => boolean;
  /** Shows an approval prompt. Aborting the signal closes it. */
  decide: (question: PhoneQuestion, options: { signal: AbortSignal }) => Promise<Decision>;
  judge?: (facts: Facts) => Verdict;
  version?: string;
  /** Returns the text for the agent. Error messages are shown to the agent too. If missing, there is no tool for files. */
  sendFile?: (file: { path: unknown; device: unknown }) => Promise<string>;
};

const newToken = () => randomBytes(24).toString("hex");

export type PhoneServer = Awaited<ReturnType<typeof startPhoneServer>>;

/** Starts the server for one run of the coding engine. Approval prompts are queued: only one is shown at a time. */
export async function startPhoneServer(options: Options) {
  const { getMode, isOn = () => true, decide, judge = judgeAction, sendFile, version } = options;
  const guardToken = newToken();
  const mcpToken = newToken();
  const inQueue = createKeyedQueue();
  /** Increased to cancel all "Don't ask again" choices. */
  let round = 0;
  /** One entry for each stopped task. See `IsOtherTask`. */
  const stops: IsOtherTask[] = [];
  /** Number of messages from the person to the agent. */
  let written = 0;
  /** Approval prompts that are open or queued. */
  const open = new Set<{ task: string; gone: AbortController }>();
  const mode = () => normalizeMode(getMode());
  const spec = sendFile && {
    name: "velmo-phone",
    title: "Velmo phone",
    tools: [FILE_TOOL],
    tellsWhy: true,
    async call(_tool: string, { path, device }: ToolArguments) {
      if (!isOn()) throw new Error("The user has turned mobile automation off. Do not copy the file there another way.");
      return { text: await sendFile({ path, device }) };
    },
    ...(version && { version }),
  };
  const tools = spec && createToolHandler(spec, mcpToken);

  function check(facts: Facts) {
    if (!isOn()) return { decision: "off" };
    if (mode() === "uninterrupted") return { decision: "allow" };
    const verdict = judge(facts);
    const { agreed } = facts;
    const isNew = !isAgreed(agreed, verdict);
    if (verdict.ask && isNew) return { decision: "ask", category: verdict.category };
    // After an approval, the screen has changed to something harmless: that isn't what the person approved either.
    return { decision: agreed && isNew ? "changed" : "allow" };
  }

  async function approve(facts: Facts, response: ServerResponse): Promise<{ decision: Decision; agreed?: string | null }> {
    const verdict = judge(facts);
    if (mode() === "uninterrupted" || !verdict.ask) return { decision: "allow" };
    const gone = new AbortController();
    response.once("close", () => {
      if (!response.writableFinished) gone.abort();
    });
    const question = { task: String(facts.task ?? ""), gone };
    open.add(question);
    const { signal } = gone;
    const decision = await inQueue("prompt", async () => {
      if (signal.aborted) return "deny";
      return mode() === "uninterrupted" ? "allow" : decide({ verdict, facts }, { signal });
    })
      .catch((error) => {
        console.warn("[velmo] could not ask about a step on the phone:", error);
        return "unanswered";
      })
      .finally(() => open.delete(question));
    return { decision: normalizeDecision(decision), agreed: agreedTo(verdict, facts.agreed) };
  }

  async function serveGuard(request: IncomingMessage, response: ServerResponse, path: string, query?: string) {
    if (!bearerMatches(request, guardToken)) return sendJson(response, 401, { error: "unauthorized" });
    const asked = `${request.method} ${path}`;
    if (asked === "GET /guard/mode") {
      const task = new URLSearchParams(query).get("task") ?? "";
      const stopped = stops.filter((spares) => !spares(task)).length;
      return sendJson(response, 200, { mode: isOn() ? mode() : "off", round, stops: stopped, written });
    }
    const limit = REPORTS[asked];
    if (!limit) return sendJson(response, 404, { error: "not found" });
    let answer: object;
    try {
      const facts = ((await readJson(request, limit)) ?? {}) as Facts;
      answer = asked.endsWith("check") ? check(facts) : { ...(await approve(facts, response)), round };
    } catch (error) {
      return sendJson(response, 400, { error: (error as Error).message });
    }
    if (!response.destroyed) sendJson(response, 200, answer);
  }

  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    const [path = "", query] = request.url?.split("?") ?? [];
    if (path.startsWith("/guard/")) return serveGuard(request, response, path, query);
    if (path === "/mcp" && tools) return tools(request, response);
    return sendJson(response, 404, { error: "not found" });
  };
  const { url, close } = await listenOnLoopback((request, response) => void serve(request, response), {
    headersTimeout: 60_000,
    ...options,
  });
  return {
    guardUrl: url,
    guardToken,
    mcpUrl: `${url}/mcp`,
    mcpToken,
    port: Number(new URL(url).port),
    /** Cancels all "Don't ask again" choices, also of running tasks. */
    askAgain: () => void round++,
    /** Call when the person stops a task that uses the phone. Rejects its further steps and closes its prompts. */
    stopTasks(spares: IsOtherTask = () => false) {
      stops.push(spares);
      for (const { task, gone } of open) if (!spares(task)) gone.abort();
    },
    /** Call when the person sends a message. A refusal or a "Don't ask again" choice applies only to the previous message's task. */
    personWrote: () => void written++,
    close,
  };
}

async function readJson(request: IncomingMessage, limit: number): Promise<unknown> {
  const body = await readBody(request, limit);
  if (!body) throw new Error("Request too large.");
  return JSON.parse(body.toString("utf8") || "{}");
}
