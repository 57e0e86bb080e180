import { isInsideFolder } from "../../common/inside-folder.ts";

/** Allowlist for the studio's requests to the engine: routes and query parameters. */

/** The first three letters of a placeholder are the prefix of the engine's ids: `{session}` matches `ses_…`. */
const ROUTES: readonly [method: string, path: RegExp][] = [
  "GET /session",
  "POST /session",
  "GET /session/status",
  "GET /experimental/session",
  "GET /session/{session}",
  "PATCH /session/{session}",
  "DELETE /session/{session}",
  "GET /session/{session}/message",
  "GET /session/{session}/todo",
  "POST /session/{session}/prompt_async",
  "POST /session/{session}/abort",
  "POST /session/{session}/fork",
  "PATCH /session/{session}/message/{msg_id}/part/{prt_id}",
  "DELETE /session/{session}/message/{msg_id}/part/{prt_id}",
  "GET /permission",
  "POST /permission/{permission}/reply",
  "GET /question",
  "POST /question/{question}/reply",
  "POST /question/{question}/reject",
  "GET /file",
  "GET /file/content",
  "GET /session/{session}/diff",
].map((route) => {
  const [method = "", path = ""] = route.split(" ");
  return [method, new RegExp(`^${path.replace(/\{(...)\w+\}/g, "$1[\\w-]+")}$`)];
});
const QUERY_KEYS = new Set(["directory", "roots", "limit", "start", "search", "path", "messageID"]);
const SENDABLE = ["string", "number", "boolean"];

export type EngineRequest = {
  method: string;
  path: string;
  /** The query with its `?`, or "". */
  search: string;
  /** Folder of the request, exactly as the studio wrote it. */
  directory?: string;
};

/** Returns the engine request for a call of the studio, or null if it isn't allowed. */
export function engineRequest(
  method: unknown,
  path: unknown,
  query: unknown,
  isAllowedDirectory?: (dir: unknown) => boolean,
): EngineRequest | null {
  if (typeof method !== "string" || typeof path !== "string") return null;
  const verb = method.toUpperCase();
  if (!ROUTES.some(([allowed, pattern]) => allowed === verb && pattern.test(path))) return null;
  const passing = Object.entries(query && typeof query === "object" ? query : {}).filter(
    ([key, value]) => QUERY_KEYS.has(key) && SENDABLE.includes(typeof value),
  );
  const sent = new Map<string, unknown>(passing);
  if (sent.has("directory") && isAllowedDirectory?.(sent.get("directory")) !== true) return null;
  if (sent.has("path") && !isInsideFolder(sent.get("path"))) return null;
  if (/^\/file\b/.test(path) && !(sent.has("path") && sent.has("directory"))) return null;
  const search = new URLSearchParams();
  for (const [key, value] of passing) search.append(key, String(value));
  return {
    method: verb,
    path,
    search: search.size ? `?${search}` : "",
    ...(sent.has("directory") && { directory: String(sent.get("directory")) }),
  };
}
