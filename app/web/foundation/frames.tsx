/*
 * Lays a fixed-height header above a scrolling main area that holds the page passed as `children`.
 * The signed-in account from the session context feeds the right end of the header: its id looks
 * up the picture, its name labels the button, and its email heads the menu, where signing out is
 * the one entry.
 */
import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { Avatar, LogOut, Menu, MenuItem, MenuLabel } from "../ui/index.ts";
import { useAvatarUrl } from "./avatars.ts";
import { useTrafficLightInset } from "./desktop.ts";
import { useSiteName } from "./server-config.tsx";
import { useAuthenticatedApi } from "./session-context.tsx";
import { SiteLogo } from "./site-logo.tsx";
import { ThemeModeToggle } from "./theme-provider.tsx";

/**
 * What stands around every signed-in page. `editor` is a page that needs the whole window for its own panels. The
 * studio's sidebar and top bar take this strip's place when they are there.
 */
export function SignedInFrame({ children }: { editor: boolean; children: ReactNode }) {
  const siteName = useSiteName();
  // A truthy inset changes the header's left padding from `pl-4` to `pl-20`, so the logo link
  // starts further right.
  const inset = useTrafficLightInset();
  const { authenticatedApi, currentUser, logout } = useAuthenticatedApi();
  // Runs even without a user, passing an undefined id, because React needs the same hooks in the
  // same order on each render.
  const picture = useAvatarUrl(authenticatedApi, currentUser?.id);
  // The empty string keeps the avatar and the button's label working with text when there is no
  // user.
  const name = currentUser?.name ?? "";
  return (
    <div className="flex h-full flex-col">
      <header
        className={`window-drag flex h-12 flex-none items-center gap-2 border-b border-line pr-3 ${inset ? "pl-20" : "pl-4"}`}
      >
        <Link to="/" className="flex items-center gap-2 rounded-control font-medium">
          <SiteLogo size={20} />
          {siteName}
        </Link>
        <span className="flex-1" />
        <ThemeModeToggle />
        <Menu
          align="end"
          trigger={
            <button type="button" aria-label={`Account: ${name}`} className="rounded-full">
              <Avatar name={name} src={picture} />
            </button>
          }
        >
          <MenuLabel>{currentUser?.email ?? name}</MenuLabel>
          <MenuItem icon={<LogOut />} onSelect={() => void logout()}>
            Sign out
          </MenuItem>
        </Menu>
      </header>
      <main className="min-h-0 flex-1 overflow-auto">{children}</main>
    </div>
  );
}
