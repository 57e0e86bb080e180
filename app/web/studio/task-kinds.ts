/** What each cloud task made last, which is the sign that it wears. */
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

/** By the id of a kind; one sign for all that made nothing yet. */
export const taskIcon = (kind = ""): Icon => KIND_ICONS[kind] ?? LayoutGrid;

type TaskKind = { id: string; icon: string };
const NONE: never[] = [];

/** By the workspace's id. */
export function useTaskKinds(): ReadonlyMap<string, TaskKind> {
  const { outputs = NONE } = useOutputs(useAuthenticatedApi().authenticatedApi);
  return useMemo(() => {
    // The newest comes last and stays.
    const oldestFirst = outputs.toSorted((a, b) => Number(a.lastActive) - Number(b.lastActive));
    return new Map(oldestFirst.map(({ workspaceId, output }) => [workspaceId, output ?? { id: "app", icon: "appWindow" }]));
  }, [outputs]);
}

/** Asks again when the number of workspaces changes; null while it isn't known. */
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
