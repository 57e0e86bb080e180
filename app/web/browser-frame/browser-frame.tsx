/*
 * Lays out the signed-in pages beside a sidebar and mounts the providers, dialogs and command
 * palette that they share. The sidebar's form follows from three things: the stored setting, the
 * width of the window, and the path, which can swap in the agent channels. On small screens, or
 * when the window is too narrow for the expanded sidebar, a drawer shows it over the page. The
 * palette opens through a window event or, outside editors, through a keyboard shortcut.
 */
import { useRouterState } from "@tanstack/react-router";
import { type ReactNode, useEffect, useState } from "react";
import { AnnouncementBanner } from "../foundation/announcement-banner.tsx";
import { isAgentSurfacePath } from "../foundation/desktop.ts";
import { StudioDialogHost } from "../foundation/dialogs.tsx";
import { useServerConfig } from "../foundation/server-config.tsx";
import { defineSetting, oneOf, useSetting } from "../foundation/setting.ts";
import { CommandPalette } from "../studio/palette/command-palette.tsx";
import { OPEN_COMMAND_PALETTE_EVENT } from "../studio/palette/command-palette-event.ts";
import { usePageWidth, useWindowWidth } from "../studio/panel-layout.ts";
import { StudioProvider } from "../studio/studio-context.tsx";
import { SidebarWorkspacesProvider } from "../studio/workspaces.tsx";
import { Drawer, IconButton, List } from "../ui/index.ts";
import { AgentChannelsSidebar } from "./agent-channels-sidebar.tsx";
import { PrimarySidebar, SIDEBAR_WIDTH } from "./primary-sidebar.tsx";
import "../studio/studio.css";

const collapsedSetting = defineSetting("brimlos:sidebar-collapsed", oneOf("0", "1"));

/**
 * The frame (sidebar, header, command palette) around signed-in pages in a browser. `editor` marks pages that use the full width and have
 * their own keyboard shortcuts.
 */
export function BrowserFrame({ editor, children }: { editor: boolean; children: ReactNode }) {
  const [collapsed, storeCollapsed] = useSetting(collapsedSetting);
  // Anything other than "1" counts as expanded, including a setting without a value.
  const isCollapsed = collapsed === "1";
  const toggle = () => storeCollapsed(isCollapsed ? "0" : "1");
  const path = useRouterState({ select: ({ location }) => location.pathname });
  // Holds the path at which the drawer was opened instead of a flag; the drawer shows while this
  // equals the current path.
  const [drawerAt, setDrawerAt] = useState<string | null>(null);
  const closeDrawer = () => setDrawerAt(null);
  /** In a narrow window the expanded sidebar overlays the page. */
  const folds = useWindowWidth() < usePageWidth() + SIDEBAR_WIDTH;
  const [paletteOpen, setPaletteOpen] = useState(false);
  // The window event just opens the palette, while the shortcut also closes it. In an editor the
  // key listener isn't added, which leaves the combination to the page; removing it anyway in the
  // cleanup has no effect.
  useEffect(() => {
    const open = () => setPaletteOpen(true);
    const press = (event: KeyboardEvent) => {
      // Lowercasing accepts the "K" that Shift or Caps Lock produces.
      if (!(event.metaKey || event.ctrlKey) || event.key.toLowerCase() !== "k") return;
      // Keeps the browser from acting on the same combination, such as by focusing its search
      // field.
      event.preventDefault();
      setPaletteOpen((shown) => !shown);
    };
    window.addEventListener(OPEN_COMMAND_PALETTE_EVENT, open);
    if (!editor) document.addEventListener("keydown", press);
    return () => {
      window.removeEventListener(OPEN_COMMAND_PALETTE_EVENT, open);
      document.removeEventListener("keydown", press);
    };
  }, [editor]);
  // On wide screens the header is shown only for an announcement.
  const announcement = useServerConfig()?.announcement?.trim();
  // Trimming makes an announcement of nothing but spaces count as none. The class hides the header
  // from the `md` width upwards only; below that it must stay, since it holds the menu button.
  const headHidden = !announcement || path === "/" || path === "/agent" ? "md:hidden" : "";
  // Used for the fixed sidebar and for the drawer. While the window is too narrow, the fixed one
  // is folded whatever the setting says, and its toggle opens the drawer without changing the
  // setting. With a page width of 900, for example, that applies below 900 + 260 = 1160 pixels.
  // The channels sidebar takes neither argument, so it doesn't fold.
  const sidebarWith = (folded: boolean, onToggle: () => void) =>
    !editor && isAgentSurfacePath(path) ? <AgentChannelsSidebar /> : <PrimarySidebar collapsed={folded} onToggle={onToggle} />;
  return (
    <StudioProvider>
      <SidebarWorkspacesProvider>
        <div className="flex h-full">
          <div className="hidden md:block">{sidebarWith(isCollapsed || folds, folds ? () => setDrawerAt(path) : toggle)}</div>
          <div className="flex min-w-0 flex-1 flex-col">
            {!editor && (
              <header className={`relative flex h-14 flex-none items-center px-3 ${headHidden}`}>
                <IconButton label="Open menu" className="md:hidden" onClick={() => setDrawerAt(path)}>
                  <List />
                </IconButton>
                <AnnouncementBanner />
              </header>
            )}
            <main className={`min-h-0 flex-1 ${editor ? "" : "overflow-auto"}`}>{children}</main>
          </div>
        </div>
        {/* Closes after navigation, since the path then differs. */}
        {drawerAt === path && (
          <Drawer label="Menu" onClose={closeDrawer}>
            {sidebarWith(false, closeDrawer)}
          </Drawer>
        )}
        {paletteOpen && <CommandPalette onClose={() => setPaletteOpen(false)} />}
        <StudioDialogHost />
      </SidebarWorkspacesProvider>
    </StudioProvider>
  );
}
