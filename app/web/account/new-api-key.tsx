import { useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { onClearQueries } from "../foundation/query-cache.ts";
import { useTemporaryState } from "../foundation/use-temporary-state.ts";
import { Button, type ButtonProps, CircleAlert } from "../ui/index.ts";

/** Copy button that shows "Copied" for a moment. */
export function CopyPill({ text, label, variant = "quiet" }: { text: string; label: string; variant?: ButtonProps["variant"] }) {
  const [copied, setCopied] = useTemporaryState<boolean>(1_500);
  return (
    <Button
      size="small"
      variant={variant}
      aria-label={copied ? "Copied" : label}
      onClick={async () => setCopied((await copyToClipboard(text)) || null)}
    >
      {copied ? "Copied" : "Copy"}
    </Button>
  );
}

/**
 * New API keys that the person hasn't confirmed as saved. The server never shows a key again, so keys are kept in memory after their page
 * closes.
 */
const unsaved = new Map<string, string>();
const { subscribe, tell } = createListeners();
onClearQueries(() => unsaved.clear());
/** Returns the new key of this kind and its setter. Set null after the person has confirmed that they saved it. */
export function useNewKey(kind: "startup" | "own") {
  const secret = useSyncExternalStore(subscribe, () => unsaved.get(kind));
  function set(next: string | null) {
    if (next) unsaved.set(kind, next);
    else unsaved.delete(kind);
    tell();
  }
  return [secret, set] as const;
}

/** Shows a new API key. This is the only time that it is visible. */
export function NewKey({ secret, onDone }: { secret: string; onDone: () => void }) {
  return (
    <div className="grid justify-items-start gap-3">
      <p role="alert" className="flex items-center gap-2.5 text-warn">
        <CircleAlert />
        <strong>Copy and store this key safely. It will not be shown again.</strong>
      </p>
      <div className="flex w-full items-center justify-between gap-3 rounded-control bg-sunken py-2.5 pr-2.5 pl-4">
        <code className="break-all select-all">{secret}</code>
        <CopyPill text={secret} label="Copy key" variant="primary" />
      </div>
      <Button onClick={onDone}>I've saved my key</Button>
    </div>
  );
}
