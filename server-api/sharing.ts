/** Who else works in a workspace, and through what they came in. */

/** "build" changes apps, chats and access; "use" opens the apps alone. */
export type WorkspaceRole = "build" | "use";

export type Profile = { id: string; name: string; username?: string };

/** A direct invitation, with the name of whoever gave it, or a share link. */
export type AccessSource = { type: "user"; sharer: string } | { type: "link"; keyId: string };

export type Collaborator = { profile: Profile; role?: WorkspaceRole; addedBy: AccessSource[] };

export type ShareLink = { linkId: string; note?: string; role: WorkspaceRole; createdBy: { name: string }; created: Date };

/** What a share link leads to, and who made it. */
export type SharedWorkspace = { title: string; sharedBy: string };

/** Somebody who loses access with a person or a link, and the titles of the apps that work with what they connected, if any do. */
export type Dependent = { profile: Profile; apps?: string[] };

/** A resource that whoever comes in has to reach with an account of their own. */
export type ObserverRequirement = { gatekeeperId: string; resourceTitle: string; resourceUrl?: string };
