import { NamePromptDialog } from "../../foundation/dialogs.tsx";

/** Dialog that asks for the new agent's name. If `create` fails, it must show the error and reject. The dialog then stays open. */
export const NewAgentDialog = ({ create, onClose }: { create: (name: string) => Promise<unknown>; onClose: () => void }) => (
  <NamePromptDialog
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
