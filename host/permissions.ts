import type { Protocol } from "./devtools.ts";
import type { Session } from "./session.ts";

/** What pages may ask for, by the names of the shell, and what Chromium calls each. */
const PERMISSIONS: Record<string, Protocol.Browser.PermissionType[]> = {
  notifications: ["notifications"],
  media: ["audioCapture", "videoCapture"],
  geolocation: ["geolocation"],
  "clipboard-read": ["clipboardReadWrite"],
  "clipboard-sanitized-write": ["clipboardSanitizedWrite"],
  midi: ["midi"],
};

/**
 * Chromium cannot ask the shell at the moment a page asks, so the partition's handler is asked about everything when a page
 * is made. Without a handler everything is granted, as in the shipping host.
 */
export async function permissionsFor(session: Session, page: unknown): Promise<Protocol.Browser.PermissionType[]> {
  const handler = session.permission;
  const answers = Object.entries(PERMISSIONS).map(async ([name, names]) => {
    const granted = !handler || (await new Promise<boolean>((resolve) => handler(page, name, resolve)));
    return granted ? names : [];
  });
  return (await Promise.all(answers)).flat();
}
