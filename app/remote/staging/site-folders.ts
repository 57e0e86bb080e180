/** Which folder of a server is a site of its own, and where its staging copy lies. */
import { join, normalize } from "node:path/posix";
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

/** Whether a path lies in a copy, also in one that is no longer in use. */
export const isInSomeCopy = (file: string): boolean => /\/\.velmo\/staging\/[^/]+\/site\//.test(file);

/** What a copy has none of its own of, from the top of the site: a change there is one of the live site. */
export const isNeverCopied = (rel: string): boolean =>
  /^(?:wp-content\/(?:uploads|cache|upgrade)|node_modules)(?:\/|$)/.test(rel) ||
  /(?:^|\/)(?:\.git(?:\/|$)|wp-config\.php$)/.test(rel);

/** The folders in which hosts usually keep a site, the likeliest first. */
export function liveDirCandidates(home: string, site: string, projectDir: string | null = null): string[] {
  const host = site.toLowerCase().replace(/^www\./, "");
  const [first, ...parent] = host.split(".");
  const folders = host ? [`${home}/domains/${host}/public_html`] : [];
  if (parent.length >= 2) folders.push(`${home}/domains/${parent.join(".")}/public_html/${first}`);
  if (projectDir) folders.push(projectDir);
  return [...new Set(folders)];
}

type Known = { home: string; projectDir: string | null; sites: readonly string[] };

/** The site that a changed file belongs to: its folder, and its host name where that is known. */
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
  const webRoot =
    /^\/(?:var\/www|srv)\/[^/]+(?=\/)/.exec(file)?.[0] ?? /^.*?\/(?:public_html|htdocs|httpdocs|www)(?=\/|$)/.exec(file)?.[0];
  const root = [projectDir, webRoot].find((folder) => folder && holds(folder));
  return root ? { root: normalizeRemoteDir(root), site: null } : null;
}

const HOME = /^(?:~[\w-]*|\$HOME|\$\{HOME\})(?=\/|$)/;
/** From the first part of a path that stands for several names. */
const PATTERN = /(?:^|\/)[^/]*[*?[$].*$/;
/** What goes through everything in a folder. */
const WALKS = /\b(?:find|rsync)\b|\s-(?:[A-Za-z]*[rR][A-Za-z]*|-recursive)(?=\s|$)/;

type Site = {
  /** The live folder, by each of its names. */
  liveDirs: readonly string[];
  /** What leads from the copy into live folders. */
  links: readonly string[];
  home: string;
  /** Where the command runs. */
  cwd: string;
};

/** Whether a command names the live site: its folder, one around it, or a link that leads there. */
export function namesLiveSite(command: string, { liveDirs, links, home, cwd }: Site): boolean {
  // Without a folder, `cd` goes home and `find` begins where it is.
  const text = command
    .replace(/\\(.)/gs, "$1")
    // "$HOME"/shop is one word.
    .replace(/['"]/g, "")
    .replace(/\bcd(?=\s*(?:[;&|)\n]|$))/g, "cd ~")
    .replace(/\bfind(?=\s+[-!(]|\s*$)/g, "find .");
  const isWritten = (dir: string) => text.split(dir).some((rest, at) => at > 0 && !/^[\w.-]/.test(rest));
  if (liveDirs.some(isWritten)) return true;

  const isLive = (place: string, isAll: boolean) =>
    [...liveDirs, ...links].some((dir) => isInsideRemoteDir(place, dir)) ||
    // The home folder is named all the time, and what is done there seldom means everything in it.
    ((isAll || place !== home) && liveDirs.some((dir) => isInsideRemoteDir(dir, place)));
  const walks = WALKS.test(text);
  const folders = [cwd];
  let before = "";
  for (const word of text.split(/[\s`;|&<>()=,]+/)) {
    if (word && !word.startsWith("-")) {
      const named = word.replace(HOME, home);
      const path = named.replace(PATTERN, "") || (named.startsWith("/") ? "/" : ".");
      const places = path.startsWith("/") ? [path] : folders.map((folder) => join(folder, path));
      const plain = places.map((place) => normalizeRemoteDir(normalize(place)));
      const isAll = (walks && before !== "cd") || /(?:^|\/)\*$|[*?[$][^/]*\//.test(named);
      if (plain.some((place) => isLive(place, isAll))) return true;
      if (before === "cd") folders.push(...plain);
    }
    before = word;
  }
  return false;
}
