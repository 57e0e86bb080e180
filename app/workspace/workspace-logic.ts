/** The workspace's decisions that need no window, dialog or engine. */
import { execFile } from "node:child_process";
import { mkdtemp, readdir, realpath, rmdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { join, parse } from "node:path";
import { promisify } from "node:util";
import type { RunnerState } from "../bridge/runner-records.ts";
import type { Phase, PhaseId, PlanItem, ResumeOffer, TaskStatus } from "../bridge/workspace-records.ts";
import { folderKey } from "./workspace-state.ts";

export const WRITE_CHECK = ".velmo-write-check-";

export type FolderCheck = {
  ok: boolean;
  exists: boolean;
  readable?: boolean;
  writable?: boolean;
  tooBroad?: boolean;
  message?: string;
};

/** Whether a project can live in the folder: found out by reading and writing there, not by looking at its rights. */
export async function checkFolder(dir: string | null | undefined): Promise<FolderCheck> {
  if (!dir) return { ok: false, exists: false, message: "No folder selected." };
  const reason = (error: unknown) => (error as { code?: string | number }).code || "access denied";
  try {
    if (!(await stat(dir)).isDirectory()) return { ok: false, exists: true, message: "That is a file, not a folder." };
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    if (code === "ENOENT" || code === "ENOTDIR") {
      return { ok: false, exists: false, message: "The folder no longer exists (deleted or moved)." };
    }
    return { ok: false, exists: true, message: `The folder cannot be opened (${code ?? message}).` };
  }
  try {
    // macOS asks the person for each program that reads a protected folder, and the engine is a program of its own.
    if (process.platform === "darwin") await promisify(execFile)("/bin/ls", ["-A", dir], { timeout: 5_000 });
    else await readdir(dir);
  } catch (error) {
    const message = `Velmo cannot read this folder (${reason(error)}).`;
    return { ok: false, exists: true, readable: false, message };
  }
  try {
    await rmdir(await mkdtemp(join(dir, WRITE_CHECK)));
  } catch (error) {
    const message = `Velmo can read this folder but cannot write to it (${reason(error)}).`;
    return { ok: false, exists: true, readable: true, writable: false, message };
  }
  const usable = { exists: true, readable: true, writable: true };
  // A link to the home folder leads as far as the home folder itself.
  const [folder, home] = await Promise.all([realpath(dir), realpath(homedir()).catch(homedir)]);
  if (parse(folder).root === folder || folderKey(folder) === folderKey(home)) {
    const message = "Pick a project folder, not a whole drive or your home folder.";
    return { ok: false, ...usable, tooBroad: true, message };
  }
  return { ok: true, ...usable };
}

const STEPS: { id: PhaseId; label: string }[] = [
  { id: "plan", label: "Planning" },
  { id: "build", label: "Implementing" },
  { id: "test", label: "Testing" },
  { id: "run", label: "Running" },
  { id: "ready", label: "Preview ready" },
];

type Run = { status: RunnerState["status"]; error?: { stage: string } };

function stepInFocus(busy: boolean, todos: Pick<PlanItem, "status">[], runner: Run | null): PhaseId | null {
  const status = runner?.status;
  if (status === "installing" || status === "starting") return "test";
  if (status === "verifying") return "run";
  if (busy) return todos.some((item) => item.status === "in_progress" || item.status === "completed") ? "build" : "plan";
  return status === "running" ? "ready" : null;
}

/** How far the current request is. While the task works its plan decides; after that the app does. */
export function computePhase({
  busy,
  todos = [],
  runner,
}: {
  busy: boolean;
  todos?: Pick<PlanItem, "status">[];
  runner: Run | null;
}): Phase {
  const stage = !busy && runner?.status === "failed" ? (runner.error?.stage ?? "start") : null;
  const failed = stage === null ? null : stage === "verify" || stage === "runtime" ? "run" : "test";
  const current = failed ?? stepInFocus(busy, todos, runner);
  const at = STEPS.findIndex((step) => step.id === current);
  const stateOf = (index: number) => {
    if (index > at) return "pending";
    if (index < at || current === "ready") return "done";
    return failed ? "failed" : "active";
  };
  const label = { run: "Application has errors", test: "Application failed to start" };
  return {
    steps: STEPS.map((step, index) => ({ ...step, state: stateOf(index) })),
    current,
    label: failed ? label[failed] : (STEPS[at]?.label ?? "Ready"),
    failed: Boolean(failed),
  };
}

export type EngineStatus = { type: TaskStatus; attempt?: number; message?: string };
export const isWorking = (status: Pick<EngineStatus, "type"> | null | undefined) =>
  status?.type === "busy" || status?.type === "retry";

/** The status events that were missed, judged by what the engine says now. It lists only tasks that are not idle. */
export function statusCorrections(
  known: Map<string, EngineStatus>,
  engine: unknown,
): { sessionID: string; status: EngineStatus }[] {
  if (typeof engine !== "object" || engine === null || Array.isArray(engine)) return [];
  const now = engine as Record<string, EngineStatus | undefined>;
  const finished = [...known]
    .filter(([id, status]) => isWorking(status) && !isWorking(now[id]))
    .map(([sessionID]) => ({ sessionID, status: { type: "idle" as const } }));
  const working = Object.entries(now).flatMap(([sessionID, status]) =>
    status && isWorking(status) && known.get(sessionID)?.type !== status.type ? [{ sessionID, status }] : [],
  );
  return [...finished, ...working];
}

/** Takes the complete events off the front of what an event stream sent so far. */
export function takeSseEvents(buffer: string): { events: string[]; rest: string } {
  // A CR at the end may be half of a CR LF whose other half is still to come.
  const held = buffer.endsWith("\r") ? "\r" : "";
  const blocks = buffer
    .slice(0, buffer.length - held.length)
    .replace(/\r\n?/g, "\n")
    .split("\n\n");
  const rest = blocks.pop() + held;
  const data = (block: string) =>
    block
      .split("\n")
      .filter((line) => line.startsWith("data:"))
      .map((line) => line.slice(5).trim())
      .join("\n");
  return { events: blocks.map(data).filter((text) => text.trim()), rest };
}

/** The address that "Open in browser" may hand out: only that of an app which runs now. */
export function previewUrlToOpen(
  runner: Pick<RunnerState, "status" | "url"> | null,
): { ok: true; url: string } | { ok: false; message: string } {
  const refuse = (message: string) => ({ ok: false as const, message });
  if (runner?.status !== "running") return refuse("The app is not running, so there is no page to open. Press Run first.");
  const address = typeof runner.url === "string" ? runner.url.trim() : "";
  if (!address) return refuse("The app is running but has not said its address yet. Try again in a moment.");
  if (!URL.canParse(address)) return refuse(`The preview address is not a web address: ${address}`);
  const url = new URL(address);
  if (url.protocol !== "http:" && url.protocol !== "https:") return refuse(`The preview address is not a web page: ${address}`);
  return { ok: true, url: url.href };
}

/** Whether a task that broke off may be carried on without the person: it must not work again, nor have been stopped. */
export function autoResumeAllowed(
  offer: Pick<ResumeOffer, "auto" | "sent"> | null,
  { status, stopped = false }: { status?: string; stopped?: boolean },
): boolean {
  return Boolean(offer?.auto && !offer.sent) && !stopped && status !== "busy" && status !== "retry";
}
