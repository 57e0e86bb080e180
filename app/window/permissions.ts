/** What pages may do without a question. Nothing else is ever granted. */
import type { Session } from "electron";
import { originOf } from "./navigation-policy.ts";

/** Any page. */
export const ALLOWED_PERMISSIONS: readonly string[] = ["fullscreen", "clipboard-sanitized-write", "pointerLock"];
/** The studio and the server's own pages: voice input, news of finished tasks, pasting, and saving where the person chose. */
const OWN_PERMISSIONS: readonly string[] = [
  ...ALLOWED_PERMISSIONS,
  "media",
  "notifications",
  "clipboard-read",
  "fileSystem",
  // Their server may run on this computer, as the built-in one does, or on one nearby.
  "loopback-network",
  "local-network",
  "local-network-access",
];

/** For the partition in which sign-in pages of others lie beside the studio. */
export function limitPermissions(partition: Session, own: readonly string[]) {
  const origins = own.map((url) => originOf(url));
  const mayHave = (permission: string, url: string | undefined, media: readonly (string | undefined)[] = []) => {
    const isOwn = url !== undefined && origins.includes(originOf(url));
    // People speak to the studio; it never looks at them.
    return (isOwn ? OWN_PERMISSIONS : ALLOWED_PERMISSIONS).includes(permission) && !media.includes("video");
  };
  partition.setPermissionRequestHandler((_page, permission, answer, details) =>
    answer(mayHave(permission, details.requestingUrl, "mediaTypes" in details ? details.mediaTypes : [])),
  );
  partition.setPermissionCheckHandler((_page, permission, origin, details) => mayHave(permission, origin, [details.mediaType]));
}
