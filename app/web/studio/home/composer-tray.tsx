/*
 * Draws the row of chips above the message box and reports what the person picks there. It holds
 * no state of its own: place and project come in as props, and each choice goes back through a
 * callback to the owner, which passes the new value down again. The local bridge decides between
 * the place menu and a plain upload menu. The project chip depends on the desktop application and
 * a cloud place together.
 */
import { hasLocalBridge } from "../../engine/engine-client.ts";
import { isDesktop } from "../../foundation/desktop.ts";
import {
  FileUp,
  Folder,
  FolderPlus,
  FolderUp,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  Upload,
  X,
} from "../../ui/index.ts";
import { createProjectWithPrompt, useStudioProjects } from "../projects.ts";
import { type PlaceProps, TaskPlaceMenu } from "./place-menu.tsx";
import { thisComputerInside } from "./task-place.ts";
import { TrayChip } from "./tray-chip.tsx";

type TrayProps = PlaceProps & { projectId: string | null; onProjectChange: (id: string | null) => void };

/** Controls above the message box: where the task runs and, for cloud tasks, its project. */
export function TaskComposerTray({ projectId, onProjectChange, ...place }: TrayProps) {
  // Switching to a local place only hides the project chip. `onProjectChange` isn't called, so the
  // owner's `projectId` stays as it was and shows again when the place is back to cloud.
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-1.5">
      {hasLocalBridge() ? <TaskPlaceMenu {...place} /> : <UploadChip {...place} />}
      {/* Projects are stored by the desktop application. */}
      {place.place.kind === "cloud" && isDesktop() && <ProjectChip projectId={projectId} onChange={onProjectChange} />}
    </div>
  );
}

/** Upload menu for browsers, where tasks always run in the cloud. */
function UploadChip({ onUploadFiles, onUploadFolder }: Pick<TrayProps, "onUploadFiles" | "onUploadFolder">) {
  // Both items only call back: the file inputs that they open belong to the owner of the tray.
  return (
    <Menu side="top" trigger={<TrayChip icon={<Upload />} label="Upload" />} className="max-w-70">
      <p className="px-2.5 pt-1.5 pb-1 text-small text-ink-soft">
        Tasks run in your Velmo cloud workspace. Bring files in from {thisComputerInside()}.
      </p>
      <MenuItem icon={<FileUp />} onSelect={onUploadFiles}>
        Upload files…
      </MenuItem>
      <MenuItem icon={<FolderUp />} onSelect={onUploadFolder}>
        Upload a folder…
      </MenuItem>
    </Menu>
  );
}

/**
 * Menu to pick, clear or create a project. The list comes from the projects hook, the selection
 * from the owner.
 */
function ProjectChip({ projectId, onChange }: { projectId: string | null; onChange: (id: string | null) => void }) {
  const projects = useStudioProjects();
  // Undefined for a null id and also for an id that isn't in the list. In both cases the chip
  // reads "Choose project" and the "No project" item is left out, but `projectId` itself isn't
  // reset.
  const chosen = projects.find(({ id }) => id === projectId);
  async function create() {
    const project = await createProjectWithPrompt();
    // Without a project as the result, the current selection stays. A new project is selected at
    // once.
    if (project) onChange(project.id);
  }
  return (
    <Menu
      side="top"
      trigger={<TrayChip icon={<Folder />} label={chosen?.name ?? "Choose project"} active={chosen !== undefined} />}
      className="min-w-50"
    >
      {projects.length > 0 && (
        <>
          <MenuLabel>Projects</MenuLabel>
          <MenuRadioGroup
            value={chosen?.id ?? ""}
            options={projects.map(({ id, name }) => ({ value: id, icon: <Folder />, label: name }))}
            onChange={onChange}
          />
          <MenuSeparator />
        </>
      )}
      {chosen && (
        <MenuItem icon={<X />} onSelect={() => onChange(null)}>
          No project
        </MenuItem>
      )}
      <MenuItem icon={<FolderPlus />} onSelect={() => void create()}>
        New project…
      </MenuItem>
    </Menu>
  );
}
