import { execGit } from "./git.ts";
import { cutLine, resolveInCopy, type Unreadable } from "./read-repository.ts";

const MAX_MATCHES = 200;
const MAX_PATTERN = 500;
const SEARCH_MS = 30_000;

export type Matches = { ok: true; matches: string[]; more: number };
type SearchOptions = { under?: string; ignoreCase?: boolean; signal?: AbortSignal | undefined };

const failed = (message: string): Unreadable => ({ ok: false, message });

/**
 * Searches the files of a copy for a POSIX extended regular expression, and returns lines such as `path:line: text`. `root` is the folder
 * of all copies.
 */
export async function searchRepository(
  root: string,
  copy: string,
  pattern: string,
  { under = "", ignoreCase = false, signal }: SearchOptions = {},
): Promise<Matches | Unreadable> {
  if (!pattern) return failed("Give a pattern to search for.");
  if (pattern.length > MAX_PATTERN) return failed(`The pattern is too long (${MAX_PATTERN} characters at most).`);
  const place = await resolveInCopy(copy, under);
  if (!place.ok) return place;

  const matches: string[] = [];
  let found = 0;
  const take = (line: string) => {
    if (++found <= MAX_MATCHES) matches.push(cutLine(line));
  };
  const how = ["-n", "-I", "--no-color", "--no-column", "-E", ...(ignoreCase ? ["-i"] : [])];
  const { code, timedOut, stderr } = await execGit(
    // Literal paths, because names of pages often contain brackets and stars.
    ["-C", copy, "--literal-pathspecs", "grep", ...how, "-e", pattern, "--", ...(place.path ? [place.path] : [])],
    root,
    { timeoutMs: SEARCH_MS, signal, onLine: take },
  );
  if (timedOut) return failed("The search took too long; narrow it with `path` or a more specific pattern.");
  if (code !== 0 && (code !== 1 || stderr)) return failed(`The search failed: ${stderr.split("\n")[0] || "git grep failed"}`);
  return { ok: true, matches, more: found - matches.length };
}
