import { formatCredits, planLabel } from "../studio/plan.ts";
import { useStudio } from "../studio/studio-context.tsx";
import { Button, Dialog } from "../ui/index.ts";

/** Why the agent stopped, when the account has nothing left to pay it with. */
export function OutOfTokensDialog({ open, onClose }: { open: boolean; onClose: () => void }) {
  const { billing } = useStudio();
  const plan = billing?.enabled && `${planLabel(billing.plan)}: ${formatCredits(billing.creditsRemaining)} credits left.`;
  return (
    <Dialog
      open={open}
      onOpenChange={onClose}
      size="small"
      title="You've run out of AI tokens"
      description={`${plan ? `${plan} ` : ""}What was said and made stays. The agent goes on once there are tokens again.`}
      footer={
        <Button variant="primary" onClick={onClose}>
          OK
        </Button>
      }
    />
  );
}
