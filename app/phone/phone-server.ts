/**
 * Where the guard inside the mobile runtime reports each step on the agent's phone and waits for the person's word, and where the
 * engine finds the tool that copies files there. Each has a token that opens its own door alone.
 */
import { randomBytes } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { bearerMatches, type ListenOptions, listenOnLoopback, readBody, sendJson } from "../common/loopback-server.ts";
import { type ToolArguments, type ToolDescriptor, toolDoor } from "../tools/tool-server.ts";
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
/** What reports come on: "recheck" is a check after a yes, with the picture as it is then. */
const REPORTS: Record<string, number> = {
  "POST /guard/check": LIMITS.check,
  "POST /guard/recheck": LIMITS.approve,
  "POST /guard/approve": LIMITS.approve,
};

const FILE_TOOL: ToolDescriptor = {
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
/** Whether work on the phone, by what it was told to do there, belongs to another task than the one that was stopped. */
type Spares = (task: string) => boolean;
type Options = ListenOptions & {
  /** Asked for each request, so that a change takes effect at once. */
  getMode: () => ApprovalMode;
  /** Whether the person lets the agent use the phone at all; asked as often. */
  isOn?: () => boolean;
  /** Shows one question; the signal takes it back. */
  decide: (question: PhoneQuestion, options: { signal: AbortSignal }) => Promise<Decision>;
  judge?: (facts: Facts) => Verdict;
  version?: string;
  /** Gives the text for the agent; a failure's message is one too. Without it there is no tool for files. */
  sendFile?: (file: { path: unknown; device: unknown }) => Promise<string>;
};

const newToken = () => randomBytes(24).toString("hex");

export type PhoneServer = Awaited<ReturnType<typeof startPhoneServer>>;

/** Serves one run of the engine. Questions are put to the person one at a time, whichever task they come from. */
export async function startPhoneServer(options: Options) {
  const { getMode, isOn = () => true, decide, judge = judgeAction, sendFile, version } = options;
  const guardToken = newToken();
  const mcpToken = newToken();
  let last: Promise<unknown> = Promise.resolve();
  /** "Don't ask again" holds as long as this number stays. */
  let round = 0;
  /** Each stop of the agent's work on the phone, and which of it went on. */
  const stops: Spares[] = [];
  /** How often the person wrote to the agent. */
  let written = 0;
  /** Questions that wait for the person, and what for. */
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
  const tools = spec && toolDoor(spec, mcpToken);

  function check(facts: Facts) {
    if (!isOn()) return { decision: "off" };
    if (mode() === "uninterrupted") return { decision: "allow" };
    const verdict = judge(facts);
    const { agreed } = facts;
    const isNew = !isAgreed(agreed, verdict);
    if (verdict.ask && isNew) return { decision: "ask", category: verdict.category };
    // What the person agreed to is gone, and something harmless lies there now: that isn't what they meant either.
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
    const mine = last.then(async () => {
      if (signal.aborted) return "deny";
      return mode() === "uninterrupted" ? "allow" : decide({ verdict, facts }, { signal });
    });
    last = mine.catch(() => {});
    const decision = await mine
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
    /** The person wants to be asked again, also by tasks for which they had ticked "Don't ask again". */
    askAgain: () => void round++,
    /** The person stopped a task that uses the phone: whatever works there for it does nothing more, and asks nothing. */
    stopTasks(spares: Spares = () => false) {
      stops.push(spares);
      for (const { task, gone } of open) if (!spares(task)) gone.abort();
    },
    /** The person wrote to the agent: a no to its last task, or a tick, says nothing of the next one. */
    personWrote: () => void written++,
    close,
  };
}

async function readJson(request: IncomingMessage, limit: number): Promise<unknown> {
  const body = await readBody(request, limit);
  if (!body) throw new Error("Request too large.");
  return JSON.parse(body.toString("utf8") || "{}");
}
