/**
 * Parses paths and links for the route guard: which pages are public, what an e-mailed link requests, and where to return after signing in.
 */
import { type SafeStorage, tabStore } from "./storage.ts";

const ALWAYS_PUBLIC = new Set(["/signup", "/login", "/privacy", "/terms", "/desk/registration", "/startups"]);
const under = (path: string, ...folders: string[]) => folders.some((folder) => path.startsWith(folder));

export const isAlwaysPublic = (path: string) => ALWAYS_PUBLIC.has(path) || under(path, "/share/", "/startups/");
export const isPublicWhenSignedOut = (path: string) => under(path, "/invite/", "/blueprint/");
export const isGuestHome = (path: string) => path === "/" || path === "/agent";
export const isWorkspaceEditor = (path: string) => under(path, "/workspace/", "/brimlo/");
export const isAgentsEmbed = (path: string) => path.startsWith("/agents");

const SHARED = {
  workspace: "/workspace/$id",
  brimlo: "/workspace/$id",
  invite: "/invite/$token",
  blueprint: "/blueprint/$id",
  share: "/share/$token",
} as const;
export type SharedLink = { page: (typeof SHARED)[keyof typeof SHARED]; id: string; query: string; hash: string };
/**
 * Parses a pasted link to a workspace, app, invitation, blueprint or share; null for other text. Text before the link and punctuation
 * after it are allowed. The host is ignored, because the product has several, and the linked page checks access itself.
 */
export function parseSharedLink(text: string): SharedLink | null {
  const [, kind, id, query = "", hash = ""] =
    /(?:^|\s)(?:(?:https?:\/\/)?[\w.-]+(?::\d+)?)?\/(workspace|brimlo|invite|blueprint|share)\/([\w.~-]+)\/?(\?[^#\s]*)?(?:#(\S*))?$/.exec(
      text.trim().replace(/[.,;:!?)\]>"'”’]+$/, ""),
    ) ?? [];
  return kind && id ? { page: SHARED[kind as keyof typeof SHARED], id, query, hash } : null;
}

export type EmailLink = { kind: "verify" | "reset"; token: string; username: string };

/** Parses the URL of an e-mailed link; null for other URLs. */
export function parseEmailLink(path: string, query: string): EmailLink | null {
  const values = new URLSearchParams(query);
  const value = (name: string) => values.get(name)?.trim() ?? "";
  const token = value("token");
  if (path !== "/" || !token) return null;
  const kind = (["verify", "reset"] as const).find((known) => known === value("auth"));
  return kind ? { kind, token, username: value("u") } : null;
}

const RETURN_TO_KEY = "velmo:returnTo";
/** Stores the page that required a sign-in until the person has signed in and finished onboarding. */
export function createReturnPath(storage: Pick<SafeStorage, "set" | "take">) {
  return {
    saveReturnTo: (address: string) => storage.set(RETURN_TO_KEY, address),
    /** Returns the stored path and deletes it. Returns null unless it is a path of this studio, which prevents an open redirect. */
    takeReturnTo(): string | null {
      const address = storage.take(RETURN_TO_KEY);
      // Browsers treat a backslash as a slash, so `/\host` would lead to another site.
      return address && /^\/(?![/\\])/.test(address) ? address : null;
    },
  };
}
export const { saveReturnTo, takeReturnTo } = createReturnPath(tabStore);
/** Returns what the person wanted to open before signing in: a shared workspace with its key, or "page" for anything else. */
export function waitsForSignIn(): { workspaceId: string; key: string } | "page" | null {
  const address = tabStore.get(RETURN_TO_KEY);
  if (!address) return null;
  const [, workspaceId, key] = /^\/workspace\/([^/?#]+)[^#]*#share=(.+)$/.exec(address) ?? [];
  return workspaceId && key ? { workspaceId, key } : "page";
}
