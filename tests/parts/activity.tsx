/** The Activity panel of a workspace whose server first rejects requests for events and offers. */
import { createRoot } from "react-dom/client";
import type { WorkspaceStub } from "../../app/web/foundation/open-workspace.ts";
import { UiProvider } from "../../app/web/ui/index.ts";
import { ActivityPanel, useAgentActions } from "../../app/web/workspace/activity-panel.tsx";

/**
 * Counts calls to subscribeToActions, so that only the first one fails.
 */
let tries = 0;
/** Methods that the server rejects until the test calls `goWell`. */
const refused = new Set(["offers", "rule"]);
// goWell("offers") takes one name out of the set, so later calls of listPreApprovableActions
// succeed while "rule" is still rejected. Each name needs its own call.
Object.assign(globalThis, { goWell: (what: string) => refused.delete(what) });
function refuse(what: string) {
  if (refused.has(what)) throw new Error("Something went wrong on the server. Try again.");
}
const actionKind = { tag: "write", label: "Write a document" };
const rules: { gatekeeperId: string; actionKind: typeof actionKind }[] = [];
const waiting = ["Write the recipe", "Write the prices"].map((title, id) => ({
  id,
  type: "action",
  state: "pending",
  gatekeeperId: "drive",
  resourceTitle: "Recipes",
  createdAt: new Date(),
  description: { title, actionKind, autoApprovable: true },
}));
const overseer = {
  async listPreApprovableActions() {
    refuse("offers");
    // Derived from `rules`, so the offer reads as not enabled until setAutoApprovedActionKind has
    // stored a rule.
    return [{ gatekeeperId: "drive", actionKind, resourceTitle: "Recipes", alreadyEnabled: rules.length > 0 }];
  },
  // Returns a copy, so a rule pushed later doesn't change a list that the caller already holds.
  listAutoApprovedActionKinds: async () => [...rules],
  async setAutoApprovedActionKind(gatekeeperId: string) {
    refuse("rule");
    rules.push({ gatekeeperId, actionKind });
  },
  async subscribeToActions(listener: { entry: (action: unknown) => void; ready: () => void }) {
    // The test runs before the increment: the first call sees 0 and throws, the second sees 1 and
    // goes on.
    if (tries++ === 0) throw new Error("Something went wrong on the server. Try again.");
    // The two waiting actions arrive before `ready`, and all of it before the promise of the
    // subscription resolves.
    for (const action of waiting) listener.entry(action);
    listener.ready();
    return { [Symbol.dispose]() {} };
  },
} as unknown as WorkspaceStub;

const Shown = () => <ActivityPanel overseer={overseer} activity={useAgentActions(overseer)} onClose={() => {}} />;
document.body.replaceChildren();
createRoot(document.body.appendChild(document.createElement("div"))).render(
  <UiProvider>
    <Shown />
  </UiProvider>,
);
