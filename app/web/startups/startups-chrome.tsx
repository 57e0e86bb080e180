/** Header, footer and frame of the startup programme's pages. */
import { Link, useNavigate } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { useAvatarUrl } from "../foundation/avatars.ts";
import { useTrafficLightInset } from "../foundation/desktop.ts";
import { STARTUP_DASHBOARD_TABS, type StartupDashboardTab } from "../foundation/search-params.ts";
import { type SignedIn, useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { LegalContact } from "../public-pages/legal-document.tsx";
import { Avatar, Button, LogOut, Menu, MenuItem, MenuLabel, User, VelmoMark } from "../ui/index.ts";
import { STARTUP_API_DOCS_URL, STARTUP_MODELS_URL, STARTUP_PROGRAM_URL } from "./addresses.ts";
import { STARTUP_DASHBOARD_TAB_LABELS } from "./labels.ts";
import { OutsideLink, StartupsTabLink } from "./parts.tsx";
import "./startups.css";

/** Focuses the page, so that keys such as Page Down scroll it, unless a field already has the focus. */
function takeFocus(page: HTMLElement | null) {
  // React calls this with the element on mounting and with null on removal, hence the optional
  // call. The body is the active element when nothing else has the focus. Being defined outside
  // the component, the function keeps its identity, so a new render doesn't run it again and pull
  // the focus back. Preventing the scroll leaves a restored position alone.
  if (document.activeElement === document.body) page?.focus({ preventScroll: true });
}

/** A scrolling page with header and footer. `name` identifies it for scroll restoration. */
export function StartupsFrame({ name, header, children }: { name: string; header: ReactNode; children: ReactNode }) {
  // The negative tab index lets a script focus this element without making it a stop for the Tab
  // key; a plain div would ignore the call. Each page needs its own name, since pages with the
  // same one would share a scroll position. The growing middle part keeps the footer at the bottom
  // when the content is short.
  return (
    <div ref={takeFocus} tabIndex={-1} className="startups" data-scroll-restoration-id={`startups-${name}`}>
      <div className="flex min-h-full flex-col">
        {header}
        <div className="startups-width flex-1 pt-14 pb-28">{children}</div>
        <StartupsFooter />
      </div>
    </div>
  );
}

/** The brand on the left, and the page's own controls on the right. */
export function HeaderBar({ middle, children }: { middle?: ReactNode; children?: ReactNode }) {
  // A truthy value adds padding on the left, which moves the brand away from the edge of the
  // window.
  const inset = useTrafficLightInset();
  return (
    <header className="window-drag flex-none border-b border-line">
      <div className={`startups-bar flex min-h-16 flex-wrap items-center gap-x-6 gap-y-1 py-2 text-base ${inset ? "pl-14" : ""}`}>
        <a
          href={STARTUP_PROGRAM_URL}
          target="_blank"
          rel="noreferrer"
          aria-label="Velmo for Startups"
          className="flex items-center gap-2.5 rounded-control text-[15px]"
        >
          <VelmoMark size={22} />
          <span className="whitespace-nowrap">
            <strong>Velmo</strong> <span className="text-ink-soft">for Startups</span>
          </span>
        </a>
        {middle}
        <div className="ml-auto flex items-center gap-3">{children}</div>
      </div>
    </header>
  );
}

const PILL = "rounded-pill";

/**
 * With a tab given, the bar includes the dashboard navigation and highlights that tab; without one
 * it has no navigation. The back flag swaps the link to the app for one to the dashboard. Visitors
 * who aren't signed in see neither that link nor the account menu.
 */
export function StartupsHeader({ tab, back = false }: { tab?: StartupDashboardTab; back?: boolean }) {
  const founder = useMaybeAuthenticatedApi();
  // In a narrow container the navigation moves to a row of its own below the rest and scrolls
  // sideways; from 800 pixels it returns to its place in the bar. Its entries are links rather
  // than tab controls, so the active state has to be set by hand.
  return (
    <HeaderBar
      middle={
        tab && (
          <nav
            aria-label="Dashboard"
            className="order-last flex w-full overflow-x-auto @min-[800px]:order-none @min-[800px]:w-auto"
          >
            {STARTUP_DASHBOARD_TABS.map((id) => (
              <StartupsTabLink key={id} tab={id} className="ui-tab" data-state={id === tab ? "active" : undefined}>
                {STARTUP_DASHBOARD_TAB_LABELS[id]}
              </StartupsTabLink>
            ))}
          </nav>
        )
      }
    >
      {founder && (
        <>
          <Button asChild className={PILL}>
            {back ? <Link to="/startups/dashboard">Back to dashboard</Link> : <Link to="/">Open Velmo</Link>}
          </Button>
          <StartupsAccountMenu founder={founder} />
        </>
      )}
    </HeaderBar>
  );
}

/**
 * The session can exist while the user's details are still absent, so each use has a fallback: the
 * label tries the email, then the name, then "Signed in", and the avatar falls back to "U".
 */
function StartupsAccountMenu({ founder: { authenticatedApi, currentUser, logout } }: { founder: SignedIn }) {
  // Called even without a user, because hooks must run in the same order on each render.
  const picture = useAvatarUrl(authenticatedApi, currentUser?.id);
  const navigate = useNavigate();
  return (
    <Menu
      align="end"
      trigger={
        <button type="button" aria-label="Your account" className="rounded-full">
          <Avatar name={currentUser?.name || "U"} src={picture} size={32} />
        </button>
      }
    >
      <MenuLabel>{currentUser?.email || currentUser?.name || "Signed in"}</MenuLabel>
      <MenuItem icon={<User />} onSelect={() => void navigate({ to: "/startups/dashboard", search: { tab: "account" } })}>
        Account settings
      </MenuItem>
      <MenuItem icon={<LogOut />} danger onSelect={() => void logout()}>
        Log out
      </MenuItem>
    </Menu>
  );
}

/**
 * Routes within the app use the router's link, so they open without a page load, while the
 * imported addresses go through the component for outside links.
 */
function StartupsFooter() {
  return (
    <footer className="startups-width flex flex-wrap gap-x-7 gap-y-2 border-t border-line py-7 text-base text-ink-soft [&_a:hover]:text-ink">
      <OutsideLink href={STARTUP_PROGRAM_URL}>The program</OutsideLink>
      <OutsideLink href={STARTUP_API_DOCS_URL}>API docs</OutsideLink>
      <OutsideLink href={STARTUP_MODELS_URL}>Models</OutsideLink>
      <Link to="/privacy">Privacy Policy</Link>
      <Link to="/terms">Terms of Service</Link>
      <LegalContact />
      <span className="ml-auto">© Velmo</span>
    </footer>
  );
}
