/** Blueprints, which people know as templates: an app's code, kept for others to start from. */

/** A picture of 16:9, which the page made small. */
export type BlueprintScreenshot = { mimeType: "image/jpeg"; content: Uint8Array };

/** How people who start from a template read of one of the app's connections. */
export type BlueprintAnnotation = {
  title: string;
  description: string;
  /** Offers them the very resource that the app uses now. */
  suggestValue: boolean;
};

/** One that was made in a workspace, as people see it there. */
export type WorkspaceBlueprint = {
  id: string;
  title: string;
  description: string;
  /** Counts how often its code was taken. */
  version: number;
  codeVersionDate: Date;
  screenshotUrl?: string;
};

/** What anybody with the link sees. */
export type Blueprint = {
  id: string;
  metadata: { title: string; description?: string; version: number; author: { name: string }; lastUpdated: Date };
  screenshotUrl?: string;
};

/** A field that is missing stays as it is. */
export type BlueprintChanges = {
  title?: string;
  description?: string;
  /** Null removes it. */
  screenshot?: BlueprintScreenshot | null;
  /** Takes the app's accepted code as it is now. */
  updateCode?: boolean;
};

/** Where an own blueprint comes from; the workspace may be gone. */
export type BlueprintOrigin = { source: { type: "workspace"; workspaceId: string } | { type: "none" } };
