/** What else belongs to the panel. Each moves to a file of its own when it is built; until then nothing of it is shown. */
import type { ComponentType } from "react";
import type { LocalWorkspace } from "../use-local-workspace.ts";

export type GitMenuProps = { sessionId: string; folder: string; workspace: LocalWorkspace; onFilesChanged: () => void };
export const GitMenu = null as ComponentType<GitMenuProps> | null;

export type PublishSiteButtonProps = { folder: string; workspace: LocalWorkspace };
export const PublishSiteButton = null as ComponentType<PublishSiteButtonProps> | null;
