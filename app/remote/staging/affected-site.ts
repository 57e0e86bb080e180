/** The one gate of all tools: which live site a step changes, whether a tool or a command takes it. */
import { basename, relative } from "node:path/posix";
import { plainPath } from "../agent-tools/remote-files.ts";
import { isInsideRemoteDir } from "../server-folders.ts";
import { copyAround, foldersAround, isInSomeCopy, isNeverCopied, type Known, siteIn, stagingRootFor } from "./site-folders.ts";
import type { Staged } from "./staging-store.ts";

/** A path as it was written, and where it leads. */
export type Touched = { name: string; real: string };
export type Site = {
  /** The live folder. */
  root: string;
  /** Its host name, where that is known. */
  site: string | null;
};
type Given = {
  known: Known;
  /** The server's copy, in use or ended. */
  copy: Pick<Staged, "liveDir" | "realDir" | "ended" | "paths"> | null;
  /** Whatever is changed on the server is live, and not only the site of that copy. */
  isLive: boolean;
  /** Where a folder leads. */
  realPath: (folder: string) => Promise<string | null>;
  /** Which of the folders is a site of its own, and whether other sites lie beside it; `top` has all others in it. */
  findSite: (top: string, folders: readonly string[]) => Promise<{ root: string; isOneOfSeveral: boolean }>;
};

const TEMPORARY = /^\/(?:(?:var\/)?tmp\/|dev\/null$)/;

/**
 * The site that is changed; null when it is none. "any": a copy can't take the change, since it concerns more than one site, or
 * files that are never copied, or can't be told. "other": it could, were the server's one copy not in use for another site. Then the
 * person decides.
 */
export async function affectedSite(touched: readonly Touched[] | null, given: Given): Promise<Site | "any" | "other" | null> {
  const { known, copy, isLive, realPath, findSite } = given;
  if (!touched) return "any";
  const roots = new Map<string, Site>();
  for (const { name: written, real } of touched) {
    const name = plainPath(written);
    const around = copyAround(real);
    if (around !== undefined) {
      // Nobody would see a change in a copy that is no longer in use, so its live site is meant.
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
    // The last copy's folder may have other sites in it, too.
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
