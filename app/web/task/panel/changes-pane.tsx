import type { ComponentType } from "react";
import type { EditedFile } from "../edited-files.ts";
import type { Asked } from "./panel-tabs.ts";

export type ChangesPaneProps = {
  sessionId: string;
  folder: string;
  /** A change of either asks for the list to be read again. */
  refreshKey: number;
  revision: number;
  working: boolean;
  /** What the task's own tool calls say they changed. */
  fromTools: readonly EditedFile[];
  /** Unknown until the folder's Git state was read. */
  gitRepo?: boolean;
  /** The file to unfold and mark. */
  focusChange: Asked<{ path: string }>;
  onCount: (rows: number) => void;
  /** At least one file was put back. */
  onFilesChanged: () => void;
};

/** What the task changed. Not built yet: its tab is not shown. */
export const ChangesPane = null as ComponentType<ChangesPaneProps> | null;
