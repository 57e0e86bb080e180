/*
 * Builds the navigation entries from the kind of app, the account's rights and the available
 * Gatekeeper apps. Entries whose condition fails become empty values in the arrays and are dropped
 * at the end, so the written order is the order returned. The command palette joins both lists
 * into its actions.
 */
import type { LinkProps } from "@tanstack/react-router";
import { isDesktop } from "../foundation/desktop.ts";
import { useGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import { getRemoteBridge } from "../foundation/remote-bridge.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import {
  Activity,
  Bot,
  CalendarClock,
  Compass,
  Globe,
  type Icon,
  LayoutTemplate,
  Library,
  ListChecks,
  Monitor,
  Plug,
  Rocket,
  Server,
  Settings,
  ShieldCheck,
} from "../ui/index.ts";

export type StudioPage = {
  name: string;
  icon: Icon;
  /**
   * Can be a route pattern with a placeholder, such as `/gatekeepers/$appId`. `params` must then
   * supply the value.
   */
  to: NonNullable<LinkProps["to"]>;
  params?: Record<string, string>;
  /** Path prefix of further pages for which this entry is highlighted. */
  under?: string;
  isNew?: true;
};

/** Returns the studio's pages for the sidebar and the command palette. The sidebar shows those in `more` behind one row. */
export function useStudioPages(): { first: StudioPage[]; more: StudioPage[] } {
  // Undefined without an authenticated session, which leaves out the admin entries just as `false`
  // does.
  const isAdmin = useMaybeAuthenticatedApi()?.isAdmin;
  const apps = useGatekeeperApps();
  const first: (StudioPage | false)[] = [
    isDesktop() && { name: "Computers", icon: Monitor, to: "/computers" },
    { name: "Agents", icon: Bot, to: "/agent", under: "/agents", isNew: true },
    { name: "Library", icon: Library, to: "/outputs" },
    { name: "Websites", icon: Globe, to: "/creations" },
    isDesktop() && { name: "Automations", icon: CalendarClock, to: "/automations" },
    { name: "Connectors", icon: Plug, to: "/gatekeepers" },
  ];
  // The apps share one route and differ in `appId`. The palette looks for the name "Templates" and
  // adds its own entry if that is missing, so renaming it here would list templates twice there.
  const more: (StudioPage | false | null | undefined)[] = [
    isDesktop() && { name: "Activity", icon: Activity, to: "/activity" },
    { name: "Templates", icon: LayoutTemplate, to: "/blueprints" },
    { name: "Explore", icon: Compass, to: "/explore" },
    ...apps.map(({ id, title }) => ({ name: title, icon: Plug, to: "/gatekeepers/$appId", params: { appId: id } }) as const),
    getRemoteBridge() && { name: "Servers", icon: Server, to: "/servers" },
    { name: "Velmo for Startups", icon: Rocket, to: "/startups/dashboard" },
    { name: "Settings", icon: Settings, to: "/profile" },
    isAdmin && { name: "Admin", icon: ShieldCheck, to: "/admin" },
    isAdmin && { name: "Registrations", icon: ListChecks, to: "/desk/registration" },
  ];
  const open = (pages: typeof more) => pages.filter((page): page is StudioPage => Boolean(page));
  return { first: open(first), more: open(more) };
}
