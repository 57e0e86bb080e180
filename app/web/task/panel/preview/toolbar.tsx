/*
 * Shared parts of the Preview toolbars: the bar, its small buttons, the pin and pick controls, and
 * the error notice below it. They keep no state; values and callbacks come from the caller.
 */
import type { ReactNode } from "react";
import { IconButton, type IconButtonProps, MousePointerClick, Notice, Pin, X } from "../../../ui/index.ts";
import type { ElementPicker } from "./use-element-picker.ts";

export function Toolbar({ children }: { children: ReactNode }) {
  return (
    <div role="toolbar" aria-label="Preview" className="flex h-12 flex-none items-center gap-0.5 px-3">
      {children}
    </div>
  );
}

/**
 * The props come after `size`, so a caller can still choose another size.
 */
export const ToolButton = (props: IconButtonProps) => <IconButton size="small" {...props} />;

/**
 * Toggles between starting and cancelling a pick. Renders nothing without a picker bridge.
 */
export function PickButton({ picker }: { picker: ElementPicker }) {
  if (!picker.available) return null;
  return (
    <ToolButton
      label={picker.picking ? "Cancel selecting" : "Select element"}
      aria-pressed={picker.picking}
      onClick={picker.picking ? picker.cancel : picker.start}
    >
      <MousePointerClick />
    </ToolButton>
  );
}

/** `pinned`: the panel stays on the Preview while the agent works. */
export type Pinning = { pinned: boolean; onChange: (pinned: boolean) => void };
/**
 * Names what a click will do, not the current state.
 */
export const pinName = (pinned: boolean) => (pinned ? "Unpin Preview" : "Keep the panel on Preview");

/**
 * The label also explains the effect, while `aria-label` stays short because `aria-pressed`
 * already tells the state.
 */
export function PinButton({ pinned, onChange }: Pinning) {
  const name = pinName(pinned);
  const more = pinned ? ": the panel may follow the agent again" : " while the agent works";
  return (
    <ToolButton label={name + more} aria-label={name} aria-pressed={pinned} onClick={() => onChange(!pinned)}>
      <Pin className={pinned ? "fill-current" : ""} />
    </ToolButton>
  );
}

/** Error message with a button to dismiss it. */
export function Failure({ text, onDismiss }: { text: string | null; onDismiss: () => void }) {
  // Null or empty text renders nothing, so callers can include this without a check.
  if (!text) return null;
  return (
    <Notice
      tone="bad"
      className="mx-3 mb-3 flex-none"
      action={
        <ToolButton label="Dismiss" onClick={onDismiss}>
          <X />
        </ToolButton>
      }
    >
      {text}
    </Notice>
  );
}
