import type { ReactNode } from "react";
import { Button, type ButtonProps, ChevronDown, Tooltip } from "../../ui/index.ts";

type ChipProps = Omit<ButtonProps, "variant" | "size" | "children"> & {
  icon: ReactNode;
  label: string;
  /** Something was chosen here. */
  active?: boolean;
  tooltip?: string;
};
/** One of the choices that stand above the message box: it opens a menu. */
export function TrayChip({ icon, label, active, tooltip, className = "", ...props }: ChipProps) {
  return (
    // Always around it: a button that is made anew while its menu is open loses the keyboard.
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
