/** Approval prompts for actions in external services, shown in the chat and elsewhere in the workspace. */
import { useState } from "react";
import type { ActionRecord } from "../../../server-api/index.ts";
import { safeHttpUrl } from "../chat/markdown/safe-http-url.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { addToast, ConfirmDialog, QuestionCard } from "../ui/index.ts";
import { approvalKinds, autoApprovalKey } from "./approval-kinds.ts";

/**
 * Approval prompt for one action: approve, deny, or always approve actions of this kind. The description is shown as plain text, because
 * rendered markdown hides link targets and line breaks.
 */
export function ActionQuestion({ overseer, action }: { overseer: WorkspaceStub; action: ActionRecord }) {
  const { id, gatekeeperId, resourceTitle, resourceUrl, description } = action;
  const { title, actionKind, autoApprovable } = description;
  const [answering, setAnswering] = useState(false);
  const [asking, setAsking] = useState(false);
  // Runs one decision and resolves to whether it succeeded. Failures are caught here and reported
  // in a toast, so the buttons can drop the promise, while the confirmation dialog gets the result
  // through `onConfirm`.
  async function attempt(work: () => PromiseLike<unknown>, failure: string) {
    setAnswering(true);
    try {
      // On success the server updates the action's state, which removes the prompt.
      await work();
      return true;
    } catch (error) {
      console.error(`${failure}:`, error);
      addToast({ title: failure, description: errorMessageOr(error, "Please try again."), variant: "error" });
      // Only a failure resets this. After a success the prompt stays in its answering state until
      // it is removed.
      setAnswering(false);
      return false;
    }
  }
  // An action can be approved permanently only if it has a gatekeeper and a kind and is marked as
  // auto-approvable. Otherwise this is null, which leaves out both the button and the dialog and
  // gives the query null in place of the workspace.
  const kind = gatekeeperId && actionKind && autoApprovable ? { gatekeeperId, actionKind } : null;
  const { value: known } = useQuery(approvalKinds, kind && overseer, workspaceIdOf(overseer));
  // Compares keys, because the loaded rules are different objects from `kind`. Until the list has
  // loaded the result is undefined, so "Always approve" is shown in the meantime.
  const isRule = kind && known?.kinds.some((rule) => rule.alreadyEnabled && autoApprovalKey(rule) === autoApprovalKey(kind));
  return (
    <>
      <QuestionCard
        title={title}
        where={resourceTitle}
        whereUrl={(resourceUrl && safeHttpUrl(resourceUrl)) || undefined}
        agreed={description.description ? [{ kind: "words", text: description.description }] : []}
        answering={answering}
        buttons={[
          { label: "Deny", says: "no", onPress: () => void attempt(() => overseer.rejectAction(id), "Failed to deny action") },
          ...(kind && !isRule
            ? [
                {
                  label: "Always approve",
                  hint: "Always approve this type of action on this connection, without future prompts.",
                  says: "more" as const,
                  // Only opens the confirmation. The rule is set once the person confirms it
                  // there.
                  onPress: () => setAsking(true),
                },
              ]
            : []),
          {
            label: "Approve",
            says: "yes",
            onPress: () => void attempt(() => overseer.approveAction(id), "Failed to approve action"),
          },
        ]}
      />
      {kind && (
        <ConfirmDialog
          open={asking}
          onOpenChange={setAsking}
          title={`Always approve “${kind.actionKind.label}”?`}
          description={
            <>
              Future <strong className="font-medium">{kind.actionKind.label}</strong> actions on{" "}
              <strong className="font-medium">{resourceTitle ?? "this connection"}</strong> will be applied automatically, without
              asking for approval. This action will be applied now too.
            </>
          }
          confirmLabel="Always approve"
          busyLabel="Enabling..."
          onConfirm={() =>
            attempt(async () => {
              // The id of the current action goes along with the rule, so this path makes no
              // separate `approveAction` call. The dialog text tells the person that this action
              // is applied too.
              await overseer.setAutoApprovedActionKind(kind.gatekeeperId, kind.actionKind, id);
              // Reloads the list of kinds so that prompts reading the same query can drop their
              // "Always approve" button. It isn't awaited, so a slow reload doesn't delay the
              // result of the confirmation.
              void approvalKinds.load(overseer, [workspaceIdOf(overseer)]);
            }, "Failed to enable auto-approval")
          }
        />
      )}
    </>
  );
}
