import { existsSync, readFileSync, statSync } from "node:fs";
import { join, normalize, sep } from "node:path";
import { mediaTypeOf } from "../common/media-type.ts";
import { appCsp, brimloFrameCsp, gatekeeperFrameCsp, inlineScriptHashes } from "./csp.ts";
import { originOf } from "./navigation-policy.ts";

export const BUNDLED_UI_SCHEME = "velmo";
export const BUNDLED_UI_URL = "velmo://app";
const SERVER_PATH_PREFIXES = ["/api/", "/gatekeeper/", "/blueprint-screenshot/", "/downloads/"];

export function isServerPath(path: string): boolean {
  return path === "/api" || SERVER_PATH_PREFIXES.some((prefix) => path.startsWith(prefix));
}

/** Returns the `Origin` header, which names the page that sent the request. Navigations and images have none. */
export const originIn = (headers: Record<string, string>): string | undefined =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === "origin")?.[1];

/** Replaces the studio's origin with the server's, because the studio is the server's own client. Any other origin stays. */
export function forwardedServerHeaders(headers: Record<string, string>, uiUrl: string, appUrl: string): Record<string, string> {
  const name = Object.keys(headers).find((key) => key.toLowerCase() === "origin");
  const origin = name && headers[name];
  if (origin && origin !== originOf(uiUrl)) return headers;
  const { [name ?? ""]: _dropped, ...others } = headers;
  return { ...others, Origin: originOf(appUrl) ?? appUrl };
}

/** The bundle also has public pages of these names, for hosts without a studio. Show the studio's own ones. */
const STUDIO_PAGES = ["/privacy", "/terms"];

type Collaborators = {
  /** Folder of the studio's files. */
  folder: string;
  appUrl: string;
  /**
   * Resolves when scripts may load, with false if the server didn't start. The page itself is served earlier, so that it is drawn while the
   * server starts.
   */
  mayRun?: () => Promise<boolean>;
  /** Forwards a request to the server. Redirects are returned, not followed. */
  forward: (request: Request, url: string) => Promise<Response>;
};

/** Handles all requests to `velmo://app`: returns a file of the bundle, the studio's page, or the server's response. */
export function createStudioHandler({ folder, appUrl, mayRun, forward }: Collaborators) {
  function fileFor(path: string): string {
    const index = join(folder, "index.html");
    const file = normalize(join(folder, path));
    if (!file.startsWith(folder + sep)) return index;
    if (existsSync(file) && !statSync(file).isDirectory()) return file;
    const page = `${file}.html`;
    if (!STUDIO_PAGES.includes(path) && existsSync(page)) return page;
    const own = join(file, "index.html");
    return existsSync(own) ? own : index;
  }

  /** Folder of files with a content hash in their names. Their content never changes. */
  const hashedFiles = join(folder, "assets") + sep;

  function policyFor(file: string, html: string): string {
    if (file === join(folder, "brimlo-frame.html")) return brimloFrameCsp(inlineScriptHashes(html));
    if (file === join(folder, "gatekeeper-frame.html")) return gatekeeperFrameCsp();
    return appCsp(appUrl, html);
  }

  return async (request: Request): Promise<Response> => {
    const { pathname, search } = new URL(request.url);
    if (isServerPath(pathname)) return forward(request, appUrl + pathname + search);
    const file = fileFor(decodeURIComponent(pathname));
    const type = mediaTypeOf(file);
    if (type.startsWith("text/javascript") && (await mayRun?.()) === false) return new Response(null, { status: 503 });
    const bytes = readFileSync(file);
    const headers: Record<string, string> = { "content-type": type, "x-content-type-options": "nosniff" };
    // Lets pages use the memory cache. Without this, each load of the studio requests about seventy files again.
    if (file.startsWith(hashedFiles)) headers["cache-control"] = "max-age=31536000, immutable";
    if (type.startsWith("text/html")) headers["content-security-policy"] = policyFor(file, bytes.toString("utf8"));
    // Makes browsers run this frame in a process of its own, separate from other frames of the same origin.
    if (search === "?alone") headers["document-isolation-policy"] = "isolate-and-credentialless";
    return new Response(new Uint8Array(bytes), { headers });
  };
}
