import type { Protocol } from "./devtools.ts";
import type { Session } from "./session.ts";

type Kind = { name: string; type: Protocol.Browser.PermissionType; mediaTypes?: ("audio" | "video")[] };
/** What pages may ask for, by the names of the shell, and what Chromium calls each. */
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
 * Chromium cannot ask the shell at the moment a page asks, so the partition's handler is asked about everything when a page
 * is made, and for each origin that it shows. Without a handler everything is granted, as in the shipping host.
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
