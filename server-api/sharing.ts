/** Sharing of workspaces: roles, invitations and share links. */

/** "build": may change apps, chats and access. "use": may only open apps. */
export type WorkspaceRole = "build" | "use";

export type Profile = { id: string; name: string; username?: string };

/** How a person got access: invited by `sharer`, or through a share link. */
export type AccessSource = { type: "user"; sharer: string } | { type: "link"; keyId: string };

export type Collaborator = { profile: Profile; role?: WorkspaceRole; addedBy: AccessSource[] };

export type ShareLink = { linkId: string; note?: string; role: WorkspaceRole; createdBy: { name: string }; created: Date };

/** What a visitor sees before opening a share link. */
export type SharedWorkspace = { title: string; sharedBy: string };

/** A person who would lose access too. `apps` are the titles of apps that use their connections. */
export type Dependent = { profile: Profile; apps?: string[] };

/** A resource that each new collaborator must be able to reach with their own account. */
export type ObserverRequirement = { gatekeeperId: string; resourceTitle: string; resourceUrl?: string };
