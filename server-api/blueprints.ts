/** Blueprints, which people know as templates: an app's code, kept for others to start from. */
import type { OutputKind } from "./apps.ts";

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
  /** Its last publishing failed, so people still get what was there before. */
  dirty?: boolean;
  screenshotUrl?: string;
};

/** Something that the app reaches outside, and whoever starts from the template connects for themselves. */
export type BlueprintBinding = {
  /** "ambient" comes with every account, so nobody has to choose it. */
  type: "gatekeeper" | "aiModel" | "agentSpawner" | "ambient";
  title: string;
  description: string;
  /** The service's id, and the kind of its resources, for a "gatekeeper". */
  gatekeeperName?: string;
  typeUrlPattern?: string;
  /** What the author suggests: a resource, or a model. For an "agentSpawner", null is no agent. */
  resourceUrl?: string;
  suggestedModel?: { provider: string; modelName: string } | null;
  /** Only the agents that the app starts use it. */
  spawnerOnly?: boolean;
};

/** What somebody who starts from a template connects in place of a binding. */
export type BindingAssignment =
  | { type: "gatekeeper"; accountId: string; resourceUrl: string }
  | { type: "aiModel"; modelId: string }
  | { type: "agentSpawner"; modelId: string | null };

/** What anybody with the link sees. */
export type Blueprint = {
  id: string;
  metadata: {
    title: string;
    description?: string;
    version: number;
    author: { name: string };
    lastUpdated: Date;
    /** The kind of content that it makes, where it is one. */
    output?: Omit<OutputKind, "id">;
    /** By the name under which the code reaches each. */
    bindings: Record<string, BlueprintBinding>;
  };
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
  /** Takes the app's connections, with what is said of them, as they are now. */
  updateBindings?: boolean;
};

/** Where an own blueprint comes from; the workspace may be gone. */
export type BlueprintOrigin = { source: { type: "workspace"; workspaceId: string } | { type: "none" } };
