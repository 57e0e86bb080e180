/*
 * Renders the button that opens the side panel, with the panel's state and setter taken from the
 * workbench context. `aria-expanded` can be a constant false, because the button is not rendered
 * while the panel is open.
 */
import type { ReactNode } from "react";
import { Button, keyLabel, PanelRight, Tooltip } from "../../ui/index.ts";
import { SIDE_PANEL_ID, useMaybeWorkbench } from "./workbench.ts";

/** Hidden while the side panel is open, and on pages without one. */
export function OpenSidePanelButton({ icon = <PanelRight /> }: { icon?: ReactNode }) {
  const workbench = useMaybeWorkbench();
  if (!workbench || workbench.open) return null;
  return (
    <Tooltip label={`Open side panel (${keyLabel("Mod+Shift+\\")})`}>
      <Button
        variant="quiet"
        size="small"
        data-square=""
        aria-label="Open side panel"
        aria-expanded={false}
        aria-controls={SIDE_PANEL_ID}
        onClick={() => workbench.setOpen(true)}
      >
        {icon}
      </Button>
    </Tooltip>
  );
}
