import type { ComponentType } from "react";

/** `visible`: the person sees the shells, and not only the panel that holds them. */
export type TerminalTabsProps = { folder: string; visible: boolean };

/** The person's own shells in the task's folder. Not built yet: their tab is not shown. */
export const TerminalTabs = null as ComponentType<TerminalTabsProps> | null;
