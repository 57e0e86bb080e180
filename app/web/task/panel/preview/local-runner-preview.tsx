/*
 * Derives what the Preview panel shows from the latest workspace state: a toolbar, notices, and
 * below them either the running page or a message, progress or failure view in its place. Status,
 * address and device are worked out anew on each render, so local state only covers the output
 * toggle and a pending element pick. Buttons send actions through `send` or `tell`, and the result
 * comes back as new workspace state. State of another folder is dropped first, so the rest of the
 * component can trust `here` to belong to this task.
 */
import { useNavigate } from "@tanstack/react-router";
import { type ReactNode, useCallback, useEffect, useState } from "react";
import { isPageServed } from "../../../../bridge/is-page-served.ts";
import type { PreviewDevice, RunnerSnapshot, RunStatus, WorkspaceAction } from "../../../../bridge/records.ts";
import { getLocalBridge } from "../../../engine/engine-client.ts";
import { samePath } from "../../../engine/paths.ts";
import { useMaybeWorkbench } from "../../../studio/workbench/workbench.ts";
import {
  AppWindow,
  Button,
  CircleAlert,
  Ellipsis,
  ExternalLink,
  Globe,
  List,
  Menu,
  MenuItem,
  MenuSeparator,
  Monitor,
  MousePointerClick,
  Notice,
  Pin,
  Play,
  RefreshCw,
  RotateCcw,
  SegmentedControl,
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
import { Failure, PickButton, type Pinning, pinName, ToolButton, Toolbar } from "./toolbar.tsx";
import { UnresolvedChecks } from "./unresolved-checks.tsx";
import { useElementPicker } from "./use-element-picker.ts";
import { useRunnerActions } from "./use-runner-actions.ts";

/**
 * Fallback texts for the toolbar and the progress view. A problem on a served page, the runner's
 * own phase text and "Still running" take precedence over them.
 */
export const RUNNER_STATUS_LABELS: Readonly<Record<RunStatus, string>> = {
  idle: "Not running",
  installing: "Installing…",
  starting: "Starting…",
  verifying: "Checking the page…",
  running: "Running",
  failed: "Not running",
  stopped: "Stopped",
};

const DEVICES: readonly { value: PreviewDevice; name: string; label: ReactNode }[] = [
  { value: "desktop", name: "Desktop size", label: <Monitor /> },
  { value: "tablet", name: "Tablet size", label: <Tablet /> },
  { value: "mobile", name: "Mobile size", label: <Smartphone /> },
];
/**
 * Statuses of a start that is under way. Run and Restart are withheld during them, so a second
 * start can't be requested from here.
 */
const BUSY: readonly RunStatus[] = ["installing", "starting", "verifying"];

/**
 * Input of the panel. `PreviewTab` takes the same props, but passes only `pin` on when it shows a
 * live site.
 */
export type LocalPreviewProps = {
  /**
   * The task's folder. It decides which workspace state and which output lines are used.
   */
  folder: string;
  /** The folder was moved or deleted. */
  folderGone: boolean;
  workspace: LocalWorkspace;
  /**
   * While true, a static site isn't started automatically, and a served page is labelled "Running"
   * instead of "Still running".
   */
  working: boolean;
  pin: Pinning;
};

/** Preview of the project in the task's folder: status, buttons and the running app. */
export function LocalRunnerPreview({ folder, folderGone, workspace, working, pin }: LocalPreviewProps) {
  // `reloads` and `since` are only passed on to the page surface, which compares them with the
  // last reload request it followed.
  const { state, logs, reloads, since, act } = workspace;
  // The window may still show the folder of another task.
  const here = !folderGone && samePath(state?.folder?.dir, folder) ? state : null;
  // Without matching state this is an empty object, so the defaults below apply: status "idle", no
  // address and no error.
  const runner: Partial<RunnerSnapshot> = here?.runner ?? {};
  const { status = "idle", url, error } = runner;
  const device = here?.device ?? "desktop";
  const busy = BUSY.includes(status);
  // An address alone isn't enough: `isPageServed` also weighs the status and the error. A page can
  // therefore stay visible during a busy or failed status.
  const shown = url && isPageServed({ status, url, error }) ? url : null;
  // A failure with the page still served becomes a notice above the page. Without a page, the same
  // error fills the page area instead.
  const problem = shown && status === "failed" ? error : undefined;
  // Compared with false on purpose: while the project is unknown the value is undefined, and Run
  // stays possible.
  const unavailable = here?.project?.previewable === false;
  // The first match wins. With status "starting" and no page, a phase text is shown if there is
  // one, otherwise "Starting…". With status "running" and a page, the text is "Still running", or
  // "Running" while `working` is true.
  const label = problem
    ? "Running, with problems"
    : (busy && runner.phase) || (shown && !working ? "Still running" : RUNNER_STATUS_LABELS[status]);

  // `here` is checked first, so nothing is started while the window still holds another folder's
  // state.
  const canRun = here !== null && !busy && !unavailable;
  /** Nothing has run yet, so the Run button is in the middle of the page area. */
  const isEmpty = !shown && !busy && !(status === "failed" && error);

  const navigate = useNavigate();
  // Undefined without a workbench, which removes "Open in browser panel" from the menu.
  const openPage = useMaybeWorkbench()?.openPage;
  const picker = useElementPicker();
  // Taken out of `picker` because that object is new on each render while `start` stays the same.
  // `startPick` thus keeps its identity, and the effect in the surface that calls it doesn't run
  // again on each render.
  const { start } = picker;
  // True from choosing "Select element" until the page is visible again. During that time the
  // surface gets `startPick` as its `onceInSight` callback.
  const [picks, setPicks] = useState(false);
  const [showsOutput, setShowsOutput] = useState(false);
  const { send, sending, failure, dismiss } = useRunnerActions(act, `${url} ${folder}`);
  // Shared by three kinds of start: the normal one with no options, `plain` for the automatic
  // start, and `asInstalled` for "Run it anyway".
  const runAs = (how: { plain?: true; asInstalled?: true }) =>
    void send({ type: "run:start", ...how }, "The app could not be started.");
  // Takes no parameter, so it can be used as a click handler. With `runAs` itself as the handler,
  // the click event would be spread into the action.
  const run = () => runAs({});
  // A static site needs no server and is shown immediately, unless the person stopped it.
  const showsAtOnce = canRun && !working && status === "idle" && here.project?.runs.length === 0;
  // Depends on the boolean alone, so a start is sent when the condition becomes true and not on
  // each render. A stopped site has status "stopped", not "idle", and stays stopped. An unknown
  // project doesn't count as static, since its run count is undefined, not 0.
  useEffect(() => {
    if (showsAtOnce) runAs({ plain: true });
  }, [showsAtOnce]);
  const stop = () => void send({ type: "run:stop" }, "The app could not be stopped.");
  // Names the folder in the action. The toolbar button ignores clicks while this same action is
  // being sent.
  const openOutside = () =>
    void send({ type: "run:open-external", dir: folder }, "The page could not be opened in your browser.");
  // Moves to the session named in the answer. Without an answer, or with one that isn't ok, the
  // person stays on the Preview.
  async function fix() {
    const answer = await send({ type: "run:fix" }, "Velmo could not be asked to fix it.");
    if (answer?.ok) await navigate({ to: "/local/$id", params: { id: answer.sessionId } });
  }
  /** Starts the picker after the menu has closed, because the menu covers the page. */
  const startPick = useCallback(() => {
    // Clears the callback before starting. If it stayed set, closing the next menu over the page
    // would start the picker again.
    setPicks(false);
    void start();
  }, [start]);
  /** Sends an action without waiting for its response. The next state event shows the result. */
  const tell = (action: WorkspaceAction) => void act(action).catch(() => {});
  // Reloads the page directly through the bridge and separately asks the workspace to check it.
  // The check isn't awaited, and its failure isn't reported here.
  function reload() {
    getLocalBridge()?.reloadPreview(true);
    tell({ type: "run:check" });
  }

  // With a page, Stop and Restart are in the menu; without one, Stop and Run are toolbar buttons.
  // The toolbar's Run is left out when `isEmpty`, because the page area then has its own or can't
  // run. Without a page, the first matching case fills the area: no state for this folder, busy,
  // failed with an error, not previewable, and finally the Run button.
  return (
    <div className="flex h-full flex-col">
      <Toolbar>
        <span role="status" className="flex min-w-0 flex-1 items-center gap-2 pl-2.5 text-ink-soft">
          {busy && <Spinner />}
          {status === "failed" && <CircleAlert className={`flex-none ${problem ? "text-warn" : "text-bad"}`} />}
          {shown && !busy && !problem && <span className="size-1.5 flex-none rounded-full bg-good" />}
          <span className="truncate">{label}</span>
        </span>
        {shown && (
          <>
            <SegmentedControl
              label="Size"
              className="mr-2 [&_label]:px-2"
              value={device}
              options={DEVICES}
              onChange={(device) => tell({ type: "preview:device", device })}
            />
            {picker.picking && <PickButton picker={picker} />}
            <ToolButton label="Reload" onClick={reload}>
              <RefreshCw />
            </ToolButton>
            <ToolButton label="Open in browser" onClick={() => sending !== "run:open-external" && openOutside()}>
              <ExternalLink />
            </ToolButton>
          </>
        )}
        {busy && !shown && (
          <ToolButton label="Stop" disabled={sending === "run:stop"} onClick={stop}>
            <Square />
          </ToolButton>
        )}
        {canRun && !shown && !isEmpty && (
          <ToolButton label="Run" disabled={sending === "run:start"} onClick={run}>
            <Play />
          </ToolButton>
        )}
        {here && (
          <Menu
            align="end"
            trigger={
              <ToolButton label="More for the Preview">
                <Ellipsis />
              </ToolButton>
            }
          >
            {shown && (
              <>
                {picker.available && !picker.picking && (
                  <MenuItem icon={<MousePointerClick />} onSelect={() => setPicks(true)}>
                    Select element
                  </MenuItem>
                )}
                {openPage && (
                  <MenuItem icon={<Globe />} onSelect={() => openPage(shown)}>
                    Open in browser panel
                  </MenuItem>
                )}
                <MenuSeparator />
                {canRun && (
                  <MenuItem icon={<RotateCcw />} onSelect={run}>
                    Restart
                  </MenuItem>
                )}
                <MenuItem icon={<Square />} onSelect={stop}>
                  Stop
                </MenuItem>
              </>
            )}
            <MenuItem icon={<List />} onSelect={() => setShowsOutput(!showsOutput)}>
              {showsOutput ? "Hide output" : "Show output"}
            </MenuItem>
            <MenuSeparator />
            <MenuItem icon={<Pin />} onSelect={() => pin.onChange(!pin.pinned)}>
              {pinName(pin.pinned)}
            </MenuItem>
          </Menu>
        )}
      </Toolbar>
      <Failure text={failure} onDismiss={dismiss} />
      <Failure text={picker.failure} onDismiss={picker.forget} />
      {shown && runner.stale && (
        <Notice
          tone="warn"
          className="mx-3 mb-3 flex-none"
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
      {shown && !busy && runner.verification && <UnresolvedChecks check={runner.verification} />}
      {shown ? (
        <LocalPreviewSurface
          url={shown}
          run={runner.run}
          reloads={reloads}
          since={since}
          device={device}
          onceInSight={picks ? startPick : null}
        />
      ) : (
        <div className="flex min-h-0 flex-1">
          {!here ? (
            <Message>{folderGone ? "The app shows here once the folder is found." : "Getting the folder ready…"}</Message>
          ) : busy ? (
            <Progress label={label} since={runner.updatedAt} logs={logs} folder={folder} />
          ) : status === "failed" && error ? (
            <RunFailureView
              error={error}
              asking={sending === "run:fix"}
              onFix={() => void fix()}
              onRun={run}
              onRunAnyway={() => runAs({ asInstalled: true })}
            />
          ) : unavailable ? (
            <Message>{here.project?.reason || "Nothing to preview here."}</Message>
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
      {here && showsOutput && <RunnerOutput logs={logs} folder={folder} onHide={() => setShowsOutput(false)} />}
    </div>
  );
}

/**
 * Centred text for the empty page area, with an optional icon above and a button below. It scrolls
 * by itself when the panel is too low for it.
 */
function Message({ sign, action, children }: { sign?: ReactNode; action?: ReactNode; children: ReactNode }) {
  return (
    <div className="m-auto flex max-h-full max-w-80 flex-col items-center gap-3 overflow-y-auto p-6 text-center text-balance text-ink-soft">
      {sign && <span className="ui-tile">{sign}</span>}
      <p className="flex items-center gap-2">{children}</p>
      {action}
    </div>
  );
}
