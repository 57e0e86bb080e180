import { NameDialog } from "../../foundation/dialogs.tsx";

/** Asks for the new agent's name. `create` tells the person of a failure and rejects: the name then stays. */
export const NewAgentDialog = ({ create, onClose }: { create: (name: string) => Promise<unknown>; onClose: () => void }) => (
  <NameDialog
    title="New agent"
    description="Give it a name. You can change what it does later."
    label="Agent name"
    placeholder="e.g. Research assistant"
    maxLength={80}
    confirmLabel="Create agent"
    save={create}
    onClose={onClose}
  />
);
