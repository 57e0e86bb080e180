/** The studio's requests to the coding engine. Only allowed routes, chosen folders and validated messages pass. */

import { existsSync } from "node:fs";
import type { PayloadOf } from "../../bridge/channels.ts";
import type { LocalAnswer } from "../../bridge/records.ts";
import { pinFolder } from "../../common/folder-pin.ts";
import { isRecord } from "../../common/is-record.ts";
import type { Engine } from "../engine.ts";
import type { Requests } from "../permissions/permission-requests.ts";
import type { TaskCancellation } from "../task-cancellation.ts";
import type { GivenNames } from "./custom-task-titles.ts";
import { promptBodyProblem } from "./message-checks.ts";
import type { StoredMessages } from "./message-confirmation.ts";
import { type EngineRequest, engineRequest } from "./routes.ts";

export type EngineBridge = {
  /** Rejects with a sentence if the request isn't allowed. Errors of the engine are returned as a result. */
  call: (request: PayloadOf<"local:call">) => Promise<LocalAnswer>;
};
export type FolderRules = {
  isAllowedDirectory: (dir: unknown) => boolean;
  /** Prepares a folder before a message makes a task work there. */
  beforeMessage: (dir: string) => Promise<unknown>;
};

type Collaborators = Pick<Engine, "codeServerOrigin" | "engineHeaders"> & {
  folders: () => FolderRules;
  /** Adds the instructions and tools that a message needs. */
  scopeMessage: (sessionId: string, body: unknown, folder: string | null) => unknown;
  /** Adds the unfinished answer of the agent to a task's messages. */
  addLiveTexts: (messages: unknown) => void;
  names: Pick<GivenNames, "give">;
  /** Waits until the engine has stored a message. Resolves with a sentence for the person if storing failed, otherwise null. */
  waitUntilStored: StoredMessages;
  stops: Pick<TaskCancellation, "stop" | "readyFor">;
  requests: Pick<Requests, "open" | "answer" | "answerTo">;
};

/** Returns the session that a request of the studio stops, or null. */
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
 * Requests that are allowed without their folder. When a task's folder is gone, the person can still read and delete the task, and answer
 * and stop its agent.
 */
const WITHOUT_FOLDER =
  /^(?:DELETE \/session\/[^/]+|GET \/(?:session\/[^/]+\/message|session\/status|permission|question)|POST \/(?:session\/[^/]+\/abort|(?:permission|question)\/[^/]+\/\w+))$/;

export function createEngineBridge(collaborators: Collaborators): EngineBridge {
  const { codeServerOrigin, engineHeaders, folders, scopeMessage, addLiveTexts, names, waitUntilStored, stops, requests } =
    collaborators;

  /** Returns the message as it is sent. Throws the reason as a sentence if it is invalid. */
  function checkedMessage(sessionId: string, body: unknown, folder: string | null): unknown {
    const problem = promptBodyProblem(body);
    if (problem) throw new Error(problem);
    return scopeMessage(sessionId, body, folder);
  }

  async function send(origin: string, { method, path, search }: EngineRequest, body: unknown): Promise<LocalAnswer> {
    const carries = body !== undefined && method !== "GET";
    try {
      // No timeout: a busy engine still handles the request, and a repeated message would be handled twice.
      const answer = await fetch(`${origin}${path}${search}`, {
        method,
        headers: { ...engineHeaders(), ...(carries && { "content-type": "application/json" }) },
        body: carries ? JSON.stringify(body) : null,
      });
      return { ok: answer.ok, status: answer.status, data: readBody(await answer.text()) };
    } catch {
      return { ok: false, status: 0, reason: "unreachable" };
    }
  }

  /**
   * Sends a message. Retries once if the message didn't arrive: the engine closes idle keep-alive connections without reading new requests.
   */
  async function sendMessage(origin: string, request: EngineRequest, session: string, message: unknown): Promise<LocalAnswer> {
    const begun = Date.now();
    const answer = await send(origin, request, message);
    if (answer.ok || answer.reason !== "unreachable") return answer;
    const stored = await send(origin, { ...request, method: "GET", path: `/session/${session}/message` }, undefined);
    if (!stored.ok || !Array.isArray(stored.data)) return answer;
    // Several windows may send messages at the same time, so the time alone doesn't identify this one. The engine may add texts of its own.
    const hasTexts = (other: unknown) => textsOf(message).every((text) => textsOf(other).includes(text));
    const hasArrived = stored.data.some(
      (other) => other.info?.role === "user" && other.info.time?.created >= begun && hasTexts(other),
    );
    return hasArrived ? { ok: true, status: 204, data: null } : send(origin, request, message);
  }

  return {
    async call({ method, path, query, body }) {
      const request = engineRequest(method, path, query, (dir) => folders().isAllowedDirectory(dir));
      if (!request) throw new Error("Not allowed.");
      const { directory } = request;
      const isGone = directory !== undefined && !existsSync(directory);
      if (isGone && !WITHOUT_FOLDER.test(`${request.method} ${request.path}`)) return { ok: false, status: 0, reason: "gone" };
      // Prevents a symlink attack: the chosen folder may have been replaced with a link.
      if (directory !== undefined && !isGone && !(await pinFolder(directory, [directory]))) {
        console.warn(`[velmo] refused a task folder the user did not choose: ${directory}`);
        throw new Error("Not allowed: that folder was not chosen in Velmo.");
      }
      const first = codeServerOrigin();
      if (!first) return { ok: false, status: 0, reason: "stopped" };
      /** Stopping a task may replace a frozen engine, so each request needs the current one. */
      const currentOrigin = () => codeServerOrigin() ?? first;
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
      // Stop a task before deleting it: it would continue, and couldn't be stopped any more.
      const deleted = deletedSessionOf(request);
      if (deleted) await stops.stop(deleted, directory);
      // Leave out the `directory` parameter: the engine can't open a missing folder.
      if (isGone && (deleted || request.path.endsWith("/message")))
        return send(currentOrigin(), { ...request, search: "" }, undefined);
      const renamed = renamedSessionOf(request);
      if (renamed && isRecord(body) && typeof body.title === "string") names.give(renamed, body.title);
      const prompted = promptedSessionOf(request);
      const message = prompted ? checkedMessage(prompted, body, directory ?? null) : body;
      if (prompted) await stops.readyFor(prompted, directory ?? null, { fromPerson: true });
      if (prompted && directory !== undefined) await folders().beforeMessage(directory);
      const sending = prompted
        ? sendMessage(currentOrigin(), request, prompted, message)
        : send(currentOrigin(), request, message);
      const problem = prompted && (await waitUntilStored(prompted, sending));
      if (problem) throw new Error(problem);
      const answer = await sending;
      if (answer.ok && /^\/session\/[^/]+\/message$/.test(request.path)) addLiveTexts(answer.data);
      return answer;
    },
  };
}

function textsOf(message: unknown): string[] {
  const parts = isRecord(message) && Array.isArray(message.parts) ? message.parts : [];
  return parts.filter((part) => part?.type === "text").map(({ text }) => text);
}

/** Parses a response: JSON if possible, otherwise the text, or null if it is empty. */
function readBody(text: string): unknown {
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}
