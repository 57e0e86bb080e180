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

/** The page that a request comes from, by its origin. A plain visit or a picture says nothing of it. */
export const originIn = (headers: Record<string, string>): string | undefined =>
  Object.entries(headers).find(([name]) => name.toLowerCase() === "origin")?.[1];

/** The studio is the server's own client, so its requests carry the server's origin; any other origin stays as it came. */
export function forwardedServerHeaders(headers: Record<string, string>, uiUrl: string, appUrl: string): Record<string, string> {
  const name = Object.keys(headers).find((key) => key.toLowerCase() === "origin");
  const origin = name && headers[name];
  if (origin && origin !== originOf(uiUrl)) return headers;
  const { [name ?? ""]: _dropped, ...others } = headers;
  return { ...others, Origin: originOf(appUrl) ?? appUrl };
}

/** The public site has pages of the same names, for hosts that serve no studio. */
const STUDIO_PAGES = ["/privacy", "/terms"];

type Collaborators = {
  /** The folder with the studio's files. */
  folder: string;
  appUrl: string;
  /** Scripts wait for this, and don't come after a no: the page is drawn before the server that they need is up. */
  mayRun?: () => Promise<boolean>;
  /** Sends a request to the server; a redirect is an answer like any other. */
  forward: (request: Request, url: string) => Promise<Response>;
};

/** Answers every request for `velmo://app`: a file of the bundle, the studio's page, or what the server says. */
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

  /** The build puts a hash of the content into the names of these files, so what lies under one name never changes. */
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
    // Pages keep them in memory. Without this, each load of the studio asks for some seventy files again.
    if (file.startsWith(hashedFiles)) headers["cache-control"] = "max-age=31536000, immutable";
    if (type.startsWith("text/html")) headers["content-security-policy"] = policyFor(file, bytes.toString("utf8"));
    // Browsers run it in a program of its own, away from other frames of the same address.
    if (search === "?alone") headers["document-isolation-policy"] = "isolate-and-credentialless";
    return new Response(new Uint8Array(bytes), { headers });
  };
}
