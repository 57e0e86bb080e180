import { useEffect, useLayoutEffect, useRef, useState } from "react";
import type { PlanItem } from "../../../bridge/records.ts";
import { samePath } from "../../engine/paths.ts";
import { filesVersionOf } from "../../engine/use-local-folder-state.ts";
import { getLocalFilesBridge } from "../../files/files-bridge.ts";
import { LocalFileBrowser } from "../../files/local-file-browser.tsx";
import { useSetting } from "../../foundation/setting.ts";
import { Switch, TabList, TabPanel, Tabs } from "../../ui/index.ts";
import { getActivityBridge } from "../activity-entries.ts";
import type { EditedFile } from "../edited-files.ts";
import { GitMenu } from "../git/git-menu.tsx";
import { type FolderSite, PublishSiteButton } from "../publish/publish-site-button.tsx";
import type { TaskStatus } from "../task-status.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { ActivityFeed } from "./activity/activity-feed.tsx";
import { useActivitySignals } from "./activity-signals.ts";
import { type ActivitySignal, autoSwitchSetting, createTabSwitcher } from "./auto-switch-tab.ts";
import { ChangesPane } from "./changes/changes-pane.tsx";
import { PanelTabButton } from "./panel-tab-button.tsx";
import { type Asked, PANEL_TABS, type TaskPanelTab } from "./panel-tabs.ts";
import { PlanTab } from "./plan-tab.tsx";
import { PreviewTab } from "./preview/preview-tab.tsx";
import { TerminalArea, type TerminalView } from "./terminal-area.tsx";
import { getLocalTerminalBridge } from "./terminal-tabs.tsx";

export type TaskSidePanelProps = {
  /** Id of the task. */
  sessionId: string;
  folder: string;
  workspace: LocalWorkspace;
  /** Changes with each finished edit of the task and with each edit that was undone. */
  refreshKey: number;
  onFilesChanged: () => void;
  site: FolderSite;
  toolChanges: readonly EditedFile[];
  /** Edits since the person's last message. */
  latestToolChanges: readonly EditedFile[];
  workedOnServer: boolean;
  todos: readonly PlanItem[];
  task: TaskStatus;
  /** The agent is working. */
  working: boolean;
  /** The folder was moved or deleted. */
  folderGone: boolean;
  initialTab: TaskPanelTab;
  /** Called with the active tab, also at the first render. */
  onTab: (tab: TaskPanelTab) => void;
  /** Request of the page to show a tab. */
  tabRequest: Asked<{ tab: TaskPanelTab }>;
  /** The activity that opened the panel automatically. Null if the person opened it. */
  openedBy: ActivitySignal | null;
  /** Request of the transcript to show the change of a file. */
  focusChange: Asked<{ path: string }>;
};

const nonce = () => performance.now();
/** Inactive tabs stay mounted and are hidden. */
const HIDDEN = "flex-1 data-[state=inactive]:hidden";

/**
 * Side panel with the results of a task. Switches tabs automatically to follow the agent's work, unless the person has just chosen a tab,
 * looks at a page in the Preview, has pinned the Preview, or has unsaved edits.
 */
export function TaskSidePanel(props: TaskSidePanelProps) {
  const { sessionId, folder, workspace, refreshKey, onFilesChanged, todos, task, working, tabRequest, focusChange, onTab } =
    props;
  const { state } = workspace;
  const [active, setActive] = useState<TaskPanelTab>(props.initialTab);
  const [follow, setFollow] = useSetting(autoSwitchSetting);
  const following = follow === "on";
  const [pinned, setPinned] = useState(false);
  const [dirty, setDirty] = useState(false);
  const [changes, setChanges] = useState(0);
  const [openRequest, setOpenRequest] = useState<Asked<{ path: string }>>(null);
  const [terminals, setTerminals] = useState({
    made: active === "terminal",
    view: "shell" as TerminalView,
    focusedId: null as string | null,
  });
  /** Time when the person last chose a tab. A tab requested by the page counts, too. */
  const chosenAt = useRef(tabRequest && Date.now() - (nonce() - tabRequest.nonce));
  const [follower] = useState(() => createTabSwitcher(props.openedBy));

  const hasActivity = getActivityBridge() !== null;
  const offered: Record<TaskPanelTab, boolean> = {
    preview: true,
    files: getLocalFilesBridge() !== null,
    changes: true,
    terminal: getLocalTerminalBridge() !== null,
    activity: hasActivity,
    tasks: todos.length > 0,
  };

  function show(tab: TaskPanelTab) {
    if (!offered[tab]) return;
    setActive(tab);
    if (tab === "terminal") setTerminals((area) => ({ ...area, made: true }));
  }
  function choose(tab: TaskPanelTab) {
    chosenAt.current = Date.now();
    show(tab);
  }
  function openFile(path: string) {
    setOpenRequest({ path, nonce: nonce() });
    choose("files");
  }

  // Handles each request once. The request that opened the panel is already handled by `initialTab`.
  const answered = useRef(tabRequest?.nonce);
  useEffect(() => {
    if (!tabRequest || tabRequest.nonce === answered.current) return;
    answered.current = tabRequest.nonce;
    choose(tabRequest.tab);
  }, [tabRequest?.nonce]);
  // Layout effect: must run before the list searches the file, which may then switch to Files.
  useLayoutEffect(() => {
    if (focusChange) choose("changes");
  }, [focusChange?.nonce]);

  useActivitySignals({ sessionId, folder, state }, (sign, pageShows) => {
    const now = Date.now();
    const standing = { following, active, pinned, dirty, hasActivity, pageShows, chosenAt: chosenAt.current, now };
    const tab = follower.on(sign, standing);
    if (tab) show(tab);
  });
  useEffect(() => {
    if (!working) follower.requestEnded();
  }, [working, follower]);

  // If the active tab is no longer available, the panel shows the Preview.
  const shown = offered[active] ? active : "preview";
  useEffect(() => {
    if (shown !== active) setActive(shown);
  }, [shown, active]);
  useEffect(() => onTab(shown), [shown, onTab]);

  const git = samePath(state?.folder?.dir, folder) ? state?.git : null;
  return (
    <Tabs
      value={shown}
      onValueChange={(tab) => choose(tab as TaskPanelTab)}
      className="@container flex h-full min-w-0 flex-col bg-ground"
    >
      <header className="flex h-12 flex-none items-center gap-1 border-b border-line px-3">
        <TabList className="min-w-0 flex-1" aria-label="Task panel">
          {PANEL_TABS.filter(({ id }) => offered[id]).map(({ id, label, Icon }) => (
            <PanelTabButton
              key={id}
              tab={id}
              label={label}
              Icon={Icon}
              count={id === "changes" ? changes : undefined}
              working={id === "activity" && working}
              onChoose={() => choose(id)}
            />
          ))}
        </TabList>
        <GitMenu sessionId={sessionId} folder={folder} workspace={workspace} onFilesChanged={onFilesChanged} />
        <PublishSiteButton site={props.site} />
      </header>
      <TabPanel value="preview" className="flex-1">
        <PreviewTab
          folder={folder}
          folderGone={props.folderGone}
          workspace={workspace}
          working={working}
          pin={{ pinned, onChange: setPinned }}
        />
      </TabPanel>
      {offered.files && (
        <TabPanel value="files" forceMount className={HIDDEN}>
          <LocalFileBrowser
            key={folder}
            folder={folder}
            refreshKey={`${refreshKey} ${filesVersionOf(state)}`}
            openRequest={openRequest}
            onDirtyChange={setDirty}
            onShowApp={() => choose("preview")}
          />
        </TabPanel>
      )}
      <TabPanel value="changes" forceMount className={HIDDEN}>
        <ChangesPane
          key={sessionId}
          sessionId={sessionId}
          folder={folder}
          refreshKey={refreshKey}
          working={working}
          focusChange={focusChange}
          revision={state?.changesRevision ?? 0}
          fromTools={props.toolChanges}
          fromTurn={props.latestToolChanges}
          workedOnServer={props.workedOnServer}
          gitRepo={git?.ok ? git.repo : undefined}
          onCount={setChanges}
          onFilesChanged={onFilesChanged}
          onOpenFile={openFile}
        />
      </TabPanel>
      {offered.terminal && terminals.made && (
        <TabPanel value="terminal" forceMount className={HIDDEN}>
          <TerminalArea
            sessionId={sessionId}
            folder={folder}
            visible={shown === "terminal"}
            view={terminals.view}
            onView={(view) => setTerminals((area) => ({ ...area, view }))}
            focusedId={terminals.focusedId}
          />
        </TabPanel>
      )}
      {hasActivity && (
        <TabPanel value="activity" className="flex flex-1 flex-col data-[state=inactive]:hidden">
          <div className="flex flex-none items-center gap-3 border-b border-line px-4 py-2 text-small text-ink-soft">
            <span className="flex-1">Follow the agent: the panel moves to what Velmo is doing.</span>
            <Switch aria-label="Follow the agent" checked={following} onCheckedChange={(on) => setFollow(on ? "on" : "off")} />
          </div>
          <div className="min-h-0 flex-1">
            <ActivityFeed
              sessionId={sessionId}
              folder={folder}
              onOpenFile={(path, changed) => (changed ? choose("changes") : openFile(path))}
              onOpenOutput={(focusedId) => {
                setTerminals({ made: true, view: "agent", focusedId });
                choose("terminal");
              }}
            />
          </div>
        </TabPanel>
      )}
      {offered.tasks && (
        <TabPanel value="tasks" className="flex-1">
          <PlanTab todos={todos} task={task} />
        </TabPanel>
      )}
    </Tabs>
  );
}
