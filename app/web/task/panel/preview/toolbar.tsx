import type { ReactNode } from "react";
import { IconButton, type IconButtonProps, MousePointerClick, Notice, X } from "../../../ui/index.ts";
import type { ElementPicker } from "./use-element-picker.ts";

export function Toolbar({ children }: { children: ReactNode }) {
  return (
    <div role="toolbar" aria-label="Preview" className="flex h-11 flex-none items-center gap-0.5 px-2.5">
      {children}
    </div>
  );
}

export const ToolButton = (props: IconButtonProps) => <IconButton size="small" {...props} />;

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

/** What went wrong, until the person has read it. */
export function Failure({ text, onDismiss }: { text: string | null; onDismiss: () => void }) {
  if (!text) return null;
  return (
    <Notice
      tone="bad"
      className="mx-2.5 mb-2.5 flex-none"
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
