import type { ComponentType } from "react";
import type { PlanItem } from "../../../bridge/records.ts";
import type { TaskStatus } from "../task-status.ts";

export type PlanTabProps = { todos: readonly PlanItem[]; task: TaskStatus };

/** The agent's plan and how far it is. Not built yet: its tab is not shown. */
export const PlanTab = null as ComponentType<PlanTabProps> | null;
