import type { ComponentType } from "react";

export type ActivityFeedProps = {
  sessionId: string;
  folder: string;
  /** `changed`: the task created or edited the file, and did not only read it. */
  onOpenFile: (path: string, changed: boolean) => void;
  /** Shows a command's whole output, by its entry's id. */
  onOpenOutput: (entryId: string) => void;
};

/** The agent's steps as they happen. Not built yet: their tab is not shown. */
export const ActivityFeed = null as ComponentType<ActivityFeedProps> | null;
