/** Permissions that pages get without a question. All others are denied. */
import type { Session } from "electron";
import { originOf } from "./navigation-policy.ts";

/** Permissions for any page. */
export const ALLOWED_PERMISSIONS: readonly string[] = ["fullscreen", "clipboard-sanitized-write", "pointerLock"];
/**
 * Permissions for the studio and the server's own pages: voice input, notifications about finished tasks, pasting, and saving to a file
 * that the person chose.
 */
const OWN_PERMISSIONS: readonly string[] = [
  ...ALLOWED_PERMISSIONS,
  "media",
  "notifications",
  "clipboard-read",
  "fileSystem",
  // The server may run on this computer, like the built-in one, or in the local network.
  "loopback-network",
  "local-network",
  "local-network-access",
];

/** Sets the permissions of a partition that contains the studio and external sign-in pages. */
export function limitPermissions(partition: Session, own: readonly string[]) {
  const origins = own.map((url) => originOf(url));
  const mayHave = (permission: string, url: string | undefined, media: readonly (string | undefined)[] = []) => {
    const isOwn = url !== undefined && origins.includes(originOf(url));
    // The studio uses the microphone, never the camera.
    return (isOwn ? OWN_PERMISSIONS : ALLOWED_PERMISSIONS).includes(permission) && !media.includes("video");
  };
  partition.setPermissionRequestHandler((_page, permission, answer, details) =>
    answer(mayHave(permission, details.requestingUrl, "mediaTypes" in details ? details.mediaTypes : [])),
  );
  partition.setPermissionCheckHandler((_page, permission, origin, details) => mayHave(permission, origin, [details.mediaType]));
}
