import type { ReactNode } from "react";
import { Button, type ButtonProps, ChevronDown, Tooltip } from "../../ui/index.ts";

type ChipProps = Omit<ButtonProps, "variant" | "size" | "children"> & {
  icon: ReactNode;
  label: string;
  /** A value other than the default is selected. */
  active?: boolean;
  tooltip?: string;
};
/** Small button above the message box that opens a menu. */
export function TrayChip({ icon, label, active, tooltip, className = "", ...props }: ChipProps) {
  return (
    // Always rendered, even without a label: adding or removing the wrapper would remount the button, which would lose the focus while its
    // menu is open.
    <Tooltip label={tooltip}>
      <Button
        {...props}
        variant="quiet"
        size="small"
        className={`gap-1.5 px-2.5 ${active ? "bg-tint text-ink" : ""} ${className}`}
      >
        {icon}
        <span className="max-w-40 truncate">{label}</span>
        <ChevronDown className="size-3.5 text-ink-faint" />
      </Button>
    </Tooltip>
  );
}
