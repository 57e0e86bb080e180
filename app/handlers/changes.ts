import { stat } from "node:fs/promises";
import { MAX_PATHS } from "../bridge/page-input.ts";
import type { ChangeTracker } from "../local-work/changes/change-tracker.ts";
import { approvedFolder, noFolder } from "./approved-folder.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

const notARequest = { ok: false, error: "That is not a request about a task’s changes." } as const;
/** A missing folder doesn't mean that its changes are lost: its drive may be disconnected. */
const folderAway = {
  ok: false,
  error: "This task’s folder isn’t where it was. Its changes are here again once it is back.",
} as const;
const LONGEST_PATH = 999;

/** `paths` is null for all changes. */
type ChangeRequest = { ok: true; changes: ChangeTracker; dir: string; task: string; paths: string[] | null };

const isTask = (task: unknown): task is string => typeof task === "string" && /^[\w-]{1,100}$/.test(task);

/**
 * Returns the paths that a page names, null for all changes, or undefined if the value is invalid. An invalid value must never mean all
 * changes.
 */
function readPaths(paths: unknown): string[] | null | undefined {
  if (paths === undefined || paths === null) return null;
  const isPath = (path: unknown): path is string => typeof path === "string" && path.length <= LONGEST_PATH;
  return Array.isArray(paths) && paths.length <= MAX_PATHS && paths.every(isPath) ? paths : undefined;
}

export function registerChangeIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  async function changeRequest(request: {
    dir?: unknown;
    sessionId?: unknown;
    paths?: unknown;
  }): Promise<ChangeRequest | typeof noFolder | typeof notARequest | typeof folderAway> {
    const dir = approvedFolder(services, request.dir);
    const task = request.sessionId;
    const paths = readPaths(request.paths);
    if (!dir) return noFolder;
    if (!isTask(task) || paths === undefined) return notARequest;
    if (!(await stat(dir).catch(() => null))?.isDirectory()) return folderAway;
    return { ok: true, changes: services.codeWorkspace.changes, dir, task, paths };
  }

  handleFromStudio("local:changes-list", async (_message, payload) => {
    const request = await changeRequest(payload);
    return request.ok ? { ok: true as const, ...(await request.changes.list(request.task, request.dir)) } : request;
  });
  handleFromStudio("local:changes-accept", async (_message, payload) => {
    const request = await changeRequest(payload);
    return request.ok ? request.changes.accept(request.task, request.dir, request.paths) : request;
  });
  handleFromStudio("local:changes-reject", async (_message, payload) => {
    const request = await changeRequest(payload);
    if (!request.ok) return request;
    const { changes, dir, task, paths } = request;
    // Running processes would write the files again.
    if (!paths) await services.engine.programs.end(task);
    const results = await changes.reject(task, dir, paths, payload.evenSaved === true);
    services.codeWorkspace.undone(dir);
    return { ok: true as const, results };
  });
  handleFromStudio("local:changes-restore", async (_message, payload) => {
    const request = await changeRequest(payload);
    if (!request.ok) return request;
    const { changes, dir, task, paths } = request;
    const results = await changes.restore(task, dir, paths);
    services.codeWorkspace.undone(dir);
    return { ok: true as const, results };
  });
  handleFromStudio("local:changes-take-back", async (_message, payload) => {
    const request = await changeRequest(payload);
    return request.ok ? request.changes.takeBack(request.task, request.dir) : request;
  });
  handleFromStudio("local:changes-running", async (_message, { sessionId }) =>
    isTask(sessionId) ? { ok: true as const, commands: await services.engine.programs.running(sessionId) } : notARequest,
  );
  handleFromStudio("local:changes-end-running", async (_message, { sessionId }) => {
    if (!isTask(sessionId)) return notARequest;
    await services.engine.programs.end(sessionId);
    return { ok: true as const };
  });
}
