/*
 * Turns the tasks on this computer into sidebar rows and carries out the actions of their menus.
 * `useLocalTaskRows` joins the task list, the badges and the current path into row data, which the
 * task list later merges with the cloud rows. Each row keeps its own error text: rename, delete
 * and the folder actions run through `attempt`, which sets or clears it. The text stays below the
 * row until it is dismissed, a later action succeeds or Edit is chosen.
 */
import { useNavigate, useRouterState } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { localTaskTitle } from "../../../common/local-task-title.ts";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { BADGE_LABELS, type TaskBadge, useTaskBadges } from "../../engine/task-badges.ts";
import {
  deleteLocalTask,
  type ListedTask,
  renameLocalTask,
  setLocalTaskPin,
  taskTime,
  useLocalTaskList,
} from "../../engine/task-list.ts";
import { requestTaskPanel } from "../../engine/task-panel-request.ts";
import { askForName, askToConfirm } from "../../foundation/dialogs.tsx";
import { errorMessageOr } from "../../foundation/errors.ts";
import {
  CircleAlert,
  ExternalLink,
  FolderOpen,
  Laptop,
  MenuItem,
  MenuSeparator,
  Pencil,
  Pin,
  PinOff,
  Spinner,
  SquarePen,
  Trash2,
} from "../../ui/index.ts";
import { SidebarLink, SidebarRowMenu, type TaskRow } from "./sidebar-rows.tsx";

/** Returns the tasks on this computer as sidebar rows. */
export function useLocalTaskRows(): TaskRow[] {
  const tasks = useLocalTaskList();
  const markOf = useTaskBadges();
  const path = useRouterState({ select: ({ location }) => location.pathname });
  // `pinned` and `time` are repeated beside the finished element because sorting needs them and
  // can't look inside `row`.
  return tasks.map((task) => ({
    id: task.id,
    pinned: task.pinned,
    time: taskTime(task),
    row: <SidebarLocalTaskRow task={task} mark={markOf(task.id)} active={path === `/local/${task.id}`} />,
  }));
}

/** Replaces the icon of a task row while the task has a badge. */
export function TaskMarkSign({ mark }: { mark: TaskBadge }) {
  // The icons carry no text, so the wrapper acts as an image with the badge's label. A badge other
  // than "working" and "new" falls through to the warning sign; a new kind of badge needs an entry
  // in `BADGE_LABELS` and perhaps a branch here.
  return (
    <span
      role="img"
      aria-label={BADGE_LABELS[mark]}
      title={BADGE_LABELS[mark]}
      className="grid size-4 flex-none place-content-center"
    >
      {mark === "working" ? (
        <Spinner className="size-3! text-live" />
      ) : mark === "new" ? (
        <span className="size-2 rounded-full bg-accent" />
      ) : (
        <CircleAlert className="text-warn" />
      )}
    </span>
  );
}

/**
 * One local task with its link, its options menu and the error of its last failed action.
 */
function SidebarLocalTaskRow({ task, mark, active }: { task: ListedTask; mark: TaskBadge | null; active: boolean }) {
  const { id, directory, pinned } = task;
  const navigate = useNavigate();
  const [error, setError] = useState<string | null>(null);
  const title = localTaskTitle(task.title);
  // Undefined without a local bridge. `open` and `reveal` are tested separately below, so the menu
  // shows just the folder actions that exist, and the separator only if there is at least one.
  const files = getLocalBridge()?.files;

  /** Runs `work` and clears an earlier error, or shows why it failed. */
  async function attempt(work: () => Promise<void>, failure: string) {
    // Awaiting inside the `try` catches rejected promises as well as direct throws. The returned
    // promise therefore doesn't reject on a failure of `work`, and callers can drop it with
    // `void`.
    try {
      await work();
      // Runs after the work has succeeded, so an earlier message stays visible while a retry is in
      // progress.
      setError(null);
    } catch (problem) {
      setError(errorMessageOr(problem, failure));
    }
  }
  async function rename() {
    // Starts from the stored title and not from the displayed one. The field is empty when the
    // displayed title is "New task", so the person doesn't have to erase that text first.
    const initial = title === "New task" ? "" : (task.title ?? "");
    const request = { title: "Rename task", label: "Task name", initial, confirmLabel: "Save", icon: "rename" } as const;
    const name = await askForName(request);
    // A missing, empty or unchanged name ends here without a request.
    if (name && name !== initial) await attempt(() => renameLocalTask(task, name), "The task could not be renamed.");
  }
  async function remove() {
    const folder = baseName(directory);
    const sure = await askToConfirm({
      title: `Delete ${title}?`,
      message: `The task and its chat are deleted. The folder ${folder} and every file in it stay on this computer.`,
      confirmLabel: "Delete",
    });
    if (!sure) return;
    // The deletion and the navigation share one `attempt`: if `deleteLocalTask` throws, the
    // navigation is skipped and the error appears under the row. The path is read afresh because
    // `active` belongs to the render in which Delete was chosen and may be outdated by now.
    await attempt(async () => {
      await deleteLocalTask(task);
      // Navigate only if the person is still on the deleted task's page.
      if (window.location.pathname === `/local/${task.id}`) void navigate({ to: "/" });
    }, "The task could not be deleted.");
  }
  // Builds the menu item for either folder action. `show` is passed as a bare function and called
  // without its object, so the bridge methods must not depend on `this`.
  const folderItem = (icon: ReactNode, label: string, show: NonNullable<typeof files>["open"]) => (
    <MenuItem
      icon={icon}
      onSelect={() =>
        void attempt(async () => {
          // The bridge reports a failure in its answer instead of throwing. Turning it into an
          // error lets `attempt` show the bridge's own message.
          const answer = await show(directory, "");
          if (!answer.ok) throw new Error(answer.error);
        }, "The folder could not be opened.")
      }
    >
      {label}
    </MenuItem>
  );

  // A badge takes precedence over the pin icon, and the pin over the laptop. The title is
  // emphasized for badges that call for attention, but not for "working". The error stands outside
  // the row's menu wrapper, so right-clicking it doesn't open the task menu.
  return (
    <>
      <SidebarRowMenu
        label={`Options for ${title}`}
        items={
          <>
            <MenuItem
              icon={<SquarePen />}
              onSelect={() => {
                // Edit doesn't go through `attempt`, so it clears an old error itself. The panel
                // is requested before navigating, so that the request already exists when the
                // task's page opens.
                setError(null);
                requestTaskPanel(id, "files");
                void navigate({ to: "/local/$id", params: { id } });
              }}
            >
              Edit
            </MenuItem>
            <MenuItem icon={<Pencil />} onSelect={() => void rename()}>
              Rename…
            </MenuItem>
            <MenuItem icon={<Trash2 />} danger onSelect={() => void remove()}>
              Delete…
            </MenuItem>
            {(files?.open || files?.reveal) && <MenuSeparator />}
            {files?.open && folderItem(<ExternalLink />, "Open with default app", files.open)}
            {files?.reveal && folderItem(<FolderOpen />, "Show in folder", files.reveal)}
            <MenuSeparator />
            <MenuItem icon={pinned ? <PinOff /> : <Pin />} onSelect={() => setLocalTaskPin(id, !pinned)}>
              {pinned ? "Remove from favorites" : "Add to favorites"}
            </MenuItem>
          </>
        }
      >
        <SidebarLink
          to="/local/$id"
          params={{ id }}
          title={directory}
          icon={mark ? <TaskMarkSign mark={mark} /> : pinned ? <Pin /> : <Laptop />}
          active={active}
        >
          {mark && mark !== "working" ? <span className="font-medium">{title}</span> : title}
        </SidebarLink>
      </SidebarRowMenu>
      {error && (
        <p role="alert" className="mx-2.25 my-1 text-small text-bad">
          {error}{" "}
          <button type="button" className="underline" onClick={() => setError(null)}>
            Dismiss
          </button>
        </p>
      )}
    </>
  );
}
