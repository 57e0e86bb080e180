/** Links that people send to others. */
import { getSiteOrigin } from "./downloads.ts";
import { useServerConfig } from "./server-config.tsx";

/** Returns the origin of links for other people: the server's public one if it is set. */
export function useLinkOrigin(): string {
  const url = useServerConfig()?.publicUrl;
  return url && URL.canParse(url) ? new URL(url).origin : getSiteOrigin();
}

/** Says where a link opens, for the person who sends it. */
export const whereLinkOpens = (url: string): string =>
  /^(localhost|127\.0\.0\.1|\[::1\])$/.test(new URL(url).hostname)
    ? "This link works on this computer only."
    : "It opens in the Velmo app. In a browser, it leads to the app’s download page.";
