/*
 * Lays out the studio's frame: sidebar, page, side panel, dialogs and shortcuts. The providers
 * wrap the shell, so it can read the studio's and the workbench's state. Panel widths are computed
 * from the window width on each render, and the result that the sidebar no longer fits goes back
 * into the studio context. That context then decides whether the sidebar stands beside the page or
 * opens in a drawer.
 */
import { useRouter, useRouterState } from "@tanstack/react-router";
import { type CSSProperties, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { AnnouncementBanner } from "../foundation/announcement-banner.tsx";
import { useTrafficLightInset } from "../foundation/desktop.ts";
import { StudioDialogHost } from "../foundation/dialogs.tsx";
import { SIDEBAR_DEFAULT_WIDTH, SIDEBAR_MAX_WIDTH, SIDEBAR_MIN_WIDTH } from "../foundation/layout-sizes.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { nextPaint } from "../foundation/next-frame.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Drawer, PanelResizeHandle } from "../ui/index.ts";
import { showDownloadToasts } from "./download-toasts.ts";
import { CommandPalette } from "./palette/command-palette.tsx";
import { OPEN_COMMAND_PALETTE_EVENT } from "./palette/command-palette-event.ts";
import { fitPanels, usePageWidth, useWindowWidth } from "./panel-layout.ts";
import { OpenSidebarButton } from "./sidebar/open-sidebar-button.tsx";
import { StudioProvider, useStudio } from "./studio-context.tsx";
import { useWorkbench } from "./workbench/workbench.ts";
import { WorkbenchProvider } from "./workbench/workbench-provider.tsx";
import { SidebarWorkspacesProvider } from "./workspaces.tsx";

export const StudioSidebar = lazyComponent(() => import("./sidebar/sidebar.tsx").then((module) => module.StudioSidebar));
const WhatsNewDialog = lazyComponent(() => import("./sidebar/whats-new.tsx").then((module) => module.WhatsNewDialog));
const OpenLinkDialog = lazyComponent(() => import("./palette/open-link-dialog.tsx").then((module) => module.OpenLinkDialog));
const SidePanel = lazyComponent(() => import("./workbench/workbench-panel.tsx").then((module) => module.SidePanel));

/** Shell around every page of the desktop studio, with or without a signed-in person. */
export function StudioLayout({ children }: { children: ReactNode }) {
  const signedIn = useMaybeAuthenticatedApi() !== null;
  const shell = (
    <WorkbenchProvider>
      <StudioShell>{children}</StudioShell>
    </WorkbenchProvider>
  );
  // Signing in or out changes the element type at this position, so React mounts the shell anew
  // and its local state starts again. The state in StudioProvider survives.
  return <StudioProvider>{signedIn ? <SidebarWorkspacesProvider>{shell}</SidebarWorkspacesProvider> : shell}</StudioProvider>;
}

function StudioShell({ children }: { children: ReactNode }) {
  const { guest, sidebarCollapsed, sidebarOver, toggleSidebar, setSidebarFolds, sidebarWidth, hasTopBar } = useStudio();
  const { open: panelOpen, expanded, width, tabs, setExpanded } = useWorkbench();
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const router = useRouter();
  // A navigation that changes only the search or the hash keeps the panel expanded. A link to the
  // exact current address leaves the href unchanged and does collapse it.
  useEffect(
    () =>
      router.subscribe("onBeforeNavigate", ({ pathChanged, hrefChanged }) => {
        // The expanded panel would hide the page that the person opens, also if it is the current one.
        if (pathChanged || !hrefChanged) setExpanded(false);
      }),
    [router, setExpanded],
  );
  const windowWidth = useWindowWidth();
  // A closed panel is passed as null rather than with its stored width, so that it takes no room
  // from the page.
  const room = fitPanels({ windowWidth, sidebarWidth, panelWidth: panelOpen ? width : null, pageWidth: usePageWidth() });
  const { sidebarFolds } = room;
  // Runs before the browser paints, so that a sidebar that doesn't fit isn't visible for a frame.
  // The setter also closes the drawer, so it must run only when the value changes, not on every
  // render.
  useLayoutEffect(() => setSidebarFolds(sidebarFolds), [sidebarFolds, setSidebarFolds]);
  const inset = useTrafficLightInset();
  const [paletteOpen, setPaletteOpen] = useState(false);
  const [whatsNewOpen, setWhatsNewOpen] = useState(false);
  useShortcuts(guest, setPaletteOpen);
  useEffect(showDownloadToasts, []);
  // For signed-out visitors, the sidebar loads after the first paint, so that the sign-in form appears sooner.
  const [withSidebar, setWithSidebar] = useState(!guest);
  // For signed-in people the state is already true, so this changes nothing.
  useEffect(() => void nextPaint().then(() => setWithSidebar(true)), []);
  // Holds the sidebar's place at the same width, so that the page doesn't jump sideways when the
  // sidebar appears.
  const sidebarGround = <div className="flex-none bg-sunken" style={{ width: room.sidebarWidth }} />;
  const sidebar = (
    <StudioSidebar meanwhile={sidebarGround} width={room.sidebarWidth} onShowWhatsNew={() => setWhatsNewOpen(true)} />
  );

  // Editor pages have their own top bar.
  const editor = path.startsWith("/workspace/");
  const leftOfHead = inset ? 78 : 12;
  // Set only while the sidebar is collapsed, because only then does the button that opens it stand
  // at the left of the header.
  const style = sidebarCollapsed ? ({ "--studio-header-inset": inset ? "112px" : "36px" } as CSSProperties) : undefined;
  return (
    <div className="relative flex h-full" style={style}>
      {!sidebarCollapsed && (
        <>
          {withSidebar ? sidebar : sidebarGround}
          <SidebarHandle />
        </>
      )}
      {sidebarOver && (
        <Drawer label="Sidebar" onClose={toggleSidebar}>
          {sidebar}
          <CloseWhenDone path={path} busy={paletteOpen || whatsNewOpen} close={toggleSidebar} />
        </Drawer>
      )}
      {sidebarCollapsed && editor && (
        <div className="fixed top-2.5 z-10" style={{ left: leftOfHead }}>
          <OpenSidebarButton />
        </div>
      )}
      <div
        className={`relative flex-1 flex-col ${panelOpen && expanded ? "hidden" : "flex"}`}
        style={{ minWidth: room.pageWidth }}
      >
        {sidebarCollapsed && !editor && !hasTopBar && (
          <div className="window-drag flex h-12 flex-none items-center" style={{ paddingLeft: leftOfHead }}>
            <OpenSidebarButton />
          </div>
        )}
        {!editor && !hasTopBar && <AnnouncementBanner />}
        <main className="min-h-0 flex-1 overflow-auto">{children}</main>
      </div>
      {(panelOpen || tabs.some(({ kind }) => kind === "video")) && <SidePanel over={room.panelOver} />}
      {/* Not lazy: the person starts typing right after the shortcut. */}
      {!guest && paletteOpen && <CommandPalette onClose={() => setPaletteOpen(false)} />}
      {guest && paletteOpen && <OpenLinkDialog onClose={() => setPaletteOpen(false)} />}
      {whatsNewOpen && <WhatsNewDialog onClose={() => setWhatsNewOpen(false)} />}
      <StudioDialogHost />
    </div>
  );
}

/** Closes the sidebar above the page after a navigation. */
function CloseWhenDone({ path, busy, close }: { path: string; busy: boolean; close: () => void }) {
  // The path when the drawer opened. The drawer mounts this component anew each time, so the
  // comparison starts from the current page.
  const [from] = useState(path);
  // Opening the palette or the news dialog also counts as done, so that the drawer doesn't stay
  // open together with them.
  const done = busy || path !== from;
  const latest = useRef(close);
  // The function passed here is a toggle and gets a new identity when the sidebar's state changes.
  // The ref keeps it out of the effect's dependencies: a second call would open the drawer again.
  latest.current = close;
  useEffect(() => {
    if (done) latest.current();
  }, [done]);
  return null;
}

function SidebarHandle() {
  const { sidebarWidth, setSidebarWidth } = useStudio();
  // Keeps the last position of a drag, because the end of the drag is handled without a pointer
  // position.
  const width = useRef(sidebarWidth);
  return (
    <PanelResizeHandle
      label="Resize sidebar"
      className="-ml-px"
      value={sidebarWidth}
      min={SIDEBAR_MIN_WIDTH}
      max={SIDEBAR_MAX_WIDTH}
      onDragStart={() => {
        // A drag that ends without a move then stores the current width, not the position of an
        // earlier drag.
        width.current = sidebarWidth;
      }}
      onDrag={(pointerX) => {
        // The sidebar starts at the left edge, so the pointer's x position is its new width. The
        // ref holds the raw value, and the setter clamps it both here and at the end of the drag.
        width.current = pointerX;
        setSidebarWidth(pointerX);
      }}
      onDragEnd={() => setSidebarWidth(width.current, true)}
      onStep={(step) => setSidebarWidth(sidebarWidth + step, true)}
      onReset={() => setSidebarWidth(SIDEBAR_DEFAULT_WIDTH, true)}
    />
  );
}

/** Keyboard shortcuts of all pages, only for signed-in people. The search also opens by an event of its buttons. */
function useShortcuts(guest: boolean, setPaletteOpen: (change: (open: boolean) => boolean) => void) {
  const { toggleSidebar } = useStudio();
  const togglePanel = useWorkbench().toggle;
  // The listeners below read the current functions from this ref, so they needn't be registered
  // again whenever a toggle changes.
  const latest = useRef({ toggleSidebar, togglePanel });
  latest.current = { toggleSidebar, togglePanel };
  useEffect(() => {
    // Combinations with Alt are ignored: AltGr can report Ctrl and Alt together, and on some
    // keyboard layouts it types the backslash.
    const press = (event: KeyboardEvent) => {
      // Skip events that an editor has handled.
      if (guest || event.defaultPrevented || !(event.metaKey || event.ctrlKey) || event.altKey) return;
      if (event.key.toLowerCase() === "k") setPaletteOpen((open) => !open);
      // With Shift, the backslash key produces another character, so compare `event.code`.
      else if (event.shiftKey && event.code === "Backslash") latest.current.togglePanel();
      else if (event.key === "\\") latest.current.toggleSidebar();
      else return;
      // Reached only after a shortcut has matched, so the browser keeps its own action for all
      // other keys.
      event.preventDefault();
    };
    // Sets true instead of toggling, so a repeated event can't close the search. It also works for
    // guests, who get the dialog for opening a link.
    const open = () => setPaletteOpen(() => true);
    window.addEventListener("keydown", press);
    window.addEventListener(OPEN_COMMAND_PALETTE_EVENT, open);
    return () => {
      window.removeEventListener("keydown", press);
      window.removeEventListener(OPEN_COMMAND_PALETTE_EVENT, open);
    };
  }, [guest, setPaletteOpen]);
}
