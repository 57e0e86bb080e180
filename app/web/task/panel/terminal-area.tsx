/*
 * Switches between the folder's shells and the agent's output. The caller holds `view`, so a
 * choice comes back through `onView` as a new prop. The shells stay mounted and are only hidden
 * while the agent's output shows, whereas that output is mounted just when it is shown.
 */
import { SegmentedControl } from "../../ui/index.ts";
import { getActivityBridge } from "../activity-entries.ts";
import { AgentOutputView } from "./activity/agent-output.tsx";
import { TerminalTabs } from "./terminal-tabs.tsx";

export type TerminalView = "shell" | "agent";

/** The person's shells and the output of the agent's commands. */
export function TerminalArea({
  sessionId,
  folder,
  visible,
  view,
  onView,
  focusedId,
}: {
  sessionId: string;
  folder: string;
  visible: boolean;
  view: TerminalView;
  onView: (view: TerminalView) => void;
  focusedId: string | null;
}) {
  const hasActivity = getActivityBridge() !== null;
  // Without the activity bridge there is no control to switch views, so a `view` of "agent" must
  // not hide the shells with no way back.
  const shown = hasActivity ? view : "shell";
  return (
    <div className="flex h-full flex-col">
      {hasActivity && (
        <div className="flex h-10 flex-none items-center gap-2 border-b border-line px-3">
          <SegmentedControl
            label="Terminal view"
            value={view}
            options={[
              { value: "shell", label: "Shell" },
              { value: "agent", label: "Agent output" },
            ]}
            onChange={onView}
          />
          {view === "agent" && <span className="text-small text-ink-faint">read-only</span>}
        </div>
      )}
      <div className="min-h-0 flex-1" hidden={shown !== "shell"}>
        <TerminalTabs key={folder} folder={folder} visible={visible && shown === "shell"} />
      </div>
      {shown === "agent" && (
        <div className="min-h-0 flex-1">
          <AgentOutputView sessionId={sessionId} focusedId={focusedId} />
        </div>
      )}
    </div>
  );
}
