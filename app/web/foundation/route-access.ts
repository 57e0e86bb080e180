/** What the gate reads from an address: who may see it, what an e-mailed link asks for, and where somebody wanted to go. */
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
 * What an address that somebody was given leads to in the studio, also with the words that it came with; null for any other
 * text. Its host doesn't count: the product has more than one, and whatever the link leads to asks for itself who may see it.
 */
export function parseSharedLink(text: string): SharedLink | null {
  const [, kind, id, query = "", hash = ""] =
    /(?:^|\s)(?:(?:https?:\/\/)?[\w.-]+(?::\d+)?)?\/(workspace|brimlo|invite|blueprint|share)\/([\w.~-]+)\/?(\?[^#\s]*)?(?:#(\S*))?$/.exec(
      text.trim(),
    ) ?? [];
  return kind && id ? { page: SHARED[kind as keyof typeof SHARED], id, query, hash } : null;
}

export type EmailLink = { kind: "verify"; token: string } | { kind: "reset"; token: string; username: string };

/** What the address of an e-mailed link asks for; null for any other. */
export function parseEmailLink(path: string, query: string): EmailLink | null {
  const values = new URLSearchParams(query);
  const value = (name: string) => values.get(name)?.trim() ?? "";
  const token = value("token");
  if (path !== "/" || !token) return null;
  if (value("auth") === "verify") return { kind: "verify", token };
  if (value("auth") === "reset") return { kind: "reset", token, username: value("u") };
  return null;
}

const RETURN_TO = "velmo:returnTo";
/** Keeps the address that somebody was sent away from until they are signed in and set up. */
export function createReturnPath(storage: Pick<SafeStorage, "set" | "take">) {
  return {
    saveReturnTo: (address: string) => storage.set(RETURN_TO, address),
    /** Once, and only an address of this studio. */
    takeReturnTo(): string | null {
      const address = storage.take(RETURN_TO);
      // A browser reads a backslash like a slash, which would lead to another site.
      return address && /^\/(?![/\\])/.test(address) ? address : null;
    },
  };
}
export const { saveReturnTo, takeReturnTo } = createReturnPath(tabStore);
/** What waits for the sign-in: a workspace, with the key that somebody was given for it, or any other page. */
export function waitsForSignIn(): { workspaceId: string; key: string } | "page" | null {
  const address = tabStore.get(RETURN_TO);
  if (!address) return null;
  const [, workspaceId, key] = /^\/workspace\/([^/?#]+)[^#]*#share=(.+)$/.exec(address) ?? [];
  return workspaceId && key ? { workspaceId, key } : "page";
}
