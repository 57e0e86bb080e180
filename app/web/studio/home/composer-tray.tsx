import type { ReactNode } from "react";
import { hasLocalBridge } from "../../task/engine-client.ts";
import {
  Button,
  type ButtonProps,
  Folder,
  Laptop,
  Menu,
  MenuItem,
  MenuLabel,
  MenuRadioGroup,
  MenuSeparator,
  Plus,
  Tooltip,
} from "../../ui/index.ts";
import { createProjectWithPrompt, useStudioProjects } from "../projects.ts";
import { TaskPlaceMenu } from "./place-menu.tsx";
import { type TaskPlace, thisComputer, thisComputerInside } from "./task-place.ts";

export type TrayProps = {
  place: TaskPlace;
  onPlaceChange: (place: TaskPlace) => void;
  projectId: string | null;
  onProjectChange: (id: string | null) => void;
  onUploadFiles: () => void;
  onUploadFolder: () => void;
  /** The task can't run on this computer. */
  cloudOnly: boolean;
};

/** Above the message box: where the task runs, and the project that will hold it. */
export function TaskComposerTray({ projectId, onProjectChange, ...place }: TrayProps) {
  return (
    <div className="flex min-w-0 flex-wrap items-center gap-1.5">
      {hasLocalBridge() ? <TaskPlaceMenu {...place} /> : <UploadChip {...place} />}
      <ProjectChip projectId={projectId} onChange={onProjectChange} />
    </div>
  );
}

type ChipProps = Omit<ButtonProps, "variant" | "size" | "children"> & {
  icon: ReactNode;
  label: string;
  /** Something was chosen here. */
  active?: boolean;
  tooltip?: string;
};
export function TrayChip({ icon, label, active, tooltip, className = "", ...props }: ChipProps) {
  const chip = (
    <Button {...props} variant="quiet" size="small" className={`gap-1.5 px-2.5 ${active ? "bg-tint text-ink" : ""} ${className}`}>
      {icon}
      <span className="max-w-40 truncate">{label}</span>
    </Button>
  );
  return tooltip ? <Tooltip label={tooltip}>{chip}</Tooltip> : chip;
}

/** In a browser, tasks run in the cloud and this computer only gives files. */
function UploadChip({ onUploadFiles, onUploadFolder }: Pick<TrayProps, "onUploadFiles" | "onUploadFolder">) {
  return (
    <Menu side="top" trigger={<TrayChip icon={<Laptop />} label={thisComputer()} />} className="max-w-70">
      <p className="px-2.5 pt-1.5 pb-1 text-small text-ink-soft">
        Tasks run in your Velmo cloud workspace. Bring files in from {thisComputerInside()}.
      </p>
      <MenuItem onSelect={onUploadFiles}>Upload files…</MenuItem>
      <MenuItem onSelect={onUploadFolder}>Upload a folder…</MenuItem>
    </Menu>
  );
}

function ProjectChip({ projectId, onChange }: { projectId: string | null; onChange: (id: string | null) => void }) {
  const projects = useStudioProjects();
  const chosen = projects.find(({ id }) => id === projectId);
  async function create() {
    const project = await createProjectWithPrompt();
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
            options={projects.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={onChange}
          />
          <MenuSeparator />
        </>
      )}
      {chosen && <MenuItem onSelect={() => onChange(null)}>No project</MenuItem>}
      <MenuItem icon={<Plus />} onSelect={() => void create()}>
        New project…
      </MenuItem>
    </Menu>
  );
}
