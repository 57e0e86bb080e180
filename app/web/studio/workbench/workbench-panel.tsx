/*
 * Renders the workbench's side panel: a tab strip, one content area per tab, and the handle that
 * resizes the panel. Tabs, selection, size and the open flag live in the state from
 * `useWorkbench`, so the components here keep no copy and change it through functions such as
 * `addTab` and `closeTab`. `KINDS` links a tab's kind to its label, icon and content, and the
 * strip, the menu and the empty view all read from it. Content is mounted selectively: which tabs
 * stay alive depends on their kind and on whether the panel is open.
 */
import { useNavigate } from "@tanstack/react-router";
import { type KeyboardEvent, type ReactNode, useRef } from "react";
import { flushSync } from "react-dom";
import { LocalFilesTab } from "../../files/local-files-tab.tsx";
import {
  Button,
  ChevronDown,
  Files,
  Globe,
  type Icon,
  IconButton,
  keyLabel,
  Maximize2,
  Menu,
  MenuItem,
  MenuSub,
  Minimize2,
  NotebookText,
  Paintbrush,
  PanelResizeHandle,
  PanelRight,
  Plus,
  returnFocus,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  Video,
  X,
} from "../../ui/index.ts";
import {
  PANEL_DEFAULT_WIDTH,
  PANEL_MAX_SHARE,
  PANEL_MIN_WIDTH,
  PANEL_TAB_KINDS,
  type PanelTab,
  type PanelTabKind,
  SIDE_PANEL_ID,
  useWorkbench,
} from "./workbench.ts";
import { BrowserTab, PageSign } from "./workbench-browser.tsx";
import { CanvasTab } from "./workbench-canvas.tsx";
import { VideoTab } from "./workbench-video.tsx";

/**
 * The `Record` type makes the compiler demand an entry for every `PanelTabKind`, so a new kind
 * can't be forgotten here. `view` is a function because an element is only created for tabs that
 * `SidePanel` decides to mount. The `key` on `BrowserTab` gives each tab id a component instance
 * of its own.
 */
const KINDS: Record<PanelTabKind, { label: string; Icon: Icon; view: (tab: PanelTab) => ReactNode }> = {
  files: { label: "Files", Icon: Files, view: () => <LocalFilesTab /> },
  browser: { label: "Browser", Icon: Globe, view: (tab) => <BrowserTab key={tab.id} tab={tab} /> },
  canvas: { label: "Canvas", Icon: Paintbrush, view: ({ id }) => <CanvasTab tabId={id} /> },
  video: { label: "Video", Icon: Video, view: (tab) => <VideoTab tab={tab} /> },
};
/**
 * The first value of each pair fills `$kind` in the studio route and the second is the visible
 * label, so changing the first changes where the menu item leads.
 */
const NEW_DOCUMENT_KINDS = [
  ["document", "Document"],
  ["slides", "Slides"],
  ["spreadsheet", "Spreadsheet"],
  ["diagram", "Diagram"],
] as const;

/**
 * The side panel, at the right of every page. `over`: it covers the page. While the panel is closed, it is hidden and contains only videos,
 * which would otherwise be lost.
 */
export function SidePanel({ over }: { over: boolean }) {
  const { tabs, activeId, open, expanded, width, addTab, selectTab, closeTab, setExpanded, setOpen } = useWorkbench();
  const panel = useRef<HTMLElement>(null);
  /**
   * Closes the current tab with Ctrl+W or Command+W, which would otherwise close the window. Web pages in the panel support the same
   * shortcut.
   */
  function closeWithKey(event: KeyboardEvent) {
    // `toLowerCase` also accepts "W", which the browser reports with Shift or Caps Lock. Without a
    // selected tab the function returns before `preventDefault`, so the shortcut keeps its normal
    // effect.
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.key.toLowerCase() !== "w" || !activeId) return;
    event.preventDefault();
    // Render synchronously and restore the focus immediately, so that a second Ctrl+W closes the next tab.
    flushSync(() => closeTab(activeId));
    // When the focused element is removed with its tab, the focus falls back to the body, where
    // further key presses no longer reach the panel's `onKeyDown`. The tab that `withoutTab`
    // selected then gets the focus. If the focus is still on another element, such as a header
    // button, it stays there.
    if (document.activeElement === document.body)
      panel.current?.querySelector<HTMLElement>("[role=tab][aria-selected=true]")?.focus({ preventScroll: true });
  }
  // The section stays mounted while the panel is closed, because removing it would destroy the
  // video elements in it. The stored width is a wish that CSS limits: in an 800 px wide container,
  // 62% is 496 px, so a width of 560 shows as 496. In a 500 px container the share is 310 px, but
  // `minWidth` wins over `maxWidth` and the panel keeps 360. A null `activeId` becomes "", which
  // no valid tab id equals.
  return (
    <>
      {open && !expanded && !over && <SidePanelResizeHandle />}
      <section
        ref={panel}
        id={SIDE_PANEL_ID}
        aria-label="Side panel"
        onKeyDown={closeWithKey}
        data-side-panel=""
        className={`${open ? "flex" : "hidden"} flex-col bg-ground ${expanded ? "min-w-0 flex-1" : over ? "studio-panel-over" : ""}`}
        // The panel shrinks before the page does.
        style={
          expanded || over
            ? undefined
            : { width, minWidth: PANEL_MIN_WIDTH, maxWidth: `${PANEL_MAX_SHARE * 100}%`, flexShrink: 1000 }
        }
      >
        <Tabs value={activeId ?? ""} onValueChange={selectTab} className="flex min-h-0 flex-1 flex-col">
          <header className="window-drag flex h-12 flex-none items-center gap-1 border-b border-line px-2">
            <TabList closable aria-label="Open in the panel" className="min-w-0">
              {tabs.map((tab) => (
                <SidePanelTabChip key={tab.id} tab={tab} />
              ))}
            </TabList>
            <IconButton label="New tab" size="small" onClick={() => addTab("browser")}>
              <Plus />
            </IconButton>
            <OpenMenu />
            <span className="flex-1" />
            <IconButton label={expanded ? "Restore panel" : "Expand panel"} size="small" onClick={() => setExpanded(!expanded)}>
              {expanded ? <Minimize2 /> : <Maximize2 />}
            </IconButton>
            <IconButton label={`Close panel (${keyLabel("Mod+Shift+\\")})`} size="small" onClick={() => setOpen(false)}>
              <PanelRight />
            </IconButton>
          </header>
          {tabs.map((tab) => (
            <TabPanel key={tab.id} value={tab.id} forceMount className="flex-1 data-[state=inactive]:hidden">
              {/* Browser tabs can be unmounted, because the shell keeps their pages. Other tabs would lose their state. */}
              {(open ? tab.kind !== "browser" || tab.id === activeId : tab.kind === "video") && KINDS[tab.kind].view(tab)}
            </TabPanel>
          ))}
          {activeId === null && <SidePanelEmptyState />}
        </Tabs>
      </section>
    </>
  );
}

/**
 * The panel lies at the right edge, so its width is the distance from the pointer to that edge. In
 * a 1400 px window, a pointer at 900 gives 500, and the upper limit is 868. The lower limit is
 * applied by the provider's `setWidth`.
 */
function SidePanelResizeHandle() {
  const { width, setWidth } = useWorkbench();
  // A function rather than a value, so that a drag or step uses the window's current width.
  // Resizing the window doesn't by itself render this component again.
  const most = () => innerWidth * PANEL_MAX_SHARE;
  return (
    <PanelResizeHandle
      label="Resize the panel"
      value={width}
      min={PANEL_MIN_WIDTH}
      max={most()}
      onDrag={(pointerX) => setWidth(Math.min(innerWidth - pointerX, most()))}
      onStep={(step) => setWidth(Math.min(width - step, most()))}
      onReset={() => setWidth(PANEL_DEFAULT_WIDTH)}
    />
  );
}

/**
 * The close button is a sibling of the tab, not a child, so a click on it doesn't bubble into the
 * tab and select what is being closed. The tab's right padding keeps the label clear of the
 * button. A middle click (button 1) closes the tab too.
 */
function SidePanelTabChip({ tab }: { tab: PanelTab }) {
  const { activeId, closeTab, pages } = useWorkbench();
  const { Icon } = KINDS[tab.kind];
  // Undefined until the shell has reported on this tab, for example just after a restart, and for
  // tabs of other kinds.
  const page = pages[tab.id];
  // `||` rather than `??`, so that an empty title also falls through to the next choice. A
  // restored browser tab shows its stored title until the live page reports one.
  const label = tab.kind === "browser" ? page?.title || tab.title || tab.url || "New tab" : tab.title || KINDS[tab.kind].label;
  return (
    <span className="group relative flex w-45 min-w-28 shrink" data-active={tab.id === activeId ? "" : undefined}>
      <Tab
        value={tab.id}
        title={label}
        className="min-w-0 flex-1 pr-8"
        onAuxClick={(event) => event.button === 1 && closeTab(tab.id)}
      >
        {tab.kind === "browser" ? <PageSign icon={page?.favicon} /> : <Icon className="flex-none" />}
        <span className="truncate">{label}</span>
      </Tab>
      <button
        type="button"
        aria-label={`Close ${label}`}
        title="Close"
        className="absolute top-1 right-1 grid size-5.5 place-content-center rounded-[6px] text-ink-soft opacity-0 hover:bg-tint hover:text-ink focus-visible:opacity-100 group-hover:opacity-100 group-data-active:opacity-100"
        onClick={() => closeTab(tab.id)}
      >
        <X className="size-3.5" />
      </button>
    </span>
  );
}

/**
 * Tab kinds are added to the panel, whereas "New document" navigates the main page and leaves the
 * list of tabs alone.
 */
function OpenMenu() {
  const { addTab } = useWorkbench();
  const navigate = useNavigate();
  return (
    <Menu
      // The new tab may have taken the focus.
      onCloseAutoFocus={returnFocus}
      trigger={
        <Button variant="quiet" size="small" data-square="" aria-label="Open in the panel" title="Open in the panel">
          <ChevronDown />
        </Button>
      }
    >
      {PANEL_TAB_KINDS.map((kind) => {
        const { label, Icon } = KINDS[kind];
        return (
          <MenuItem key={kind} icon={<Icon />} onSelect={() => addTab(kind)}>
            {label}
          </MenuItem>
        );
      })}
      <MenuSub icon={<NotebookText />} label="New document">
        {NEW_DOCUMENT_KINDS.map(([kind, label]) => (
          <MenuItem key={kind} onSelect={() => void navigate({ to: "/studio/$kind", params: { kind } })}>
            {label}
          </MenuItem>
        ))}
      </MenuSub>
    </Menu>
  );
}

/**
 * Shown while no tab is selected, for instance after the last tab was closed in an open panel:
 * `withoutTab` then returns a null `activeId` but leaves `open` as it is. Opening an empty panel
 * doesn't lead here, because `withOpen` adds a browser tab.
 */
function SidePanelEmptyState() {
  const { addTab } = useWorkbench();
  return (
    <div className="grid flex-1 place-content-center justify-items-center gap-4 p-6">
      <h2 className="text-ink-soft">Open something in the panel</h2>
      <div className="flex flex-wrap justify-center gap-2">
        {PANEL_TAB_KINDS.map((kind) => {
          const { label, Icon } = KINDS[kind];
          return (
            <Button key={kind} onClick={() => addTab(kind)}>
              <Icon />
              {label}
            </Button>
          );
        })}
      </div>
    </div>
  );
}
