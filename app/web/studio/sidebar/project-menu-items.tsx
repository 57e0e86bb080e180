/*
 * Supplies the Rename and Delete items of a project and leaves the menu around them to the caller,
 * which also chooses the wording of the delete item.
 */
import { useNavigate, useRouterState } from "@tanstack/react-router";
import { MenuItem, Pencil, Trash2 } from "../../ui/index.ts";
import { deleteProjectWithConfirm, renameProjectWithPrompt, type StudioProject } from "../projects.ts";

/** Menu items of a project. Deleting the project whose page is open navigates to the home page. */
export function ProjectMenuItems({ project, deleteLabel }: { project: StudioProject; deleteLabel: string }) {
  // Selecting a boolean instead of the path means that the items render again only when the answer
  // changes.
  const onItsPage = useRouterState({ select: ({ location }) => location.pathname === `/projects/${project.id}` });
  const navigate = useNavigate();
  return (
    <>
      <MenuItem icon={<Pencil />} onSelect={() => void renameProjectWithPrompt(project)}>
        Rename
      </MenuItem>
      <MenuItem
        icon={<Trash2 />}
        danger
        onSelect={async () => {
          // The confirmation and the deletion come first. A falsy result keeps the person on the
          // page, since the project is still there.
          if ((await deleteProjectWithConfirm(project)) && onItsPage) void navigate({ to: "/" });
        }}
      >
        {deleteLabel}
      </MenuItem>
    </>
  );
}
