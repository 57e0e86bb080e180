/** The studio's calls to the coding engine: allowed routes, in a folder that the person chose, with checked messages. */

import { existsSync } from "node:fs";
import type { PayloadOf } from "../../bridge/channels.ts";
import type { LocalAnswer } from "../../bridge/records.ts";
import { pinFolder } from "../../common/folder-pin.ts";
import { isRecord } from "../../common/is-record.ts";
import type { Engine } from "../engine.ts";
import type { Requests } from "../permissions/permission-requests.ts";
import type { TaskCancellation } from "../task-cancellation.ts";
import { withPictureFiles } from "./attached-images.ts";
import type { GivenNames } from "./custom-task-titles.ts";
import { promptBodyProblem } from "./message-checks.ts";
import type { StoredMessages } from "./message-confirmation.ts";
import { type EngineRequest, engineRequest } from "./routes.ts";

const CALL_TIMEOUT = 30_000;

/** The studio's way to the coding engine on this computer. */
export type EngineBridge = {
  /** Fails with a sentence when the call breaks a rule; what the engine says comes back as an answer. */
  call: (request: PayloadOf<"local:call">) => Promise<LocalAnswer>;
};
export type FolderRules = {
  isAllowedDirectory: (dir: unknown) => boolean;
  /** What has to be done in a folder before a message sets a task to work there. */
  beforeMessage: (dir: string) => Promise<unknown>;
};

type Collaborators = Pick<Engine, "codeServerOrigin" | "engineHeaders"> & {
  folders: () => FolderRules;
  /** Gives a message the instructions and tools that it needs. */
  scopeMessage: (sessionId: string, body: unknown, folder: string | null) => unknown;
  /** Adds to a task's messages what the agent is still writing. */
  addLiveTexts: (messages: unknown) => void;
  names: Pick<GivenNames, "give">;
  storageProblem: StoredMessages;
  stops: Pick<TaskCancellation, "stop" | "readyFor">;
  requests: Pick<Requests, "open" | "answer" | "answerTo">;
};

/** The session that a studio call stops, or null. */
export function abortedSessionOf(method: string, path: string): string | null {
  return (method.toUpperCase() === "POST" && /^\/session\/(ses[\w-]+)\/abort$/.exec(path)?.[1]) || null;
}
const deletedSessionOf = ({ method, path }: EngineRequest) =>
  (method === "DELETE" && /^\/session\/([^/]+)$/.exec(path)?.[1]) || null;
const renamedSessionOf = ({ method, path }: EngineRequest) =>
  (method === "PATCH" && /^\/session\/([^/]+)$/.exec(path)?.[1]) || null;
const answeredPermissionOf = ({ method, path }: EngineRequest) =>
  (method === "POST" && /^\/permission\/([^/]+)\/reply$/.exec(path)?.[1]) || null;
const promptedSessionOf = ({ method, path }: EngineRequest) =>
  (method === "POST" && /^\/session\/([^/]+)\/prompt_async$/.exec(path)?.[1]) || null;

/**
 * What needs no folder: when a task's own is gone, what was said can still be read, the task deleted, and an agent that is at work
 * there answered and stopped.
 */
const WITHOUT_FOLDER =
  /^(?:DELETE \/session\/[^/]+|GET \/(?:session\/[^/]+\/message|session\/status|permission|question)|POST \/(?:session\/[^/]+\/abort|(?:permission|question)\/[^/]+\/\w+))$/;

export function createEngineBridge(collaborators: Collaborators): EngineBridge {
  const { codeServerOrigin, engineHeaders, folders, scopeMessage, addLiveTexts, names, storageProblem, stops, requests } =
    collaborators;

  /** The message as it is sent. Fails with the sentence that refuses it. */
  function checkedMessage(sessionId: string, body: unknown, folder: string | null): unknown {
    const problem = promptBodyProblem(body);
    if (problem) throw new Error(problem);
    return scopeMessage(sessionId, body, folder);
  }

  async function send(origin: string, { method, path, search }: EngineRequest, body: unknown): Promise<LocalAnswer> {
    const carries = body !== undefined && method !== "GET";
    try {
      const answer = await fetch(`${origin}${path}${search}`, {
        method,
        headers: { ...engineHeaders(), ...(carries && { "content-type": "application/json" }) },
        body: carries ? JSON.stringify(body) : null,
        signal: AbortSignal.timeout(CALL_TIMEOUT),
      });
      return { ok: answer.ok, status: answer.status, data: readBody(await answer.text()) };
    } catch {
      return { ok: false, status: 0, reason: "unreachable" };
    }
  }

  return {
    async call({ method, path, query, body }) {
      const request = engineRequest(method, path, query, (dir) => folders().isAllowedDirectory(dir));
      if (!request) throw new Error("Not allowed.");
      // An allowed folder is a chosen one, however long ago; what it leads to by now may not be.
      const { directory } = request;
      const isGone = directory !== undefined && !existsSync(directory);
      if (isGone && !WITHOUT_FOLDER.test(`${request.method} ${request.path}`)) return { ok: false, status: 0, reason: "gone" };
      if (directory !== undefined && !isGone && !(await pinFolder(directory, [directory]))) {
        console.warn(`[velmo] refused a task folder the user did not choose: ${directory}`);
        throw new Error("Not allowed: that folder was not chosen in Velmo.");
      }
      const origin = codeServerOrigin();
      if (!origin) return { ok: false, status: 0, reason: "stopped" };
      const stopped = abortedSessionOf(request.method, request.path);
      if (stopped) {
        await stops.stop(stopped, directory);
        return { ok: true, status: 200, data: true };
      }
      const asked = answeredPermissionOf(request);
      if (asked) {
        const taken = await requests.answer(asked, body);
        return { ok: taken, status: taken ? 200 : 404, data: taken || requests.answerTo(asked) };
      }
      if (request.path === "/permission") return { ok: true, status: 200, data: requests.open(directory) };
      // A deleted task would work on, and nothing would be left to stop it.
      const deleted = deletedSessionOf(request);
      if (deleted) await stops.stop(deleted, directory);
      // The engine opens no folder that is not there.
      if (isGone && (deleted || request.path.endsWith("/message"))) return send(origin, { ...request, search: "" }, undefined);
      const renamed = renamedSessionOf(request);
      if (renamed && isRecord(body) && typeof body.title === "string") names.give(renamed, body.title);
      const prompted = promptedSessionOf(request);
      let message = prompted ? checkedMessage(prompted, body, directory ?? null) : body;
      if (prompted) await stops.readyFor(prompted, directory ?? null);
      if (prompted && directory !== undefined) {
        message = await withPictureFiles(directory, message);
        await folders().beforeMessage(directory);
      }
      const sending = send(origin, request, message);
      const problem = prompted && (await storageProblem(prompted, sending));
      if (problem) throw new Error(problem);
      const answer = await sending;
      if (answer.ok && /^\/session\/[^/]+\/message$/.test(request.path)) addLiveTexts(answer.data);
      return answer;
    },
  };
}

/** What the engine said: parsed when it is JSON, else as it stands; null when it said nothing. */
function readBody(text: string): unknown {
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
