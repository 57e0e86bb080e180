import type { Protocol } from "./devtools.ts";
import type { Session } from "./session.ts";

type Kind = { name: string; type: Protocol.Browser.PermissionType; mediaTypes?: ("audio" | "video")[] };
/** Electron's names for permissions, with Chromium's. */
const PERMISSIONS: Kind[] = [
  { name: "notifications", type: "notifications" },
  { name: "media", type: "audioCapture", mediaTypes: ["audio"] },
  { name: "media", type: "videoCapture", mediaTypes: ["video"] },
  { name: "geolocation", type: "geolocation" },
  { name: "clipboard-read", type: "clipboardReadWrite" },
  { name: "clipboard-sanitized-write", type: "clipboardSanitizedWrite" },
  { name: "midi", type: "midi" },
];

/**
 * Returns the permissions to grant for a page. Chromium can't ask the application when a page requests a permission, so the partition's
 * handler is called for all of them when the page is created, and again for each origin. Without a handler everything is granted, as in
 * Electron.
 */
export async function permissionsFor(
  session: Session,
  page: unknown,
  requestingUrl: string,
): Promise<Protocol.Browser.PermissionType[]> {
  const handler = session.permission;
  const answers = PERMISSIONS.map(async ({ name, type, mediaTypes }) => {
    const details = { requestingUrl, ...(mediaTypes && { mediaTypes }) };
    const granted = !handler || (await new Promise<boolean>((resolve) => handler(page, name, resolve, details)));
    return granted ? [type] : [];
  });
  return (await Promise.all(answers)).flat();
}
