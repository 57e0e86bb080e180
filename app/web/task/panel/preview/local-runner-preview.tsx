import { useNavigate } from "@tanstack/react-router";
import type { ReactNode } from "react";
import type { PreviewDevice, RunnerSnapshot, RunStatus, WorkspaceAction } from "../../../../bridge/records.ts";
import { showsPage } from "../../../../bridge/shows-page.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";
import { samePath } from "../../../engine/paths.ts";
import { useMaybeWorkbench } from "../../../studio/workbench/workbench.ts";
import {
  AppWindow,
  Button,
  CircleAlert,
  ExternalLink,
  Globe,
  type Icon,
  Monitor,
  Notice,
  Play,
  RefreshCw,
  RotateCcw,
  Smartphone,
  Spinner,
  Square,
  Tablet,
} from "../../../ui/index.ts";
import type { LocalWorkspace } from "../../use-local-workspace.ts";
import { LocalPreviewSurface } from "./local-preview-surface.tsx";
import { Progress } from "./progress.tsx";
import { PageProblem, RunFailureView } from "./run-failure.tsx";
import { RunnerOutput } from "./runner-output.tsx";
import { Failure, PickButton, ToolButton, Toolbar } from "./toolbar.tsx";
import { useElementPicker } from "./use-element-picker.ts";
import { useRunnerActions } from "./use-runner-actions.ts";

export const RUNNER_STATUS_LABELS: Readonly<Record<RunStatus, string>> = {
  idle: "Not running",
  installing: "Installing…",
  starting: "Starting…",
  verifying: "Checking the page…",
  running: "Running",
  failed: "Not running",
  stopped: "Stopped",
};

const DEVICES: readonly [PreviewDevice, string, Icon][] = [
  ["desktop", "Desktop size", Monitor],
  ["tablet", "Tablet size", Tablet],
  ["mobile", "Mobile size", Smartphone],
];
const BUSY: readonly RunStatus[] = ["installing", "starting", "verifying"];

/** The app of the task's folder: how it runs, the buttons for it, and the app itself. */
export function LocalRunnerPreview({ folder, workspace }: { folder: string; workspace: LocalWorkspace }) {
  const { state, logs, reloads, since, act } = workspace;
  // The window may still be in another task's folder.
  const here = samePath(state?.folder?.dir, folder) ? state : null;
  const runner: Partial<RunnerSnapshot> = here?.runner ?? {};
  const { status = "idle", url, error } = runner;
  const device = here?.device ?? "desktop";
  const busy = BUSY.includes(status);
  const shown = url && showsPage({ status, url, error }) ? url : null;
  const problem = shown && status === "failed" ? error : undefined;
  const unavailable = here?.project?.previewable === false;
  const label = problem ? "Running, with problems" : (busy && runner.phase) || RUNNER_STATUS_LABELS[status];

  /** Nothing has run yet: the page's place has the button itself. */
  const isEmpty = !shown && !busy && !(status === "failed" && error);

  const navigate = useNavigate();
  const openPage = useMaybeWorkbench()?.openPage;
  const picker = useElementPicker();
  const { send, sending, failure, dismiss } = useRunnerActions(act, `${url} ${folder}`);
  const run = () => void send({ type: "run:start" }, "The app could not be started.");
  const stop = () => void send({ type: "run:stop" }, "The app could not be stopped.");
  const openOutside = () =>
    void send({ type: "run:open-external", dir: folder }, "The page could not be opened in your browser.");
  async function fix() {
    const answer = await send({ type: "run:fix" }, "Velmo could not be asked to fix it.");
    if (answer?.ok) await navigate({ to: "/local/$id", params: { id: answer.sessionId } });
  }
  /** Asks without waiting: the next state shows what became of it. */
  const tell = (action: WorkspaceAction) => void act(action).catch(() => {});
  function reload() {
    getLocalBridge()?.reloadPreview(true);
    tell({ type: "run:check" });
  }

  return (
    <div className="flex h-full flex-col">
      <Toolbar>
        <span role="status" className="flex min-w-0 flex-1 items-center gap-2 pl-1.5 text-ink-soft">
          {busy && <Spinner />}
          {status === "failed" && <CircleAlert className={`flex-none ${problem ? "text-warn" : "text-bad"}`} />}
          {shown && !busy && !problem && <span className="size-1.5 flex-none rounded-full bg-good" />}
          <span className={shown ? "@max-[420px]:sr-only" : "truncate"}>{label}</span>
        </span>
        {shown && (
          <>
            {DEVICES.map(([id, name, Sign]) => (
              <ToolButton
                key={id}
                label={name}
                aria-pressed={device === id}
                onClick={() => tell({ type: "preview:device", device: id })}
              >
                <Sign />
              </ToolButton>
            ))}
            <span className="mx-1 h-4 w-px flex-none bg-line" />
            <PickButton picker={picker} />
            <ToolButton label="Reload" onClick={reload}>
              <RefreshCw />
            </ToolButton>
            {openPage && (
              <ToolButton label="Open in browser panel" onClick={() => openPage(shown)}>
                <Globe />
              </ToolButton>
            )}
            <ToolButton label="Open in browser" disabled={sending === "run:open-external"} onClick={openOutside}>
              <ExternalLink />
            </ToolButton>
          </>
        )}
        {(shown || busy) && (
          <ToolButton label="Stop" disabled={sending === "run:stop"} onClick={stop}>
            <Square />
          </ToolButton>
        )}
        {here && !busy && !unavailable && !isEmpty && (
          <ToolButton label={shown ? "Restart" : "Run"} disabled={sending === "run:start"} onClick={run}>
            {shown ? <RotateCcw /> : <Play />}
          </ToolButton>
        )}
      </Toolbar>
      <Failure text={failure} onDismiss={dismiss} />
      <Failure text={picker.failure} onDismiss={picker.forget} />
      {shown && runner.stale && (
        <Notice
          tone="warn"
          className="mx-2.5 mb-2.5 flex-none"
          action={
            <Button size="small" busy={sending === "run:start"} onClick={run}>
              Restart
            </Button>
          }
        >
          The code changed, but this server doesn't reload by itself: the preview shows the version from before. Restart it to see
          the change.
        </Notice>
      )}
      {problem && <PageProblem error={problem} asking={sending === "run:fix"} onFix={() => void fix()} />}
      {shown ? (
        <LocalPreviewSurface url={shown} run={runner.run} reloads={reloads} since={since} device={device} />
      ) : (
        <div className="flex min-h-0 flex-1">
          {!here ? (
            <Message>Getting the folder ready…</Message>
          ) : busy ? (
            <Progress label={label} since={runner.updatedAt} logs={logs} folder={folder} />
          ) : status === "failed" && error ? (
            <RunFailureView error={error} asking={sending === "run:fix"} onFix={() => void fix()} onRun={run} />
          ) : unavailable ? (
            <Message>{here.project?.reason || "Nothing in this folder to preview yet."}</Message>
          ) : (
            <Message
              sign={<AppWindow />}
              action={
                <Button variant="primary" busy={sending === "run:start"} onClick={run}>
                  <Play /> Run
                </Button>
              }
            >
              The app shows here once Velmo runs it. You can also run it yourself.
            </Message>
          )}
        </div>
      )}
      {here && <RunnerOutput logs={logs} folder={folder} />}
    </div>
  );
}

function Message({ sign, action, children }: { sign?: ReactNode; action?: ReactNode; children: ReactNode }) {
  return (
    <div className="m-auto flex max-w-80 flex-col items-center gap-3 p-6 text-center text-balance text-ink-soft">
      {sign && <span className="ui-tile">{sign}</span>}
      <p className="flex items-center gap-2">{children}</p>
      {action}
    </div>
  );
}
