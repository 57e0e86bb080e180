/** Projects group cloud tasks. They are stored on this computer, separately for each account, and shared by all windows. */
import { askForName, askToConfirm } from "../foundation/dialogs.tsx";
import { defineSetting, useSetting } from "../foundation/setting.ts";

export type StudioProject = {
  id: string;
  name: string;
  /** In ms since 1970. */
  created: number;
  /** Most recently added task first. */
  taskIds: string[];
};

export const STUDIO_PROJECTS_KEY = "velmo:studio-projects";

function parse(text: string | null): StudioProject[] {
  const stored: unknown = JSON.parse(text ?? "[]");
  if (!Array.isArray(stored)) return [];
  return stored
    .filter((item) => typeof item?.id === "string" && typeof item.name === "string" && Array.isArray(item.taskIds))
    .map(({ id, name, created, taskIds }) => ({
      id,
      name,
      created: Number.isFinite(created) ? created : 0,
      taskIds: taskIds.filter((taskId: unknown) => typeof taskId === "string"),
    }));
}

const projects = defineSetting(STUDIO_PROJECTS_KEY, parse, { forAccount: true });
/** Returns the projects, newest first. */
export const readStudioProjects = projects.get;
export const writeStudioProjects = projects.set;
export const useStudioProjects = () => useSetting(projects)[0];

export function createStudioProject(name: string): StudioProject {
  const id = Math.random().toString(36).slice(2, 10) || "0";
  const project = { id, name: name.trim() || "Untitled project", created: Date.now(), taskIds: [] };
  writeStudioProjects([project, ...readStudioProjects()]);
  return project;
}

export function renameStudioProject(id: string, name: string): void {
  const next = name.trim();
  if (!next) return;
  writeStudioProjects(readStudioProjects().map((project) => (project.id === id ? { ...project, name: next } : project)));
}

/** Deletes only the project. Its tasks stay in the task list. */
export function deleteStudioProject(id: string): void {
  writeStudioProjects(readStudioProjects().filter((project) => project.id !== id));
}

/** Moves a task to a project, or out of its project with null. A task is in at most one project. */
export function moveTaskToProject(taskId: string, projectId: string | null): void {
  writeStudioProjects(
    readStudioProjects().map((project) => {
      const others = project.taskIds.filter((id) => id !== taskId);
      return { ...project, taskIds: project.id === projectId ? [taskId, ...others] : others };
    }),
  );
}
export const projectOfTask = (projects: readonly StudioProject[], taskId: string) =>
  projects.find((project) => project.taskIds.includes(taskId));

/** Asks for a name and creates the project. Returns null if cancelled. */
export async function createProjectWithPrompt(): Promise<StudioProject | null> {
  const name = await askForName({
    title: "Create project",
    label: "Project name",
    placeholder: "Give your project a name",
    confirmLabel: "Create",
    icon: "project",
  });
  return name === null ? null : createStudioProject(name);
}

/** Asks for a new name. Returns whether the name has changed. */
export async function renameProjectWithPrompt({ id, name }: StudioProject): Promise<boolean> {
  const next = await askForName({
    title: "Rename project",
    label: "Project name",
    initial: name,
    confirmLabel: "Save",
    icon: "project",
  });
  if (next === null || next === name) return false;
  renameStudioProject(id, next);
  return true;
}

/** Asks for confirmation. Returns whether the project was deleted. */
export async function deleteProjectWithConfirm({ id, name }: StudioProject): Promise<boolean> {
  const sure = await askToConfirm({
    title: "Delete project",
    message: `Delete “${name}”? Its tasks are kept and stay in your task list.`,
    confirmLabel: "Delete",
  });
  if (sure) deleteStudioProject(id);
  return sure;
}
