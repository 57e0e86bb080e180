/*
 * Shows cloud and local tasks as one ordered list and adds rows in batches as the person scrolls.
 * Cloud tasks come from the workspaces context, local ones from `useLocalTaskRows`, and
 * `orderTasks` merges them. The `followed` setting remembers cloud tasks that were seen running:
 * one effect adds ids when a new list arrives, another removes the id of the open page. A
 * remembered task that no longer runs gets the "new" badge.
 */
import { useRouterState } from "@tanstack/react-router";
import { Fragment, memo, useEffect, useMemo, useRef, useState } from "react";
import type { BrimloSummary } from "../../../../server-api/index.ts";
import type { TaskBadge } from "../../engine/task-badges.ts";
import { useTaskListRecovery } from "../../engine/task-list.ts";
import { askForName } from "../../foundation/dialogs.tsx";
import { defineSetting, useSetting } from "../../foundation/setting.ts";
import {
  Folder,
  FolderInput,
  MenuItem,
  MenuSeparator,
  MenuSub,
  Pencil,
  Pin,
  PinOff,
  TextButton,
  Trash2,
  Undo2,
  UserPlus,
} from "../../ui/index.ts";
import { moveTaskToProject, projectOfTask, type StudioProject, useStudioProjects } from "../projects.ts";
import { taskIcon, useKindsOfNewTasks, useWorkspaceOutputKinds } from "../task-kinds.ts";
import { useSidebarWorkspaces } from "../workspaces.tsx";
import { CloudTasksFailed } from "./cloud-tasks-failed.tsx";
import { TaskMarkSign, useLocalTaskRows } from "./sidebar-local-tasks.tsx";
import { SidebarLink, SidebarRowMenu, type TaskRow } from "./sidebar-rows.tsx";
import { orderTasks } from "./task-order.ts";

/** Ids of cloud tasks that were running while another page was open. They keep a badge until the person opens them. */
const followed = defineSetting("velmo:followed-cloud-tasks", (stored): string[] => JSON.parse(stored ?? "[]"));

/** List of all tasks, in the cloud and on this computer. Memoized, so that resizing the sidebar doesn't render hundreds of rows. */
export const SidebarTaskList = memo(function SidebarTaskList() {
  const { favorites, recent, brimlosLoading, brimlosFailed } = useSidebarWorkspaces();
  const projects = useStudioProjects();
  // Number of rows rendered so far. It grows in steps and starts over when the section is folded
  // and opened again.
  const [shown, setShown] = useState(ROWS_AT_ONCE);
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const kinds = useWorkspaceOutputKinds();
  // While the list is loading, null is passed instead of a count, so that an unfinished list isn't
  // taken for a real number of tasks.
  useKindsOfNewTasks(brimlosLoading ? null : favorites.length + recent.length);
  // Memoized because the first effect below depends on its identity. A new array on each render
  // would run that effect each time and bring back ids that the second effect has just removed.
  const workspaces = useMemo(() => [...favorites, ...recent], [favorites, recent]);
  const [marked, mark] = useSetting(followed);
  // Update only when a new list arrives: the previous list still marks a task as running whose answer the person has already seen.
  useEffect(() => {
    // Read directly from the setting instead of using `marked`, which would then have to be a
    // dependency and would run the effect after each removal.
    const before = followed.get();
    // Keeps running tasks and those already remembered, and drops ids missing from the list. With
    // a and c remembered, and a list of a (idle), b (working) and d (idle), the result is a and b:
    // a now shows "new", b shows "working".
    const next = workspaces.filter(({ id, working }) => working || before.includes(id)).map(({ id }) => id);
    // An empty list changes nothing; otherwise it would erase the remembered ids. Comparing the
    // joined ids avoids storing an identical list again.
    if (workspaces.length && String(next) !== String(before)) mark(next);
  }, [workspaces, mark]);
  useEffect(() => {
    // On `/workspace/b`, the ids a and b become just a. A task that runs while its page is open is
    // thus added and removed again, and gets no "new" badge if it finishes there. If the person
    // leaves earlier, the next list that reports it as working adds it again.
    const others = marked.filter((id) => path !== `/workspace/${id}`);
    // The filter can only remove ids, so comparing lengths is enough to detect a change. Without
    // the test, each write could trigger the effect again.
    if (others.length < marked.length) mark(others);
  }, [marked, path, mark]);
  // A `lastActive` that isn't a number becomes 0 and puts the task at the end of the unpinned
  // ones. NaN would make the comparison in `orderTasks` inconsistent.
  const cloud = workspaces.map((workspace) => ({
    id: workspace.id,
    pinned: workspace.pinned,
    time: Number(workspace.lastActive) || 0,
    row: (
      <SidebarCloudTaskRow
        workspace={workspace}
        kind={kinds.get(workspace.id)?.id}
        mark={workspace.working ? "working" : marked.includes(workspace.id) ? "new" : null}
        active={path === `/workspace/${workspace.id}`}
        projects={projects}
      />
    ),
  }));
  // `useLocalTaskRows` is a hook although it stands in an argument. It and `useTaskListRecovery`
  // must stay above the early return, so that each render calls the same hooks.
  const tasks = orderTasks<TaskRow>(cloud, useLocalTaskRows());
  // A failed load is reported only when there are no cloud rows to show.
  const missing = brimlosFailed && !cloud.length;
  const lost = useTaskListRecovery();
  // The placeholder appears only when there is neither a row nor a failure to report. With a
  // failure, the messages below are rendered even though the list is empty.
  if (!tasks.length && !missing && !lost.problem) {
    return <p className="px-2.25 py-1.5 text-ink-faint">{brimlosLoading || lost.loading ? "Loading…" : "No tasks yet"}</p>;
  }
  // With 130 tasks, 60 rows are rendered, then 120, then all 130, and the sentinel disappears
  // because 180 exceeds the total. `key={shown}` mounts a new sentinel for each batch, which is
  // what gives it a current callback and a fresh observer.
  return (
    <>
      {tasks.slice(0, shown).map(({ id, row }) => (
        <Fragment key={id}>{row}</Fragment>
      ))}
      {shown < tasks.length && <MoreRows key={shown} onReached={() => setShown(shown + ROWS_AT_ONCE)} />}
      {missing && <CloudTasksFailed className="px-2.25 py-1.5" />}
      {lost.problem && (
        <p className="px-2.25 py-1.5 text-ink-soft">
          Your tasks on this computer didn’t load. {lost.problem} <TextButton onClick={lost.reload}>Try again</TextButton>
        </p>
      )}
    </>
  );
});

/**
 * Size of the first batch and of each further one.
 */
const ROWS_AT_ONCE = 60;

/** Sentinel after the rendered rows. More rows are rendered when it comes within 600 px of the viewport. */
function MoreRows({ onReached }: { onReached: () => void }) {
  const end = useRef<HTMLDivElement>(null);
  // Keeps the callback from the first render of this instance. That is enough because the parent
  // replaces the instance whenever `shown` changes, and calling it twice just sets the same number
  // again.
  const reached = useRef(onReached);
  useEffect(() => {
    // An observer reports once right after it starts, so a new sentinel that is still within the
    // margin immediately asks for the next batch. The scrolling list is the root because the
    // margin extends the root's box, not that of a scroll container inside it.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && reached.current(), {
      root: end.current?.closest(".studio-sidebar-list"),
      rootMargin: "600px",
    });
    observer.observe(end.current!);
    return () => observer.disconnect();
  }, []);
  return <div ref={end} className="h-px" />;
}

/**
 * Receives `mark` and `active` as finished values instead of `marked` and `path`. Rows whose
 * values stay the same can then skip rendering after a navigation, as long as the workspace and
 * project objects are also the same.
 */
const SidebarCloudTaskRow = memo(function SidebarCloudTaskRow({
  workspace,
  kind = "",
  mark,
  active,
  projects,
}: {
  workspace: BrimloSummary;
  kind?: string;
  mark: TaskBadge | null;
  active: boolean;
  projects: readonly StudioProject[];
}) {
  const { onTogglePin, onRename, onShare, onDelete } = useSidebarWorkspaces();
  const { id, title, pinned, owner, role } = workspace;
  const holder = projectOfTask(projects, id);
  // Compares by identity, so `projectOfTask` has to return an element of `projects`; otherwise the
  // current project would be offered as a target too.
  const others = projects.filter((project) => project !== holder);
  // A pin hides the icon of the task's kind, and a badge hides both.
  const KindIcon = pinned ? Pin : taskIcon(kind);

  async function rename() {
    const name = await askForName({
      title: "Rename task",
      label: "Task name",
      initial: title,
      confirmLabel: "Save",
      icon: "rename",
    });
    // Null means that no name was given. It and an unchanged title skip the request.
    if (name !== null && name !== title) await onRename(workspace, name);
  }

  // The menu depends on the person's relation to the task: the role "use" loses Rename, and a set
  // `owner` hides Share and changes the last label from Delete to Remove. Both labels call the
  // same `onDelete`.
  return (
    <SidebarRowMenu
      label={`Options for ${title || "task"}`}
      items={
        <>
          <MenuItem icon={pinned ? <PinOff /> : <Pin />} onSelect={() => void onTogglePin(workspace)}>
            {pinned ? "Remove from favorites" : "Add to favorites"}
          </MenuItem>
          {role !== "use" && (
            <MenuItem icon={<Pencil />} onSelect={() => void rename()}>
              Rename
            </MenuItem>
          )}
          {!owner && (
            <MenuItem icon={<UserPlus />} onSelect={() => onShare(workspace)}>
              Share
            </MenuItem>
          )}
          {others.length > 0 && (
            <MenuSub icon={<FolderInput />} label="Move to…">
              {others.map((project) => (
                <MenuItem
                  key={project.id}
                  icon={<Folder />}
                  aria-label={`Move to ${project.name}`}
                  onSelect={() => moveTaskToProject(id, project.id)}
                >
                  {project.name}
                </MenuItem>
              ))}
            </MenuSub>
          )}
          {holder && (
            <MenuItem icon={<Undo2 />} onSelect={() => moveTaskToProject(id, null)}>
              Remove from {holder.name}
            </MenuItem>
          )}
          <MenuSeparator />
          <MenuItem icon={<Trash2 />} danger onSelect={() => onDelete(workspace)}>
            {owner ? "Remove" : "Delete"}
          </MenuItem>
        </>
      }
    >
      <SidebarLink to="/workspace/$id" params={{ id }} icon={mark ? <TaskMarkSign mark={mark} /> : <KindIcon />} active={active}>
        {mark === "new" ? <span className="font-medium">{title || "Untitled task"}</span> : title || "Untitled task"}
      </SidebarLink>
    </SidebarRowMenu>
  );
});
