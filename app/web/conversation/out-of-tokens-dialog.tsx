/*
 * Explains in a dialog that the agent stopped for lack of AI tokens, and offers to let it go on.
 * The billing answer is requested again at each opening, so that credits added in the meantime
 * count. Title and description depend on that balance, but the button to go on works in either
 * case: it closes the dialog, then calls the caller's retry.
 */
import { useEffect } from "react";
import { useAnswer } from "../foundation/answers.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { formatCredits, planLabel } from "../studio/plan.ts";
import { billingStatus } from "../studio/studio-context.tsx";
import { Button, Dialog } from "../ui/index.ts";

/** Why the agent stopped, when the account has nothing left to pay it with, and the way on once it has. */
export function OutOfTokensDialog({ open, onClose, onRetry }: { open: boolean; onClose: () => void; onRetry: () => void }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value: billing, loading, reload } = useAnswer(billingStatus, authenticatedApi);
  useEffect(() => {
    if (open) reload();
  }, [open, reload]);
  // Null while the answer loads or if billing is off. Then no balance is named and `isOver` stays
  // false.
  const plan = !loading && billing?.enabled ? billing : null;
  const left = plan ? `${planLabel(plan.plan)}: ${formatCredits(plan.creditsRemaining)} credits left. ` : "";
  const isOver = plan !== null && plan.creditsRemaining > 0;
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      size="small"
      title={isOver ? "The AI tokens had run out" : "You've run out of AI tokens"}
      description={`${left}What was said and made stays. ${isOver ? "The agent can go on now." : "Once there are tokens again, have the agent go on."}`}
      footer={
        <>
          <Button onClick={onClose}>OK</Button>
          <Button
            variant="primary"
            onClick={() => {
              onClose();
              onRetry();
            }}
          >
            Go on
          </Button>
        </>
      }
    />
  );
}
