import { Pill } from "../ui/index.ts";

/** What somebody may do in a workspace that is shared with them. */
export const SHARE_ROLE_LABELS = {
  build: { label: "Workspace", description: "Edit apps, use chat, and manage access." },
  use: { label: "App only", description: "Use apps without agent chat or editing." },
} as const;
export type ShareRole = keyof typeof SHARE_ROLE_LABELS;

/** A share without a role is one to build. */
export const shareRoleLabel = (role: ShareRole = "build") => SHARE_ROLE_LABELS[role].label;

export const ShareRoleBadge = ({ role }: { role?: ShareRole }) => (
  <Pill tone={role === "use" ? "neutral" : "live"}>{shareRoleLabel(role)}</Pill>
);
