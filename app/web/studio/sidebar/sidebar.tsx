/*
 * Lays out the whole sidebar: window controls at the top, a scrolling part with pages, projects
 * and tasks, then the news card and the account row. `useSignIn` decides once whether the person
 * is a guest, and its result is passed down as `signIn`. Where it is a function, most entries open
 * the sign-in dialog instead of their destination; where it is null, they work normally. The
 * current path from the router determines which row is highlighted.
 */
import { type NavigateOptions, useNavigate, useRouter, useRouterState } from "@tanstack/react-router";
import { useMaybeAuthModal } from "../../account/auth-modal.tsx";
import { useTrafficLightInset } from "../../foundation/desktop.ts";
import { useMaybeAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import {
  ArrowLeft,
  ArrowRight,
  Button,
  Ellipsis,
  Folder,
  FolderPlus,
  IconButton,
  keyLabel,
  Menu,
  MenuItem,
  Monitor,
  PanelLeft,
  Pill,
  Row,
  Search,
  Sparkles,
  SquarePen,
} from "../../ui/index.ts";
import { type StudioPage, useStudioPages } from "../pages.ts";
import { openCommandPalette } from "../palette/command-palette-event.ts";
import { createProjectWithPrompt, type StudioProject, useStudioProjects } from "../projects.ts";
import { useStudio } from "../studio-context.tsx";
import { ProfileMenu } from "./profile-menu.tsx";
import { ProjectMenuItems } from "./project-menu-items.tsx";
import { SidebarLink, SidebarRowMenu, SidebarSection } from "./sidebar-rows.tsx";
import { SidebarTaskList } from "./sidebar-tasks.tsx";
import { WhatsNewCard } from "./whats-new.tsx";

/** The studio's sidebar: pages, projects and tasks. */
export function StudioSidebar({ width, onShowWhatsNew }: { width: number; onShowWhatsNew: () => void }) {
  // Guests get a fixed text instead of `SidebarTaskList`, so the hooks that load and track tasks
  // don't run for them.
  const { guest } = useStudio();
  const signIn = useSignIn();
  return (
    <nav id="sidebar" aria-label="Primary" className="flex h-full flex-none flex-col bg-sunken" style={{ width }}>
      <SidebarTop />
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

/** Opens the sign-in dialog. Null if the person is signed in. */
type SignIn = (() => void) | null;
/**
 * Gives the components below a single value to test: a function means guest, null means signed in.
 */
function useSignIn(): SignIn {
  const { guest } = useStudio();
  const openAuth = useMaybeAuthModal()?.openAuth;
  // For a guest the result is a function even if there is no dialog provider. Clicking then does
  // nothing, but the rows still behave as they should for a guest.
  return guest ? () => openAuth?.("login") : null;
}

function SidebarTop() {
  const { toggleSidebar } = useStudio();
  const { history } = useRouter();
  // True when the window's own buttons overlap this corner; the left padding then grows from 18 to
  // 78 px so that the first button clears them.
  const inset = useTrafficLightInset();
  // Renders again after each navigation, which updates the back and forward buttons.
  useRouterState({ select: ({ location }) => location.state.__TSR_key });
  // Undefined in browsers without the Navigation API. Both arrows are then disabled, because there
  // is no way to tell whether a step exists. The steps themselves go through the router's history.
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
      <IconButton label={`Search (${keyLabel("Mod+K")})`} size="small" onClick={openCommandPalette}>
        <Search />
      </IconButton>
    </div>
  );
}

/**
 * Lists the main destinations, with New task and Search as fixed rows among the configurable
 * pages.
 */
function Destinations({ signIn }: { signIn: SignIn }) {
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const { first, more } = useStudioPages();
  // Renders one page as a row. It is highlighted on an exact match with `to` or, if `under` is
  // set, on any path that starts with it: `under` "/a/" also covers "/a/1". For a guest the row is
  // a plain button, so it has no address and isn't highlighted.
  const row = ({ name, icon: Sign, to, under, isNew }: StudioPage) => {
    const look = { icon: <Sign />, trailing: isNew && <Pill tone="outline">New</Pill> };
    return signIn ? (
      <Row key={name} {...look} onClick={signIn}>
        {name}
      </Row>
    ) : (
      <SidebarLink key={name} {...look} to={to} active={path === to || (under !== undefined && path.startsWith(under))}>
        {name}
      </SidebarLink>
    );
  };
  // Splits `first` in two, so that the computers page comes before Search and the others after it.
  // Both filters use the same test, so no page is lost or shown twice.
  const isComputers = ({ to }: StudioPage) => to === "/computers";
  return (
    <>
      <SidebarLink icon={<SquarePen />} to="/" active={path === "/"}>
        New task
      </SidebarLink>
      {first.filter(isComputers).map(row)}
      <Row icon={<Search />} onClick={openCommandPalette}>
        Search
      </Row>
      {first.filter((page) => !isComputers(page)).map(row)}
      {more.length > 0 && <More signIn={signIn} pages={more} />}
    </>
  );
}

/**
 * Collects the remaining pages in a menu beside the sidebar. `useNavigate` is called before the
 * guest branch because hooks must run in each render.
 */
function More({ signIn, pages }: { signIn: SignIn; pages: readonly StudioPage[] }) {
  const navigate = useNavigate();
  if (signIn) {
    return (
      <Row icon={<Ellipsis />} onClick={signIn}>
        More
      </Row>
    );
  }
  // The cast skips the router's check that `params` fits `to`, so each page's definition has to
  // supply a matching pair.
  return (
    <Menu side="right" trigger={<Row icon={<Ellipsis />}>More</Row>}>
      {pages.map(({ name, icon: Sign, to, params }) => (
        <MenuItem key={name} icon={<Sign />} onSelect={() => void navigate({ to, params } as NavigateOptions)}>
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
    // Without a project, for example after the prompt is cancelled, the person stays on the
    // current page.
    const project = await createProjectWithPrompt();
    if (project) void navigate({ to: "/projects/$id", params: { id: project.id } });
  }
  // `??` picks the sign-in function for guests and `create` for everyone else. Guests also see no
  // project rows, whatever `useStudioProjects` returns.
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
  // Each row selects its own boolean, so a navigation renders again only the rows whose highlight
  // changes.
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
  // The foot is also rendered for guests, hence the variant of the hook that may return nothing.
  // The empty fallback is deliberately not undefined: `ProfileMenu` then still stretches and keeps
  // the two buttons at the right edge.
  const name = useMaybeAuthenticatedApi()?.currentUser?.name ?? "";
  const navigate = useNavigate();
  return (
    <div className="flex h-13 flex-none items-center gap-1 border-t border-line px-3">
      {signIn ? (
        <Button className="w-full" onClick={signIn}>
          Sign in
        </Button>
      ) : (
        <>
          <ProfileMenu name={name} />
          <IconButton label="Computers" onClick={() => void navigate({ to: "/computers" })}>
            <Monitor />
          </IconButton>
          <IconButton label="What’s new" onClick={onShowWhatsNew}>
            <Sparkles />
          </IconButton>
        </>
      )}
    </div>
  );
}
