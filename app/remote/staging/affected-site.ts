/** Determines which live site a tool call or command changes. All tools use this check. */
import { basename, relative } from "node:path/posix";
import { plainPath } from "../agent-tools/remote-files.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { copyAround, foldersAround, isInSomeCopy, isNeverCopied, type Known, siteIn, stagingRootFor } from "./site-folders.ts";
import type { Staged } from "./staging-store.ts";

/** A path as written, and with symbolic links resolved. */
export type Touched = { name: string; real: string };
export type Site = {
  /** Root folder of the live site. */
  root: string;
  /** Host name, or null if unknown. */
  site: string | null;
};
type Given = {
  known: Known;
  /** The server's staging copy, in use or ended. */
  copy: Pick<Staged, "liveDir" | "realDir" | "ended" | "paths"> | null;
  /** Whether all sites on the server are live, not only the one with the copy. */
  isLive: boolean;
  /** Resolves symbolic links of a folder. */
  realPath: (folder: string) => Promise<string | null>;
  /** Returns which of the folders is the root of a site, and whether other sites are beside it. `top` contains all other folders. */
  findSite: (top: string, folders: readonly string[]) => Promise<{ root: string; isOneOfSeveral: boolean }>;
};

const GIT_FOLDER = /\/\.git(?:\/|$)/;
const TEMPORARY = /^\/(?:(?:var\/)?tmp\/|dev\/null$)/;

/**
 * Returns the changed site, or null. "any": a copy can't take the change, because it affects several sites, files that are never copied, or
 * unknown files. "other": the server's only copy is in use for another site. In both cases the person decides.
 */
export async function affectedSite(touched: readonly Touched[] | null, given: Given): Promise<Site | "any" | "other" | null> {
  const { known, copy, isLive, realPath, findSite } = given;
  if (!touched) return "any";
  const roots = new Map<string, Site>();
  for (const { name: written, real } of touched) {
    const name = plainPath(written);
    // The settings and hooks in this folder name programs that Git runs.
    if (isLive && (GIT_FOLDER.test(name) || GIT_FOLDER.test(real))) return "any";
    const around = copyAround(real);
    if (around !== undefined) {
      // This copy is no longer in use, so the change belongs to its live site.
      if (around !== basename(copy?.paths.root ?? "")) return "any";
      if (copy?.ended) roots.set(copy.realDir, { root: copy.liveDir, site: null });
      continue;
    }
    if (isInSomeCopy(name)) return "any";
    const siteOf = (path: string) =>
      copy && [copy.liveDir, copy.realDir].some((dir) => isInsideRemoteDir(path, dir))
        ? { root: copy.liveDir, site: null }
        : isLive
          ? stagingRootFor(path, known)
          : null;
    const path = siteOf(name) ? name : real;
    let found = siteOf(path);
    if (!found) {
      const isAround = copy !== null && isInsideRemoteDir(copy.realDir, real);
      const isTemporary = TEMPORARY.test(real) && !isInsideRemoteDir(real, known.home);
      if (isAround || (isLive && !isTemporary)) return "any";
      continue;
    }
    // The folder may contain several sites.
    if (found.root !== copy?.liveDir || (copy.ended && isLive)) {
      const folders = foldersAround(path, found.root, known.sites);
      const { root, isOneOfSeveral } =
        folders.length > 1 ? await findSite(found.root, folders) : { ...found, isOneOfSeveral: false };
      if (root !== found.root) found = { root, site: siteIn(root, known.home, known.sites, isOneOfSeveral) };
    }
    const root = found.root === copy?.liveDir ? copy.realDir : await realPath(found.root);
    if (!root || !isInsideRemoteDir(real, root) || isNeverCopied(relative(root, real))) return "any";
    roots.set(root, found);
  }
  if (roots.size > 1) return "any";
  const [root, site] = [...roots][0] ?? [];
  if (!site) return null;
  return copy && !copy.ended && root !== copy.realDir ? "other" : site;
}
