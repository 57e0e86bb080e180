/** Blueprints, called templates in the interface: the code of an app, stored so that other people can start from it. */
import type { OutputKind } from "./apps.ts";

/** A 16:9 image, already scaled down by the page. */
export type BlueprintScreenshot = { mimeType: "image/jpeg"; content: Uint8Array };

/** What the author says about one of the app's connections, for people who start from the blueprint. */
export type BlueprintAnnotation = {
  title: string;
  description: string;
  /** Suggests the resource that the author's app uses. */
  suggestValue: boolean;
};

/** A blueprint as its own workspace lists it. */
export type WorkspaceBlueprint = {
  id: string;
  title: string;
  description: string;
  /** Increases each time the blueprint takes over the app's code. */
  version: number;
  codeVersionDate: Date;
  /** The last publication failed: other people still get the previous version. */
  dirty?: boolean;
  screenshotUrl?: string;
};

/** A connection that the app needs, and that each person who starts from the blueprint has to provide. */
export type BlueprintBinding = {
  /** "ambient" is part of every account, so there is nothing to choose. */
  type: "gatekeeper" | "aiModel" | "agentSpawner" | "ambient";
  title: string;
  description: string;
  /** For a "gatekeeper": the service's id, and the URL pattern of its resources. */
  gatekeeperName?: string;
  typeUrlPattern?: string;
  /** The author's suggestion: a resource, or a model. For an "agentSpawner", null means no agent. */
  resourceUrl?: string;
  suggestedModel?: { provider: string; modelName: string } | null;
  /** Used only by agents that the app starts, not by the app's own code. */
  spawnerOnly?: boolean;
};

/** The connection that a person chose for a binding. */
export type BindingAssignment =
  | { type: "gatekeeper"; accountId: string; resourceUrl: string }
  | { type: "aiModel"; modelId: string }
  | { type: "agentSpawner"; modelId: string | null };

/** A blueprint as everybody with its link sees it. */
export type Blueprint = {
  id: string;
  metadata: {
    title: string;
    description?: string;
    version: number;
    author: { name: string };
    lastUpdated: Date;
    /** Kind of output that the app makes, if it has one. */
    output?: Omit<OutputKind, "id">;
    /** The keys are the binding names that the app's code uses. */
    bindings: Record<string, BlueprintBinding>;
  };
  screenshotUrl?: string;
};

/** Missing fields stay unchanged. */
export type BlueprintChanges = {
  title?: string;
  description?: string;
  /** Null removes the screenshot. */
  screenshot?: BlueprintScreenshot | null;
  /** Replaces the blueprint's code with the app's current accepted code. */
  updateCode?: boolean;
  /** Replaces the blueprint's bindings with the app's current connections and their annotations. */
  updateBindings?: boolean;
};

/** Source of an own blueprint. The workspace may have been deleted. */
export type BlueprintOrigin = { source: { type: "workspace"; workspaceId: string } | { type: "none" } };
