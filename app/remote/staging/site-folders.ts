/** Which folder of a server is a site of its own, and where its staging copy lies. */
import { basename, relative } from "node:path/posix";
import { isInsideRemoteDir, isRemoteDir, normalizeRemoteDir } from "../server-folders.ts";

const LONGEST_SLUG = 80;

/** Where everything that belongs to the copy of a live folder lies, in the account's home. */
export function stagingPaths(home: string, liveDir: string) {
  const slug = liveDir
    .replace(/^\/+/, "")
    .replace(/[^\w.-]+/g, "_")
    .slice(-LONGEST_SLUG);
  const root = `${normalizeRemoteDir(home)}/.velmo/staging/${slug || "site"}`;
  return { root, dir: `${root}/site`, backups: `${root}/backups` };
}

/** A path of the live folder in the copy; null for any other. */
export function mapIntoStage(file: string, liveDir: string, stageDir: string): string | null {
  const live = liveDir.replace(/\/+$/, "");
  return file === live || file.startsWith(`${live}/`) ? stageDir + file.slice(live.length) : null;
}

/** The name of the copy that a path lies in, also of one that is no longer in use. */
export const copyAround = (file: string): string | undefined => /\/\.velmo\/staging\/([^/]+)\/site(?:\/|$)/.exec(file)?.[1];
export const isInSomeCopy = (file: string): boolean => copyAround(file) !== undefined;

/** Whether a path of the site is never copied, such as its uploads: a change there changes the live site. */
export const isNeverCopied = (rel: string): boolean =>
  /^(?:wp-content\/(?:uploads|cache|upgrade)|node_modules)(?:\/|$)/.test(rel) ||
  /(?:^|\/)(?:(?:\.git|storage\/(?:framework|logs)|var\/(?:cache|log))(?:\/|$)|(?:wp-config|bootstrap\/cache\/config)\.php$)/.test(
    rel,
  );

/** The folders in which hosts usually keep a site, the likeliest first. */
export function liveDirCandidates(home: string, site: string, projectDir: string | null = null): string[] {
  const host = bareName(site);
  const [first, ...parent] = host.split(".");
  const folders = host ? [`${home}/domains/${host}/public_html`] : [];
  if (parent.length >= 2) folders.push(`${home}/domains/${parent.join(".")}/public_html/${first}`);
  // It may hold several sites.
  if (projectDir && host) folders.push(`${projectDir}/${host}`, `${projectDir}/www.${host}`);
  if (projectDir) folders.push(projectDir);
  return [...new Set(folders)];
}

export type Known = { home: string; projectDir: string | null; sites: readonly string[] };

/** The name of a folder that is called after the site that it holds. */
const HOST_NAME = /^(?:[a-z\d-]+\.)+[a-z]{2,}$/i;
const bareName = (name: string) => name.toLowerCase().replace(/^www\./, "");
/** How hosts name the folder of one site, the surest first. Those around it may hold other sites, and even the account's home. */
const SITE_FOLDERS = [
  // These hold the folders of all accounts.
  /^\/var\/www\/(?:virtual|clients\/[^/]+)\/[^/]+(?:\/[^/]+(?=\/))?/,
  /^\/(?:var\/www|srv)\/(?!(?:vhosts|www|clients)\/)[^/]+(?=\/)/,
  /^.*\/(?:public_html|htdocs|httpdocs)(?=\/|$)/,
  /^\/(?:var\/www\/vhosts|srv\/www)\/[^/]+(?=\/)/,
  /^.*?\/www\/(?:[a-z\d-]+\.)+[a-z]{2,}(?=\/)/i,
  /^.*?\/www(?=\/|$)/,
];

/**
 * The site that a changed file belongs to, going by names alone: its folder, and its host name where that is known. The folder may
 * hold several sites: `foldersAround` says which of those in it may be the file's own.
 */
export function stagingRootFor(file: string, { home, projectDir, sites }: Known): { root: string; site: string | null } | null {
  const own = normalizeRemoteDir(home);
  // A folder that holds the account's home would hold the copy as well.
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
 * The folders from `root` down to a path in it, the likeliest site first: one that is called after one of the server's `sites` comes before
 * those around it. Other names with a dot may be anything, such as a library's.
 */
export function foldersAround(path: string, root: string, sites: readonly string[]): string[] {
  if (HOST_NAME.test(basename(root))) return [root];
  const names = relative(root, path).split("/").filter(Boolean);
  const [first, ...below] = names.map((_, at) => `${root}/${names.slice(0, at + 1).join("/")}`);
  if (!first) return [root];
  return sites.includes(bareName(names[0]!)) ? [first, root, ...below] : [root, first, ...below];
}

/**
 * Which of a server's sites a folder holds, going by the names around it. A server's only site is the one that its web folder holds, but
 * nobody can tell which of several folders in there (`isOneOfSeveral`) has it.
 */
export function siteIn(root: string, home: string, sites: readonly string[], isOneOfSeveral = false): string | null {
  const bare = (path: string) => path.split("/").map(bareName);
  const own = bare(isInsideRemoteDir(root, home) ? root.slice(home.length) : root).findLast((name) => HOST_NAME.test(name));
  if (own) return sites.includes(own) ? own : null;
  const only = sites.length === 1 && !isOneOfSeveral ? sites[0]! : null;
  return sites.find((site) => bare(root).includes(site)) ?? only;
}
