/** Icon of each cloud task, from the task's latest output. */
import { useEffect, useMemo, useRef } from "react";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import {
  AppWindow,
  Building2,
  FileText,
  Globe,
  type Icon,
  ImageIcon,
  LayoutGrid,
  Presentation,
  Table2,
  Workflow,
} from "../ui/index.ts";
import { useOutputs } from "./outputs.ts";

const KIND_ICONS: Record<string, Icon> = {
  site: Globe,
  website: Globe,
  document: FileText,
  spreadsheet: Table2,
  presentation: Presentation,
  diagram: Workflow,
  design: ImageIcon,
  building: Building2,
  app: AppWindow,
};

/** Returns the icon for an output kind. Tasks without an output get a default icon. */
export const taskIcon = (kind = ""): Icon => KIND_ICONS[kind] ?? LayoutGrid;

type TaskKind = { id: string; icon: string };
const NONE: never[] = [];

/** Returns the latest output kind of each workspace, by workspace id. */
export function useWorkspaceOutputKinds(): ReadonlyMap<string, TaskKind> {
  const { outputs = NONE } = useOutputs(useAuthenticatedApi().authenticatedApi);
  return useMemo(() => {
    // Later entries overwrite earlier ones, so the latest output wins.
    const oldestFirst = outputs.toSorted((a, b) => Number(a.lastActive) - Number(b.lastActive));
    return new Map(oldestFirst.map(({ workspaceId, output }) => [workspaceId, output ?? { id: "app", icon: "appWindow" }]));
  }, [outputs]);
}

/** Reloads the outputs when the number of workspaces changes. Pass null while that number is unknown. */
export function useKindsOfNewTasks(workspaces: number | null) {
  const { reload } = useOutputs(useAuthenticatedApi().authenticatedApi);
  const counted = useRef(workspaces);
  useEffect(() => {
    if (workspaces === null) return;
    const before = counted.current;
    counted.current = workspaces;
    if (before !== null && before !== workspaces) reload();
  }, [workspaces, reload]);
}
