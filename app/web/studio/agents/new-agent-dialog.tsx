import { type FormEvent, useId, useState } from "react";
import { Button, Dialog, TextInput } from "../../ui/index.ts";

/** Asks for the new agent's name. `create` tells the person of a failure and rejects: the name then stays. */
export function NewAgentDialog({ create, onClose }: { create: (name: string) => Promise<unknown>; onClose: () => void }) {
  const [text, setText] = useState("");
  const [busy, setBusy] = useState(false);
  const form = useId();
  const name = text.trim();
  async function submit(event: FormEvent) {
    event.preventDefault();
    if (!name || busy) return;
    setBusy(true);
    await create(name).then(onClose, () => setBusy(false));
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      size="small"
      title="New agent"
      description="Give it a name. You can change what it does later."
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" type="submit" form={form} busy={busy} disabled={!name}>
            Create agent
          </Button>
        </>
      }
    >
      <form id={form} onSubmit={(event) => void submit(event)}>
        <TextInput
          autoFocus
          aria-label="Agent name"
          placeholder="e.g. Research assistant"
          maxLength={80}
          autoComplete="off"
          value={text}
          onChange={(event) => setText(event.target.value)}
        />
      </form>
    </Dialog>
  );
}
