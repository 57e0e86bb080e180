/** Determines the root folder of a site on a server, and the location of its staging copy. */
import { basename, relative } from "node:path/posix";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";

const LONGEST_SLUG = 80;

/** Returns the folders of a site's staging copy, in the account's home. */
export function stagingPaths(home: string, liveDir: string) {
  const slug = liveDir
    .replace(/^\/+/, "")
    .replace(/[^\w.-]+/g, "_")
    .slice(-LONGEST_SLUG);
  const root = `${normalizeRemoteDir(home)}/.velmo/staging/${slug || "site"}`;
  return { root, dir: `${root}/site`, backups: `${root}/backups` };
}

/** Converts a path of the live site to the path in the copy. Null for other paths. */
export function mapIntoStage(file: string, liveDir: string, stageDir: string): string | null {
  const live = liveDir.replace(/\/+$/, "");
  return file === live || file.startsWith(`${live}/`) ? stageDir + file.slice(live.length) : null;
}

/** Returns the name of the copy that contains a path, even if it is no longer in use. */
export const copyAround = (file: string): string | undefined => /\/\.velmo\/staging\/([^/]+)\/site(?:\/|$)/.exec(file)?.[1];
export const isInSomeCopy = (file: string): boolean => copyAround(file) !== undefined;

/** Whether a path is excluded from copies, such as uploads. Changes there affect the live site. */
export const isNeverCopied = (rel: string): boolean =>
  /^(?:wp-content\/(?:uploads|cache|upgrade)|node_modules)(?:\/|$)/.test(rel) ||
  /(?:^|\/)(?:(?:\.git|storage\/(?:framework|logs)|var\/(?:cache|log))(?:\/|$)|(?:wp-config|bootstrap\/cache\/config)\.php$)/.test(
    rel,
  );

/** Folders in which hosting providers usually keep a site, most likely first. */
export function liveDirCandidates(home: string, site: string, projectDir: string | null = null): string[] {
  const host = bareName(site);
  const [first, ...parent] = host.split(".");
  const folders = host ? [`${home}/domains/${host}/public_html`] : [];
  if (parent.length >= 2) folders.push(`${home}/domains/${parent.join(".")}/public_html/${first}`);
  // The project folder may contain several sites.
  if (projectDir && host) folders.push(`${projectDir}/${host}`, `${projectDir}/www.${host}`);
  if (projectDir) folders.push(projectDir);
  return [...new Set(folders)];
}

export type Known = { home: string; projectDir: string | null; sites: readonly string[] };

/** Matches folder names that are host names. */
const HOST_NAME = /^(?:[a-z\d-]+\.)+[a-z]{2,}$/i;
const bareName = (name: string) => name.toLowerCase().replace(/^www\./, "");
/** Patterns for the root folder of a site, most reliable first. The parent folders may contain other sites, or the account's home. */
const SITE_FOLDERS = [
  // These contain one folder per account.
  /^\/var\/www\/(?:virtual|clients\/[^/]+)\/[^/]+(?:\/[^/]+(?=\/))?/,
  /^\/(?:var\/www|srv)\/(?!(?:vhosts|www|clients)\/)[^/]+(?=\/)/,
  /^.*\/(?:public_html|htdocs|httpdocs)(?=\/|$)/,
  /^\/(?:var\/www\/vhosts|srv\/www)\/[^/]+(?=\/)/,
  /^.*?\/www\/(?:[a-z\d-]+\.)+[a-z]{2,}(?=\/)/i,
  /^.*?\/www(?=\/|$)/,
];

/**
 * Returns the site of a changed file, based on folder names only. The folder may contain several sites: `foldersAround` lists candidates
 * inside it.
 */
export function stagingRootFor(file: string, { home, projectDir, sites }: Known): { root: string; site: string | null } | null {
  const own = normalizeRemoteDir(home);
  // A folder that contains the account's home would also contain the copy.
  const holds = (folder: string) => isRemoteDir(folder) && !isInsideRemoteDir(own, folder) && isInsideRemoteDir(file, folder);
  let best: { root: string; site: string | null } | null = null;
  for (const site of sites) {
    for (const root of liveDirCandidates(own, site)) {
      if (holds(root) && root.length > (best?.root.length ?? 0)) best = { root, site };
    }
  }
  if (best) return best;
  const [inHome = "", ...below] = relative(own, file).split("/");
  const hasOwnName = HOST_NAME.test(inHome) && below.length > 0;
  const folders = [projectDir, ...SITE_FOLDERS.map((folder) => folder.exec(file)?.[0]), hasOwnName && `${own}/${inHome}`];
  const root = folders.find((folder) => folder && holds(folder));
  return root ? { root: normalizeRemoteDir(root), site: siteIn(root, own, sites) } : null;
}

/**
 * Returns the folders from `root` down to the path, most likely site root first. A folder named after one of the server's `sites` comes
 * before its parent. Other names with a dot may be anything, such as a library.
 */
export function foldersAround(path: string, root: string, sites: readonly string[]): string[] {
  if (HOST_NAME.test(basename(root))) return [root];
  const names = relative(root, path).split("/").filter(Boolean);
  const [first, ...below] = names.map((_, at) => `${root}/${names.slice(0, at + 1).join("/")}`);
  if (!first) return [root];
  return sites.includes(bareName(names[0]!)) ? [first, root, ...below] : [root, first, ...below];
}

/**
 * Returns the host name of the site in a folder, based on folder names. If the server has only one site, it is that one, unless the folder
 * is one of several (`isOneOfSeveral`).
 */
export function siteIn(root: string, home: string, sites: readonly string[], isOneOfSeveral = false): string | null {
  const bare = (path: string) => path.split("/").map(bareName);
  const own = bare(isInsideRemoteDir(root, home) ? root.slice(home.length) : root).findLast((name) => HOST_NAME.test(name));
  if (own) return sites.includes(own) ? own : null;
  const only = sites.length === 1 && !isOneOfSeveral ? sites[0]! : null;
  return sites.find((site) => bare(root).includes(site)) ?? only;
}
