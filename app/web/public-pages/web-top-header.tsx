/*
 * Fills PublicHeader with links to the main places, the announcement banner and the caller's own
 * controls. The places are rendered twice from one list, as a row on wide screens and as a menu on
 * narrow ones, and CSS hides one of the two.
 */
import { Link, useRouterState } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { AnnouncementBanner } from "../foundation/announcement-banner.tsx";
import { IconButton, List, Menu, MenuItem } from "../ui/index.ts";
import { PublicHeader } from "./public-header.tsx";

/**
 * The const assertion keeps each path a literal type, which lets the router check it against the
 * known routes.
 */
const PLACES = [
  { to: "/", label: "Home" },
  { to: "/gatekeepers", label: "Connectors" },
  { to: "/explore", label: "Explore" },
] as const;

/** The header of studio pages that are visible while signed out. */
export function WebTopHeader({ children }: { children: ReactNode }) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  // Compares the whole path, so “/explore” marks Explore, while a page below “/gatekeepers” marks
  // nothing.
  const current = (to: string) => (path === to ? "page" : undefined);
  return (
    <PublicHeader>
      <nav aria-label="Places" className="flex gap-1 max-sm:hidden">
        {PLACES.map(({ to, label }) => (
          <Link key={to} to={to} className="ui-button" data-variant="quiet" data-size="small" aria-current={current(to)}>
            {label}
          </Link>
        ))}
      </nav>
      <AnnouncementBanner className="min-w-0 flex-1" />
      <span className="ml-auto flex items-center gap-1">
        {children}
        <span className="sm:hidden">
          <Menu
            trigger={
              <IconButton label="Open menu">
                <List />
              </IconButton>
            }
          >
            {PLACES.map(({ to, label }) => (
              <MenuItem key={to} asChild>
                <Link to={to} aria-current={current(to)}>
                  {label}
                </Link>
              </MenuItem>
            ))}
          </Menu>
        </span>
      </span>
    </PublicHeader>
  );
}
