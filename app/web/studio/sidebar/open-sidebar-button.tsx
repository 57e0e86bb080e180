/*
 * Renders the button that brings the sidebar back; `aria-expanded` is fixed at false, so it fits
 * just the state in which the sidebar is closed.
 */
import { IconButton, PanelLeft } from "../../ui/index.ts";
import { useStudio } from "../studio-context.tsx";

export function OpenSidebarButton() {
  const { toggleSidebar } = useStudio();
  return (
    <IconButton
      label="Open sidebar"
      shortcut="Mod+\"
      size="small"
      aria-expanded={false}
      aria-controls="sidebar"
      onClick={toggleSidebar}
    >
      <PanelLeft />
    </IconButton>
  );
}
