/** The Activity panel over a workspace whose server refuses at first to tell what happened. */
import { createRoot } from "react-dom/client";
import type { WorkspaceStub } from "../../app/web/foundation/open-workspace.ts";
import { UiProvider } from "../../app/web/ui/index.ts";
import { ActivityPanel, useActivity } from "../../app/web/workspace/activity-panel.tsx";

let tries = 0;
const overseer = {
  async subscribeToActions(listener: { ready: () => void }) {
    if (tries++ === 0) throw new Error("Something went wrong on the server. Try again.");
    listener.ready();
    return { [Symbol.dispose]() {} };
  },
} as unknown as WorkspaceStub;

const Shown = () => <ActivityPanel overseer={overseer} activity={useActivity(overseer)} onClose={() => {}} />;
document.body.replaceChildren();
createRoot(document.body.appendChild(document.createElement("div"))).render(
  <UiProvider>
    <Shown />
  </UiProvider>,
);
