/*
 * Frames a page for visitors without a session, with a sidebar that offers logging in where the
 * channels would be. Wide screens show the sidebar in place and let it shrink to a strip; narrow
 * ones hide it behind a menu button and show it in a drawer. Both use the same sidebar component
 * and differ in what its toggle does.
 */
import { Link, useRouterState } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { useAuthModal } from "../account/auth-modal.tsx";
import { Button, Drawer, IconButton, List, PanelLeft, Sparkles } from "../ui/index.ts";

/** The frame around the agent page while signed out. */
export function GuestShell({ children }: { children: ReactNode }) {
  // Component state, not a stored setting: after a reload the sidebar is expanded again. It
  // affects the fixed sidebar alone.
  const [collapsed, setCollapsed] = useState(false);
  const path = useRouterState({ select: ({ location }) => location.pathname });
  // The path where the drawer was opened, or null. Following a link to another path makes the
  // comparison below fail, which hides the drawer without a separate navigation handler.
  const [drawerAt, setDrawerAt] = useState<string | null>(null);
  const closeDrawer = () => setDrawerAt(null);
  return (
    <div className="flex h-full">
      <div className="hidden md:block">
        <GuestAgentChannelsSidebar collapsed={collapsed} onToggle={() => setCollapsed(!collapsed)} />
      </div>
      <div className="flex min-w-0 flex-1 flex-col">
        <div className="flex h-12 flex-none items-center px-3 md:hidden">
          <IconButton label="Open menu" onClick={() => setDrawerAt(path)}>
            <List />
          </IconButton>
        </div>
        <main className="min-h-0 flex-1 overflow-y-auto">{children}</main>
      </div>
      {drawerAt === path && (
        <Drawer label="Menu" onClose={closeDrawer}>
          <GuestAgentChannelsSidebar collapsed={false} onToggle={closeDrawer} />
        </Drawer>
      )}
    </div>
  );
}

/**
 * The parent owns the collapsed state and decides what toggling means: the fixed sidebar changes
 * its width, while the drawer passes a constant false and closes. Collapsed, the toggle moves
 * below the logo, because the 56 pixels leave no room beside it, and the login button shortens its
 * text but keeps "Log in" as its accessible name.
 */
function GuestAgentChannelsSidebar({ collapsed, onToggle }: { collapsed: boolean; onToggle: () => void }) {
  const { openAuth } = useAuthModal();
  return (
    <aside
      aria-label="Agent channels"
      className="flex h-full flex-col bg-sunken transition-[width] duration-200 ease-out"
      style={{ width: collapsed ? 56 : 240 }}
    >
      <div className={`flex h-14 flex-none items-center ${collapsed ? "justify-center" : "justify-between pr-2.5 pl-4"}`}>
        <Link to="/agent" aria-label="Agent" className="flex items-center gap-2 font-semibold">
          <Sparkles className="size-4.5" />
          {!collapsed && "Agent"}
        </Link>
        {!collapsed && (
          <IconButton label="Collapse sidebar" size="small" onClick={onToggle}>
            <PanelLeft />
          </IconButton>
        )}
      </div>
      {collapsed ? (
        <IconButton label="Expand sidebar" className="mx-auto" onClick={onToggle}>
          <PanelLeft />
        </IconButton>
      ) : (
        <p className="px-4 text-ink-soft">Sign in to pick up your channels and chat with agents.</p>
      )}
      <span className="flex-1" />
      <div className="flex flex-none justify-center border-line border-t p-3">
        <Button
          aria-label="Log in"
          className={collapsed ? "size-8 rounded-full p-0" : "w-full"}
          onClick={() => openAuth("login")}
        >
          {collapsed ? "In" : "Log in"}
        </Button>
      </div>
    </aside>
  );
}
