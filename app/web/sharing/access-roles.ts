import type { WorkspaceRole } from "../../../server-api/index.ts";

/** Role names and descriptions, in the order of the menu. */
export const SHARE_ROLE_LABELS = [
  { value: "build", label: "Workspace", description: "Edit apps, use chat, and manage access." },
  {
    value: "use",
    label: "App only",
    description: "Use apps and enter things in them, without agent chat or changing how they work.",
  },
] as const satisfies readonly { value: WorkspaceRole; label: string; description: string }[];

/** Older grants have no role and count as "build". */
export const shareRoleLabel = (role: WorkspaceRole | null | undefined): string => (role === "use" ? "App only" : "Workspace");
