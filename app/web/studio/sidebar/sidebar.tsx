import { type LinkProps, useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { useMaybeAuthModal } from "../../account/auth-modal.tsx";
import { useTrafficLightInset } from "../../foundation/desktop.ts";
import { useGatekeeperApps } from "../../foundation/frames/gatekeeper-apps.ts";
import { useHasPage } from "../../foundation/open-pages.ts";
import { getRemoteBridge } from "../../foundation/remote-bridge.ts";
import { useMaybeAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import {
  ArrowLeft,
  ArrowRight,
  Bot,
  Button,
  CalendarClock,
  Ellipsis,
  Folder,
  FolderPlus,
  Globe,
  IconButton,
  keyLabel,
  Library,
  Menu,
  MenuItem,
  Monitor,
  PanelLeft,
  Pill,
  Plug,
  Row,
  Search,
  Sparkles,
  SquarePen,
} from "../../ui/index.ts";
import { openCommandPalette } from "../palette/command-palette-event.ts";
import { createProjectWithPrompt, type StudioProject, useStudioProjects } from "../projects.ts";
import { useStudio } from "../studio-context.tsx";
import { ProfileMenu } from "./profile-menu.tsx";
import { ProjectMenuItems } from "./project-menu-items.tsx";
import { SidebarLink, SidebarRowMenu, SidebarSection } from "./sidebar-rows.tsx";
import { SidebarTaskList } from "./sidebar-tasks.tsx";
import { WhatsNewCard } from "./whats-new.tsx";

const DESTINATIONS = [
  { name: "Agents", icon: <Bot />, to: "/agent", under: "/agents", trailing: <Pill tone="outline">New</Pill> },
  { name: "Library", icon: <Library />, to: "/outputs" },
  { name: "Websites", icon: <Globe />, to: "/creations" },
  { name: "Automations", icon: <CalendarClock />, to: "/automations" },
  { name: "Connectors", icon: <Plug />, to: "/gatekeepers" },
] as const;

/** The studio's left column: where to go, the person's projects, and all their tasks. */
export function StudioSidebar({ width, onShowWhatsNew }: { width: number; onShowWhatsNew: () => void }) {
  const { guest } = useStudio();
  const signIn = useSignIn();
  return (
    <nav aria-label="Primary" className="flex h-full flex-none flex-col bg-sunken" style={{ width }}>
      <SidebarTop signIn={signIn} />
      <div className="studio-sidebar-list">
        <Destinations signIn={signIn} />
        <SidebarSection name="Projects">
          <Projects signIn={signIn} />
        </SidebarSection>
        <SidebarSection name="Tasks">
          {guest ? <p className="px-2.25 py-1.5 text-ink-faint">No tasks yet</p> : <SidebarTaskList />}
        </SidebarSection>
      </div>
      <WhatsNewCard onShow={onShowWhatsNew} />
      <SidebarFoot signIn={signIn} onShowWhatsNew={onShowWhatsNew} />
    </nav>
  );
}

/** Opens the sign-in dialog; null for somebody who is signed in. */
type SignIn = (() => void) | null;
function useSignIn(): SignIn {
  const { guest } = useStudio();
  const openAuth = useMaybeAuthModal()?.openAuth;
  return guest ? () => openAuth?.("login") : null;
}

function SidebarTop({ signIn }: { signIn: SignIn }) {
  const { toggleSidebar } = useStudio();
  const { history } = useRouter();
  const inset = useTrafficLightInset();
  // Drawn anew after each step, so that the arrows tell where one can go.
  useRouterState({ select: ({ location }) => location.state.__TSR_key });
  const steps = window.navigation;
  return (
    <div className="window-drag flex h-12 flex-none items-center pr-2.5" style={{ paddingLeft: inset ? 78 : 18 }}>
      <IconButton label="Close sidebar" shortcut="Mod+\" size="small" className="-ml-1.5" onClick={toggleSidebar}>
        <PanelLeft />
      </IconButton>
      <IconButton label="Back" size="small" disabled={!steps?.canGoBack} onClick={() => history.back()}>
        <ArrowLeft />
      </IconButton>
      <IconButton label="Forward" size="small" disabled={!steps?.canGoForward} onClick={() => history.forward()}>
        <ArrowRight />
      </IconButton>
      <span className="flex-1" />
      <IconButton label={`Search (${keyLabel("Mod+K")})`} size="small" onClick={signIn ?? openCommandPalette}>
        <Search />
      </IconButton>
    </div>
  );
}

function Destinations({ signIn }: { signIn: SignIn }) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const hasPage = useHasPage();
  const to = (
    name: string,
    icon: ReactNode,
    address: NonNullable<LinkProps["to"]>,
    active = path === address,
    trailing?: ReactNode,
  ) =>
    !hasPage(address) ? null : signIn ? (
      <Row key={name} icon={icon} trailing={trailing} onClick={signIn}>
        {name}
      </Row>
    ) : (
      <SidebarLink key={name} icon={icon} to={address} active={active} trailing={trailing}>
        {name}
      </SidebarLink>
    );
  return (
    <>
      <SidebarLink icon={<SquarePen />} to="/" active={path === "/"}>
        New task
      </SidebarLink>
      {to("Computers", <Monitor />, "/computers")}
      <Row icon={<Search />} onClick={signIn ?? openCommandPalette}>
        Search
      </Row>
      {DESTINATIONS.map((item) => {
        const active = path === item.to || ("under" in item && path.startsWith(item.under));
        return to(item.name, item.icon, item.to, active, "trailing" in item && item.trailing);
      })}
      <More signIn={signIn} />
    </>
  );
}

function More({ signIn }: { signIn: SignIn }) {
  const isAdmin = useMaybeAuthenticatedApi()?.isAdmin;
  const apps = useGatekeeperApps();
  const navigate = useNavigate();
  const hasPage = useHasPage();
  const places = [
    { name: "Activity", to: "/activity" },
    { name: "Templates", to: "/blueprints" },
    { name: "Explore", to: "/explore" },
    ...apps.map(({ id, title }) => ({ name: title, to: "/gatekeepers/$appId", params: { appId: id } })),
    ...(getRemoteBridge() ? [{ name: "Servers", to: "/servers" }] : []),
    { name: "Settings", to: "/profile" },
    ...(isAdmin ? [{ name: "Admin", to: "/admin" }] : []),
  ].filter(({ to }) => hasPage(to));
  if (!places.length) return null;
  if (signIn) {
    return (
      <Row icon={<Ellipsis />} onClick={signIn}>
        More
      </Row>
    );
  }
  return (
    <Menu side="right" trigger={<Row icon={<Ellipsis />}>More</Row>}>
      {places.map(({ name, ...place }) => (
        <MenuItem key={name} onSelect={() => void navigate(place)}>
          {name}
        </MenuItem>
      ))}
    </Menu>
  );
}

function Projects({ signIn }: { signIn: SignIn }) {
  const projects = useStudioProjects();
  const navigate = useNavigate();
  async function create() {
    const project = await createProjectWithPrompt();
    if (project) void navigate({ to: "/projects/$id", params: { id: project.id } });
  }
  return (
    <>
      <Row icon={<FolderPlus />} onClick={signIn ?? (() => void create())}>
        New project
      </Row>
      {!signIn && projects.map((project) => <ProjectRow key={project.id} project={project} />)}
    </>
  );
}

function ProjectRow({ project }: { project: StudioProject }) {
  const address = `/projects/${project.id}`;
  const active = useRouterState({ select: ({ location }) => location.pathname === address });
  return (
    <SidebarRowMenu
      label={`Options for project ${project.name}`}
      items={<ProjectMenuItems project={project} deleteLabel="Delete" />}
    >
      <SidebarLink to="/projects/$id" params={{ id: project.id }} icon={<Folder />} active={active}>
        {project.name}
      </SidebarLink>
    </SidebarRowMenu>
  );
}

function SidebarFoot({ signIn, onShowWhatsNew }: { signIn: SignIn; onShowWhatsNew: () => void }) {
  const name = useMaybeAuthenticatedApi()?.currentUser?.name ?? "";
  const navigate = useNavigate();
  const hasPage = useHasPage();
  return (
    <div className="flex h-13 flex-none items-center gap-1 border-t border-line px-3">
      {signIn ? (
        <Button className="w-full" onClick={signIn}>
          Sign in
        </Button>
      ) : (
        <>
          <ProfileMenu />
          <span className="ml-1.5 min-w-0 flex-1 truncate">{name}</span>
          {hasPage("/computers") && (
            <IconButton label="Computers" onClick={() => void navigate({ to: "/computers" })}>
              <Monitor />
            </IconButton>
          )}
          <IconButton label="What’s new" onClick={onShowWhatsNew}>
            <Sparkles />
          </IconButton>
        </>
      )}
    </div>
  );
}
