/*
 * Draws the main navigation: fixed pages, entries for output formats and connector apps, the
 * workspaces, and a footer with connectors, theme and profile. Entries go through one component,
 * which handles the collapsed form, the tooltip and the marking of the current page. Which entry
 * is current is worked out here from the path and the `format` search parameter, because Home and
 * the output formats can share the path `/`. The parent owns the collapsed state and receives the
 * toggle.
 */
import { Link, type LinkProps, useRouterState, useSearch } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { useGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import { BrandMark } from "../foundation/look/brand-mark.tsx";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { ThemeModeToggle } from "../foundation/look/theme-provider.tsx";
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { outputFormatStart, useOutputFormats } from "../foundation/use-output-formats.ts";
import { openCommandPalette } from "../studio/palette/command-palette-event.ts";
import { ProfileMenu } from "../studio/sidebar/profile-menu.tsx";
import {
  Compass,
  Ellipsis,
  House,
  IconButton,
  keyLabel,
  LayoutGrid,
  LayoutTemplate,
  Library,
  PanelLeft,
  Plug,
  Row,
  Search,
  ShieldCheck,
  Tooltip,
} from "../ui/index.ts";
import { SidebarWorkspaceSections } from "./workspace-sections.tsx";

/**
 * The expanded width in pixels. The frame adds it to the page width to decide when the sidebar no
 * longer fits, so both must use this one value.
 */
export const SIDEBAR_WIDTH = 260;

/**
 * The link's target plus what the row shows. `active` is supplied by the caller, not derived from
 * the target, since an entry may count as current on more than one address.
 */
type NavItem = Pick<LinkProps, "to" | "params" | "search"> & {
  icon: ReactNode;
  label: string;
  /** The tooltip's text. Without it, a collapsed sidebar shows the label there. */
  description?: string;
  active: boolean;
  collapsed: boolean;
};

/**
 * The remaining properties are the link's target and go to `Link` unchanged. A collapsed row drops
 * its visible text, so the label moves to `aria-label` to keep the link named.
 */
function SidebarNavItem({ icon, label, description, active, collapsed, ...link }: NavItem) {
  const row = (
    <Row asChild selected={active} className={collapsed ? "justify-center px-0" : ""}>
      <Link
        {...link}
        // `/` with a `format` parameter is another entry than `/` without.
        activeOptions={{ exact: true, includeSearch: true }}
        aria-label={collapsed ? label : undefined}
        aria-current={active ? "page" : undefined}
      >
        {icon}
        {!collapsed && <span className="ui-row-label">{label}</span>}
      </Link>
    </Row>
  );
  // A description is shown in both forms of the sidebar. Without one, the result is the label when
  // collapsed and false when expanded, so an expanded row doesn't repeat its own text. An empty
  // description is not replaced by `??` and gives no tooltip at all.
  const tip = description ?? (collapsed && label);
  return tip ? (
    <Tooltip label={tip} side="right">
      {row}
    </Tooltip>
  ) : (
    row
  );
}

/** The icon of a connector's app, drawn as a mask in the text colour like the other icons. */
function AppIcon({ url }: { url: string }) {
  // Quotes and backslashes get a backslash in front, so they can't end the quoted CSS string
  // early: `a"b` becomes `a\"b`. In the replacement, `$&` stands for the matched character.
  const mask = `url("${url.replace(/["\\]/g, "\\$&")}") center / contain no-repeat`;
  return <span aria-hidden="true" className="size-4 flex-none bg-current text-ink-soft" style={{ mask }} />;
}

/** The sidebar in a browser: pages, a start link for each output format, and workspaces. */
export function PrimarySidebar({ collapsed, onToggle }: { collapsed: boolean; onToggle: () => void }) {
  const { authenticatedApi, isAdmin } = useAuthenticatedApi();
  const formats = useOutputFormats(authenticatedApi);
  // `strict: false` reads the search parameters of whatever route is showing, as the sidebar
  // appears on many. On routes without a `format`, the value is undefined.
  const { format } = useSearch({ strict: false }) as { format?: string };
  const siteName = useSiteName();
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const apps = useGatekeeperApps();
  const [moreOpen, setMoreOpen] = useState(true);

  // A `format` parameter counts on the home page only; another route may use the same name without
  // an output format lighting up here.
  const activeFormat = path === "/" ? format : undefined;
  // Makes an entry for a page without parameters. At `/?format=x` the path equals `/`, but
  // `activeFormat` is "x", so Home stays unmarked and the entry of that format is marked instead.
  const item = (to: NonNullable<LinkProps["to"]>, label: string, icon: ReactNode) => (
    <SidebarNavItem to={to} label={label} icon={icon} active={path === to && !activeFormat} collapsed={collapsed} />
  );
  // Built ahead because two states show these entries: the expanded sidebar with "More" open, and
  // the collapsed one, which has no "More" row and would otherwise offer no way to reach them.
  const more = [item("/blueprints", "Templates", <LayoutTemplate />), item("/explore", "Explore", <Compass />)];
  return (
    <aside
      aria-label="Primary"
      className="flex h-full flex-none flex-col bg-sunken transition-[width] duration-200"
      style={{ width: collapsed ? 56 : SIDEBAR_WIDTH }}
    >
      <div className={`flex h-14 flex-none items-center gap-1 ${collapsed ? "justify-center" : "pr-2.5 pl-4"}`}>
        <Link to="/" aria-label={siteName} className="flex min-w-0 flex-1 items-center gap-2 font-semibold">
          <SiteLogo size={20} className={collapsed ? "mx-auto" : ""} />
          {!collapsed && <BrandMark name={siteName} />}
        </Link>
        {!collapsed && (
          <>
            <IconButton label={`Search (${keyLabel("Mod+K")})`} size="small" onClick={openCommandPalette}>
              <Search />
            </IconButton>
            <IconButton label="Collapse sidebar" size="small" onClick={onToggle}>
              <PanelLeft />
            </IconButton>
          </>
        )}
      </div>
      {collapsed && (
        <IconButton label="Expand sidebar" className="mx-auto" onClick={onToggle}>
          <PanelLeft />
        </IconButton>
      )}
      {/* One scroll area for both lists: in a low window, the workspaces alone would have no height. */}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <nav aria-label="Places" className="px-2">
          {item("/", "Home", <House />)}
          {formats.map((format) => {
            // Inside this callback `format` is the output format and hides the search parameter of
            // the same name; comparisons with the address therefore go through `activeFormat`. An
            // entry is current in two cases: the home page carries its blueprint id, or that
            // blueprint's own page is open.
            const { to, params, search } = outputFormatStart(format) as Pick<LinkProps, "to" | "params" | "search">;
            // The capital letter is required: JSX would take a lowercase name for an HTML element
            // instead of this component.
            const Sign = outputFormatIcon(format.output.icon);
            return (
              <SidebarNavItem
                key={format.blueprintId}
                to={to}
                params={params}
                search={search}
                label={format.output.plural}
                description={format.description}
                icon={<Sign />}
                active={activeFormat === format.blueprintId || path === `/blueprint/${format.blueprintId}`}
                collapsed={collapsed}
              />
            );
          })}
          {item("/workspaces", "Workspaces", <LayoutGrid />)}
          {item("/outputs", "Outputs", <Library />)}
          {isAdmin && item("/desk/registration", "Registrations", <ShieldCheck />)}
          {apps.map(({ id, title, icon }) => (
            <SidebarNavItem
              key={id}
              to="/gatekeepers/$appId"
              params={{ appId: id }}
              label={title}
              icon={icon ? <AppIcon url={icon.url} /> : <Plug />}
              active={path === `/gatekeepers/${id}`}
              collapsed={collapsed}
            />
          ))}
          {!collapsed && (
            <Row icon={<Ellipsis />} aria-expanded={moreOpen} onClick={() => setMoreOpen(!moreOpen)}>
              More
            </Row>
          )}
          {(collapsed || moreOpen) && more}
          {collapsed && (
            <IconButton label={`Search (${keyLabel("Mod+K")})`} className="mx-auto flex" onClick={openCommandPalette}>
              <Search />
            </IconButton>
          )}
        </nav>
        <div className="px-2 pb-3">
          <SidebarWorkspaceSections collapsed={collapsed} />
        </div>
      </div>
      <div className={`flex flex-none items-center gap-1 border-line border-t px-3 ${collapsed ? "flex-col py-2" : "h-13"}`}>
        <Tooltip label="Connectors">
          <Link
            to="/gatekeepers"
            aria-label="Connectors"
            className="ui-button"
            data-variant="quiet"
            data-square=""
            aria-current={path === "/gatekeepers" ? "page" : undefined}
          >
            <Plug />
          </Link>
        </Tooltip>
        {!collapsed && <span className="flex-1" />}
        <ThemeModeToggle />
        <ProfileMenu />
      </div>
    </aside>
  );
}
