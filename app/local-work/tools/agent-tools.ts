/** The agent's tools for running the project as the person will see it. They use the folder's only runner. */

import { isPageServed } from "../../bridge/is-page-served.ts";
import type { DetectedProject, QualityFinding, RunnerSnapshot, RunnerState } from "../../bridge/runner-records.ts";
import { folderKey, sameFolder } from "../../common/folders.ts";
import { pluralize } from "../../common/pluralize.ts";
import { withTimeout } from "../../common/with-timeout.ts";
import { currentSignal, stopWithCall } from "../../tools/call-context.ts";
import type { ToolArguments, ToolResult } from "../../tools/tool-server.ts";
import { failureReport } from "../project/failures.ts";
import type { ProjectRunner } from "../project/runner.ts";
import { folderTool, type ResolveToolDir } from "./tool-folder.ts";

/**
 * Time in ms after which a run that still starts is answered with its output so far: a program that serves no page never ends its start. The
 * run itself continues.
 */
const ANSWER_WITHIN = 120_000;
/** Installs may be slow, so they get this many times as long. That is still shorter than the engine's timeout for the tool call. */
const INSTALL_WAITS = 4;
/** Number of log lines in the report on a run that still starts. */
const LINES_SO_FAR = 15;
const DEFAULT_LINES = 80;
const MAX_LINES = 400;

const CHANGED_MEANWHILE =
  "Nothing was run: after it was decided whether it may, the app ended or what it starts was changed. Call this again by itself, once your edits are done.";

const OUTDATED =
  "The folder now holds another project than the one that was started, so its page says nothing about your work. Call velmo_preview_run to start the new one.";

export const PREVIEW_TOOLS = [
  folderTool(
    "run",
    "Run and verify the app",
    "Run the project in `directory` locally the way the user will see it: installs dependencies if needed, starts its dev command, waits for the local URL, loads the page in a browser and reports errors. Restarts it if already running. Call after every change; the live preview only appears for the user when this succeeds. (Each new user request must already have its own todowrite plan before you edit; if you skipped it, write it now.)",
    {
      reinstall: { type: "boolean", description: "Reinstall dependencies even if they look current." },
      restart: {
        type: "boolean",
        description: "Restart the dev server even if it is running (after config or env changes hot reload does not pick up).",
      },
    },
    { readOnlyHint: false, destructiveHint: false, openWorldHint: true },
  ),
  folderTool(
    "status",
    "Check the running app",
    "Re-check the running app in `directory` (loads the page again) and report its status, URL and any errors. Use after hot-reloadable edits instead of restarting.",
    {},
    { readOnlyHint: true },
  ),
  folderTool(
    "logs",
    "Dev server output",
    "The last lines of install and dev server output for `directory` (secrets masked).",
    { lines: { type: "integer", description: "How many lines (default 80, max 400)." } },
    { readOnlyHint: true },
  ),
  folderTool("stop", "Stop the app", "Stop the dev server for `directory`.", {}, { readOnlyHint: false, destructiveHint: false }),
];

type ToolName = (typeof PREVIEW_TOOLS)[number]["name"];
type Collaborators = {
  resolveToolDir: ResolveToolDir;
  runnerFor: (dir: string) => ProjectRunner;
  detectProject: (dir: string) => Pick<DetectedProject, "needsInstall">;
  lastEditAt: Map<string, number>;
  online: () => boolean;
  /** Uses up the person's permission for one run. Returns a function that tells whether the project may run in its current state. */
  mayRun: (dir: string) => () => boolean;
  /** Folders in which tasks work. Their pages show only what runs in exactly these folders, not in subfolders. */
  taskFolders: () => string[];
  /** Returns the findings that are older than the working task's changes, or null if the task has created the project. */
  earlierFindings: (dir: string) => readonly QualityFinding[] | null;
};

const isBusy = ({ status }: RunnerState) => ["installing", "starting", "verifying"].includes(status);
const hasFailed = (state: RunnerState) => state.status !== "running" && !isBusy(state);

/**
 * Whether a run would start nothing, because the app is running and shows edits by itself. Also true if its page has problems: the server
 * is running, and a restart would lose what the person has typed.
 */
export function needsNoStart(runner: ProjectRunner, { needsInstall }: Pick<DetectedProject, "needsInstall">): boolean {
  const { state } = runner;
  const isUp = runner.live && !isBusy(state) && (state.status === "running" || isPageServed(state)) && !state.stale;
  return isUp && !(state.status === "failed" && runner.needsRestartForEdits()) && !needsInstall && !runner.isOutdated();
}

export function createPreviewTools(collaborators: Collaborators) {
  const { resolveToolDir, runnerFor, detectProject, lastEditAt, online, taskFolders } = collaborators;
  const isShown = ({ dir }: RunnerSnapshot) => taskFolders().some((folder) => sameFolder(folder, dir));
  const report = (snapshot: RunnerSnapshot, isError: boolean): ToolResult => ({
    text: describe(snapshot, { isShown: isShown(snapshot), earlier: collaborators.earlierFindings(snapshot.dir) }),
    isError,
  });

  const tools: Record<ToolName, (runner: ProjectRunner, args: ToolArguments, dir: string) => Promise<ToolResult>> = {
    async run(runner, { reinstall, restart }, dir) {
      // The agent runs the app itself, so the end of its turn needn't run it again for earlier edits.
      lastEditAt.set(folderKey(dir), 0);
      const mayRun = collaborators.mayRun(dir);
      if (reinstall !== true && restart !== true && needsNoStart(runner, detectProject(dir))) {
        const checked = await runner.reverify();
        return report(checked, hasFailed(checked));
      }
      // The current run continues until a new one is allowed.
      if (!mayRun()) return { text: CHANGED_MEANWHILE, isError: true };
      // A start has no timeout: without this, a server that hangs could never be restarted.
      if (restart === true && runner.state.status === "starting") await runner.stop();
      const ownsWork = !isBusy(runner.state);
      let isOther = false;
      const started = runner.start({
        forceInstall: reinstall === true,
        offline: !online(),
        mayRun() {
          isOther = !mayRun();
          return !isOther;
        },
      });
      const ending = stopWithCall(currentSignal(), started, () => runner.stop(), { ownsWork });
      let ended = await withTimeout(ending, ANSWER_WITHIN);
      for (let waits = 1; !ended && runner.state.status === "installing" && waits < INSTALL_WAITS; waits++)
        ended = await withTimeout(ending, ANSWER_WITHIN);
      if (isOther) return { text: CHANGED_MEANWHILE, isError: true };
      return ended ? report(ended, hasFailed(ended)) : report(runner.snapshot(), false);
    },

    async status(runner) {
      if (runner.isOutdated()) return { text: OUTDATED };
      const { status, url } = runner.state;
      const checks = status === "running" || (status === "failed" && url && runner.live);
      const snapshot = checks ? await runner.reverify() : runner.snapshot();
      return report(snapshot, snapshot.status === "failed");
    },

    async logs({ logs }, args) {
      const lines = Math.trunc(Math.min(MAX_LINES, Math.max(1, Number(args.lines) || DEFAULT_LINES)));
      const text = logs
        .slice(-lines)
        .map(({ line }) => line)
        .join("\n");
      return { text: text || "(no output yet)" };
    },

    async stop(runner) {
      await runner.stop();
      return { text: "stopped" };
    },
  };

  return async (name: string, args: ToolArguments): Promise<ToolResult> => {
    const dir = await resolveToolDir(args);
    return tools[name as ToolName](runnerFor(dir), args, dir);
  };
}

const MAX_WARNINGS = 5;
const MAX_FINDINGS = 12;

function describeQuality(quality: readonly QualityFinding[], earlier: readonly QualityFinding[] | null): string[] {
  const list = (findings: readonly QualityFinding[]) =>
    findings.slice(0, MAX_FINDINGS).map(({ where, check, detail }) => `- [${where}] ${check}: ${detail}`);
  const isKnown = ({ where, check, detail }: QualityFinding) =>
    earlier?.some((one) => one.where === where && one.check === check && one.detail === detail) === true;
  const [known, others] = [quality.filter(isKnown), quality.filter((finding) => !isKnown(finding))];
  const task = earlier
    ? ". Some may be older than your task: repair only what your own changes caused"
    : " to fix before you call this done";
  return [
    ...(others.length ? [`quality checks: ${pluralize(others.length, "problem")}${task}`] : []),
    ...list(others),
    ...(known.length ? ["found before your first change, only for your information:", ...list(known)] : []),
  ];
}

function describePage({ verification }: RunnerSnapshot, earlier: readonly QualityFinding[] | null): string[] {
  if (!verification) return [];
  const { ok, title, blank, errors, doubts = [], unchecked = [], warnings = [], quality = [], awaitedScript } = verification;
  const isOpen = doubts.length + unchecked.length > 0;
  return [
    `page check: ${!ok ? "FAILED" : isOpen ? "no fault found, but not everything could be judged" : "ok"}${title ? ` (title "${title}")` : ""}`,
    ...(blank ? ["the page rendered nothing (blank)"] : []),
    ...errors.map((error) => `page error: ${error}`),
    ...warnings.slice(0, MAX_WARNINGS).map((warning) => `console warning: ${warning}`),
    ...doubts.map((doubt) => `for you to weigh, perhaps no fault of the app: ${doubt}`),
    ...unchecked.map((what) => `not checked: ${what}`),
    ...describeQuality(quality, earlier),
    ...(ok && !quality.length && !awaitedScript ? ["quality checks: none found at desktop 1280px and phone 390px"] : []),
  ];
}

const SHOWN = "The app is running and the live preview is showing it to the user.";
const NOT_SHOWN =
  "The user does not see it: the live preview shows only what runs in the task's own folder. Give them the url above, to open it.";

function describeStart(snapshot: RunnerSnapshot): string[] {
  if (!isBusy(snapshot)) return [];
  const lines = snapshot.logTail.slice(-LINES_SO_FAR).map(({ line }) => line);
  return [
    `phase: ${snapshot.phase}`,
    ...(lines.length ? ["last output:", ...lines] : []),
    "This goes on. If the output shows no fault, call velmo_preview_status in a minute.",
  ];
}

/** Returns a runner's state as text for the agent. */
export function describe(
  snapshot: RunnerSnapshot,
  { isShown = true, earlier = null }: { isShown?: boolean; earlier?: readonly QualityFinding[] | null } = {},
): string {
  const { status, project, command, url, error } = snapshot;
  const manager = project?.packageManager ? ` (${project.packageManager})` : "";
  return [
    `status: ${status}`,
    ...(project?.noPreview && project.reason ? [project.reason] : []),
    ...(project?.frameworkLabel ? [`project: ${project.frameworkLabel}${manager}`] : []),
    ...(command ? [`command: ${command}`] : []),
    ...(url ? [`url: ${url}`] : []),
    ...describeStart(snapshot),
    ...describePage(snapshot, earlier),
    ...(error ? failureReport(error) : []),
    ...(error && isPageServed(snapshot) && isShown
      ? ["The user sees the page in the live preview, marked as having problems."]
      : []),
    ...(!error && status === "running" ? [isShown ? SHOWN : NOT_SHOWN] : []),
  ].join("\n");
}
