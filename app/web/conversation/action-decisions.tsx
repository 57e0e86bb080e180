/** Acts on outside services that wait for a person's word, wherever they are shown. */
import { useState } from "react";
import type { ActionRecord } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast, Button, ConfirmDialog } from "../ui/index.ts";

/** Approve, deny, or approve the kind for all times. The server's word changes what is shown. */
export function ActionDecision({ overseer, action }: { overseer: WorkspaceStub; action: ActionRecord }) {
  const { id, gatekeeperId, resourceTitle, description } = action;
  const { actionKind, autoApprovable, awaitDecision } = description;
  const [busy, setBusy] = useState(false);
  const [asking, setAsking] = useState(false);
  async function attempt(work: () => PromiseLike<unknown>, failure: string) {
    setBusy(true);
    try {
      await work();
      return true;
    } catch (error) {
      console.error(`${failure}:`, error);
      addToast({ title: failure, description: errorMessageOr(error, "Please try again."), variant: "error" });
      return false;
    } finally {
      setBusy(false);
    }
  }
  return (
    <div className="flex flex-wrap items-center justify-end gap-2">
      {gatekeeperId && actionKind && autoApprovable && (
        <>
          <Button
            size="small"
            variant="quiet"
            className="mr-auto"
            title="Always approve this type of action on this connection, without future prompts."
            disabled={busy}
            onClick={() => setAsking(true)}
          >
            Always approve
          </Button>
          <ConfirmDialog
            open={asking}
            onOpenChange={setAsking}
            title={`Always approve “${actionKind.label}”?`}
            description={
              <>
                Future <strong className="font-medium">{actionKind.label}</strong> actions on{" "}
                <strong className="font-medium">{resourceTitle ?? "this connection"}</strong> will be applied automatically,
                without asking for approval. This action will be applied now too.
              </>
            }
            confirmLabel="Always approve"
            onConfirm={async () => {
              const set = () => overseer.setAutoApprovedActionKind(gatekeeperId, actionKind, id);
              if (await attempt(set, "Failed to enable auto-approval")) setAsking(false);
            }}
          />
        </>
      )}
      <Button size="small" disabled={busy} onClick={() => void attempt(() => overseer.rejectAction(id), "Failed to deny action")}>
        Deny
      </Button>
      <Button
        size="small"
        variant={awaitDecision ? "primary" : "secondary"}
        disabled={busy}
        onClick={() => void attempt(() => overseer.approveAction(id), "Failed to approve action")}
      >
        Approve
      </Button>
    </div>
  );
}
