/*
 * Draws the page of one project: its name and menu, its tasks, and a composer that receives the
 * project's id. The route component takes the id from the URL, and the page looks it up among the
 * stored projects, so an id without a project is an ordinary case with its own empty state. A
 * project holds only task ids. Titles and times come from the sidebar's workspace list and are
 * joined by id, which is why that list's loading and failure also show up here.
 */
import { Link, Navigate, useNavigate, useParams } from "@tanstack/react-router";
import type { BrimloSummary } from "../../../server-api/index.ts";
import { formatTimeAgo } from "../../common/amounts.ts";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { Button, Ellipsis, EmptyState, Folder, LayoutGrid, Menu } from "../ui/index.ts";
import { HomeComposer } from "./home/home-composer.tsx";
import { OutputFormatBadge } from "./output-badge.tsx";
import { PageBody, PageHead } from "./page-head.tsx";
import { createProjectWithPrompt, type StudioProject, useStudioProjects } from "./projects.ts";
import { CloudTasksFailed } from "./sidebar/cloud-tasks-failed.tsx";
import { ProjectMenuItems } from "./sidebar/project-menu-items.tsx";
import { taskIcon, useWorkspaceOutputKinds } from "./task-kinds.ts";
import { StudioTopBar } from "./top-bar.tsx";
import { useSidebarWorkspaces } from "./workspaces.tsx";
import "./home/home.css";

/** Page of the route `/projects/$id`. Projects are stored by the desktop application; in a browser it redirects to the home page. */
export function ProjectRoute() {
  const { id } = useParams({ from: "/projects/$id" });
  // The key makes React mount a fresh page when the id changes, so no component state passes from
  // one project to the next. With replace, the redirect leaves no history entry that would send
  // the Back button here again.
  return isDesktop() ? <ProjectPage key={id} projectId={id} /> : <Navigate to="/" replace />;
}

function ProjectPage({ projectId }: { projectId: string }) {
  const project = useStudioProjects().find(({ id }) => id === projectId);
  // Uses || instead of ?? so that the fallback covers both a missing project and a stored project
  // whose name is empty, which the parser of the projects accepts.
  useDocumentTitle(project?.name || "Project");
  const navigate = useNavigate();
  async function begin() {
    // The result is null if the dialog was cancelled, and then the page stays as it is. Otherwise
    // the project is already written to the setting when the promise resolves, so the page
    // navigated to can find it.
    const made = await createProjectWithPrompt();
    if (made) void navigate({ to: "/projects/$id", params: { id: made.id } });
  }
  return (
    <div className="flex h-full flex-col">
      {project ? <StudioTopBar /> : <PageHead title="Project" />}
      {project ? (
        <div className="home-scroll">
          <div className="mx-auto w-[min(720px,100%-48px)] flex-1 pt-8 pb-4">
            <ProjectHeader project={project} />
            <ProjectTasks taskIds={project.taskIds} />
          </div>
          <HomeComposer projectId={project.id} />
        </div>
      ) : (
        <PageBody>
          <EmptyState
            gone
            icon={<Folder />}
            title="This project no longer exists"
            description="Its tasks are kept and stay in your task list."
            actionLabel="New project"
            onAction={() => void begin()}
          />
        </PageBody>
      )}
    </div>
  );
}

function ProjectHeader({ project }: { project: StudioProject }) {
  // In a flex row, truncate works only because min-w-0 lets the heading become narrower than its
  // text. The title attribute keeps a shortened name readable.
  return (
    <header className="flex items-center gap-3">
      <span className="ui-tile flex-none">
        <Folder />
      </span>
      <h1 className="min-w-0 flex-1 truncate text-title" title={project.name}>
        {project.name}
      </h1>
      <Menu
        trigger={
          <Button variant="quiet" data-square="" aria-label="Project options" className="-mr-2.25">
            <Ellipsis />
          </Button>
        }
      >
        <ProjectMenuItems project={project} deleteLabel="Delete project" />
      </Menu>
    </header>
  );
}

function ProjectTasks({ taskIds }: { taskIds: readonly string[] }) {
  const { favorites, recent, brimlosLoading, brimlosFailed } = useSidebarWorkspaces();
  const kinds = useWorkspaceOutputKinds();
  // A workspace that is in both lists ends up as one entry, because a later pair with the same id
  // overwrites the earlier one.
  const known = new Map([...favorites, ...recent].map((workspace) => [workspace.id, workspace]));
  // Keeps the project's order, most recently added first, and not that of the sidebar. An id
  // without a known workspace becomes an empty array and disappears: with b and a known, the ids
  // b, x, a give b, a.
  const tasks = taskIds.flatMap((id) => known.get(id) ?? []);
  // While the list is loading, a project with tasks must not look empty.
  const waiting = taskIds.length > 0 && !known.size;
  // Tasks that can be shown come before every message. Loading and failure are reported only while
  // no workspace at all is known; once some are known but none belongs to this project, the last
  // text appears.
  return (
    <section aria-labelledby="project-tasks" className="mt-7">
      <h2 id="project-tasks" className="pb-1.5 font-medium">
        Tasks
      </h2>
      {tasks.length > 0 ? (
        <ul className="divide-y divide-line overflow-hidden rounded-card border border-line bg-surface">
          {tasks.map((task) => (
            <li key={task.id}>
              <TaskLink task={task} kind={kinds.get(task.id)} />
            </li>
          ))}
        </ul>
      ) : waiting && brimlosLoading ? (
        <p className="text-ink-faint">Loading…</p>
      ) : waiting && brimlosFailed ? (
        <CloudTasksFailed />
      ) : (
        <p className="text-ink-soft">
          No tasks yet. Start one below, or move a task here from its menu in the sidebar. Tasks on this computer can’t be in a
          project.
        </p>
      )}
    </section>
  );
}

/** Aligned so that the task title is below the project name. */
function TaskLink({ task: { id, title, lastActive }, kind }: { task: BrimloSummary; kind?: { id: string; icon: string } }) {
  return (
    <Link
      to="/workspace/$id"
      params={{ id }}
      className="flex h-12 items-center gap-4 pr-4 pl-2.75 text-inherit no-underline hover:bg-tint focus-visible:-outline-offset-2"
    >
      {kind ? (
        <OutputFormatBadge icon={kind.icon} sign={taskIcon(kind.id)} />
      ) : (
        <span className="grid size-7 flex-none place-content-center rounded-control bg-sunken text-ink-soft">
          <LayoutGrid className="size-3.5" />
        </span>
      )}
      <span className={`min-w-0 flex-1 truncate ${title ? "font-medium" : "text-ink-soft"}`} dir="auto">
        {title || "Untitled task"}
      </span>
      <span className="flex-none text-ink-soft tabular-nums">{formatTimeAgo(lastActive)}</span>
    </Link>
  );
}
