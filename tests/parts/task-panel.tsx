/** A task's side panel, without the page around it. */

import { useState } from "react";
import { createRoot } from "react-dom/client";
import { collectEditedFiles } from "../../app/web/task/edited-files.ts";
import type { Asked, TaskPanelTab } from "../../app/web/task/panel/panel-tabs.ts";
import { TaskSidePanel } from "../../app/web/task/panel/task-side-panel.tsx";
import { deriveTaskStatus } from "../../app/web/task/task-status.ts";
import { useLocalTask } from "../../app/web/task/use-local-task.ts";
import { useLocalWorkspace } from "../../app/web/task/use-local-workspace.ts";
import { UiProvider } from "../../app/web/ui/index.ts";

type Shown = { sessionId: string; folder: string; initialTab?: TaskPanelTab; focusChange?: Asked<{ path: string }> };
export type Part = { show: (shown: Shown | null) => void };

/**
 * `show` has no effect until Shown has rendered and put its state setter here.
 */
const part: Part = { show: () => {} };
Object.assign(globalThis, { part });

function Shown() {
  const [shown, setShown] = useState<Shown | null>(null);
  part.show = setShown;
  // show(null) removes the panel. Another session id changes the key and mounts a new panel, while
  // the same id with other props updates the existing one, for example with a new `focusChange`.
  return shown && <Panel key={shown.sessionId} {...shown} />;
}

function Panel({ sessionId, folder, initialTab, focusChange = null }: Shown) {
  const { chat } = useLocalTask(sessionId);
  const workspace = useLocalWorkspace();
  const toolChanges = collectEditedFiles(chat.messages);
  // `refreshKey` is the total number of patches: two files with 2 and 1 patches give 3, and a
  // further edit to either gives 4. `initialTab` is passed only when it is set, so the property is
  // otherwise absent instead of undefined.
  return (
    <TaskSidePanel
      {...{ sessionId, folder, workspace, toolChanges, focusChange }}
      {...(initialTab && { initialTab })}
      refreshKey={toolChanges.reduce((edits, { patches }) => edits + patches.length, 0)}
      todos={workspace.state?.session?.todos ?? []}
      task={deriveTaskStatus(chat)}
      working={chat.status !== "idle"}
      tabRequest={null}
    />
  );
}

const place = document.createElement("div");
// The panel sits at the right edge, 485px wide unless the page sets `--panel`.
place.style.cssText = "position: fixed; inset: 0 0 0 auto; width: var(--panel, 485px); z-index: 500; background: var(--ground)";
document.body.append(place);
createRoot(place).render(
  <UiProvider>
    <Shown />
  </UiProvider>,
);
