/** Publishes a folder as a website: decides what to build, lists the site's files, and reads them. */
import { type Dirent, existsSync, lstatSync, readdirSync } from "node:fs";
import { lstat, readdir, readFile, rm } from "node:fs/promises";
import { basename, dirname, join, relative } from "node:path";
import type { DetectedProject, ProjectCommand } from "../bridge/runner-records.ts";
import type { ActionAnswer } from "../bridge/workspace-actions.ts";
import { folderKey } from "../common/folders.ts";
import { isKeynote } from "../common/keynote.ts";
import { isNeverPublic } from "../common/looks-secret.ts";
import { hasKeyInFile } from "../common/private-keys.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../common/retry-busy.ts";
import { isServer, runScriptArgs } from "./project/dev-command.ts";
import { detectPackageManager, readManifest, scriptsOf } from "./project/packages.ts";
import type { Runners } from "./project/runners.ts";
import { findSending, readAll, titleOf } from "./site-pages.ts";
import { findUnlinked } from "./unlinked-files.ts";

const MB = 1024 * 1024;
/** The server enforces the same limits. */
export const SITE_LIMITS = { files: 2000, fileBytes: 10 * MB, totalBytes: 50 * MB };
/** Folders that only builds write to. */
const OUTPUTS = ["dist", "build", "out", ".output/public", "build/client", ".vitepress/dist", "docs/.vitepress/dist"];
/** Folders that may contain a manually written page, which loads built files. */
const BY_HAND = ["public", "www"];
const NEVER_PUBLISHED = ["node_modules", ".git"];

/** `byHand`: the folder isn't build output, so it may contain files that don't belong to the site. */
type Site = { root: string; byHand?: true };
/** `page`: folder with a static page, which is published if the build creates no site. */
type SitePlan = Site | { build: Pick<ProjectCommand, "bin" | "args">; page?: string } | NoSite;
/** `detail`: further information, such as what to do next. */
type NoSite = { reason: string; detail?: string };
/** `links`: symbolic links. They aren't published, because their targets may be outside the site. */
type SiteFiles = { files: { path: string; bytes: number }[]; totalBytes: number; links: string[] };

const SERVER: NoSite = {
  reason: "This project is a server, not a website that builds to files, so it cannot be published as a site.",
  detail: "To have it online, ask for it in a new task with “Cloud” chosen, or have it put on a server of your own.",
};

const hasPage = (dir: string) => existsSync(join(dir, "index.html"));

/** Returns the folder or the build that provides the site, or the reason why the project can't be published. */
export function sitePlan(project: DetectedProject): SitePlan {
  const { kind, dir, root = dir, framework, scripts } = project;
  const isPage = kind === "static";
  if (!isPage && kind !== "node") return { reason: project.reason ?? "There is nothing in this folder to publish." };
  if (project.mobile) return { reason: "A mobile app cannot be published as a website." };
  if (framework === "node-server") return SERVER;
  if (scripts?.includes("build")) {
    const { name: bin } = detectPackageManager(dir);
    return { build: { bin, args: runScriptArgs(bin, "build") }, ...(isPage && { page: root }) };
  }
  // The pages need responses from the project's own server.
  if (isServer(scriptsOf(readManifest(dir)))) return SERVER;
  // The folder may contain build output without its project.
  if (isPage) return OUTPUTS.includes(basename(root)) ? { root } : { root, byHand: true };
  // `package.json` is there only for a dev server.
  if (hasPage(dir)) return { root: dir, byHand: true };
  return {
    reason: scripts ? "package.json has no build script, so there are no site files to publish." : project.reason!,
  };
}

function entriesOf(dir: string): Dirent[] {
  try {
    return readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}
/** Lists the files below a folder with their ctime. mtime doesn't tell when a file was written: some tools copy it from the source file. */
function filesBelow(dir: string): { path: string; writtenAt: number }[] {
  return entriesOf(dir).flatMap((entry) => {
    const path = join(dir, entry.name);
    if (entry.name.startsWith(".") || NEVER_PUBLISHED.includes(entry.name)) return [];
    if (entry.isDirectory()) return filesBelow(path);
    return [{ path, writtenAt: lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0 }];
  });
}
const writtenIn = (dir: string, since: number) =>
  filesBelow(dir).flatMap(({ path, writtenAt }) => (writtenAt >= since ? [path] : []));

/** Returns folders that contain an index.html: the outputs, their subfolders, and a `browser` folder in these. */
function sitesIn(dir: string, outputs: string[]): string[] {
  const places = outputs.flatMap((output) => {
    const folder = join(dir, output);
    if (hasPage(folder)) return [folder];
    return entriesOf(folder).flatMap(({ name }) => [join(folder, name), join(folder, name, "browser")]);
  });
  return places.filter(hasPage);
}

/**
 * Finds the folder in which a build that started at `begun` put the site. Build tools may skip unchanged files: `old` is then an existing
 * site to use instead, if this build turns out to make it.
 */
export function findBuiltSite(dir: string, begun: number, page?: string): (Site | { reason: string }) & { old?: string } {
  const [made, byHand] = [sitesIn(dir, OUTPUTS), sitesIn(dir, BY_HAND)];
  // Scan each site separately: `filesBelow(dir)` skips hidden folders and doesn't follow symbolic links.
  const changed = [...made, ...byHand].map((site) => ({ site, written: writtenIn(site, begun) }));
  const built =
    changed.find(({ site, written }) => written.includes(join(site, "index.html"))) ??
    // The page may be manually written, and only the files that it loads be built.
    changed.find(({ written }) => written.length);
  if (built) return { root: built.site };

  const named = (folder: string) => relative(dir, folder).replaceAll("\\", "/");
  const written = writtenIn(dir, begun);
  const pages = written.filter((path) => basename(path) === "index.html" && ![dir, page].includes(dirname(path)));
  const [elsewhere] = pages.sort((a, b) => a.length - b.length);
  if (elsewhere) {
    const reason = `The build put its page into ${named(dirname(elsewhere))}. Have it write to dist, build or out, and publish again.`;
    return { reason };
  }
  const [old] = made;
  if (page && !made.includes(page)) return { root: page, byHand: true, old };
  if (byHand[0] && !written.length) return { root: byHand[0], byHand: true, old };
  const left = old ?? byHand[0];
  if (left) return { reason: `This build made no static site: the one in ${named(left)} is from an earlier build.`, old };
  return { reason: "The build finished but made no static site (no index.html in dist, build or out)." };
}

/** Returns whether a build creates this folder: moves the folder away, runs the build, then restores the folder. */
async function isMadeBy(build: () => Promise<unknown>, site: string): Promise<boolean> {
  const kept = `${site}-${Date.now()}`;
  await renameWhenFree(site, kept);
  try {
    return !(await build()) && entriesOf(site).length > 0;
  } finally {
    await rm(site, { recursive: true, force: true });
    await renameWhenFree(kept, site, FOLDER_RETRIES);
  }
}

const inMb = (bytes: number) => `${(bytes / MB).toFixed(bytes < MB ? 2 : 0)} MB`;

/** Lists the files to publish, or returns the reason why the site can't be published. Throws if a folder can't be read. */
export async function listSiteFiles(root: string, limits = SITE_LIMITS): Promise<SiteFiles | { reason: string }> {
  const files: SiteFiles["files"] = [];
  const links: string[] = [];
  let totalBytes = 0;
  async function walk(folder: string): Promise<string | null> {
    const entries = await readdir(join(root, folder), { withFileTypes: true });
    entries.sort((a, b) => (a.name < b.name ? -1 : 1));
    for (const entry of entries) {
      const { name } = entry;
      const path = folder + name;
      if (NEVER_PUBLISHED.includes(name) || (name.startsWith(".") && name !== ".well-known")) continue;
      if (entry.isDirectory()) {
        const reason = await walk(`${path}/`);
        if (reason) return reason;
      }
      if (entry.isSymbolicLink()) links.push(path);
      if (!entry.isFile()) continue;
      const { size: bytes } = await lstat(join(root, path));
      if (bytes > limits.fileBytes)
        return `${path} is ${inMb(bytes)}; a published file can be at most ${inMb(limits.fileBytes)}.`;
      files.push({ path, bytes });
      totalBytes += bytes;
      if (files.length > limits.files) return `The site has more than ${limits.files} files.`;
      if (totalBytes > limits.totalBytes) return `The site is over ${inMb(limits.totalBytes)}.`;
    }
    return null;
  }
  const reason = await walk("");
  if (reason) return { reason };
  const paths = files.map(({ path }) => path);
  const isSecret = await readAll(paths, async (path) => {
    const file = join(root, path);
    return (isNeverPublic(path) && !isKeynote(file)) || hasKeyInFile(await readFile(file, "latin1"));
  });
  const secrets = paths.filter((_, index) => isSecret[index]);
  if (secrets.length) {
    return { reason: `Everybody could read ${secrets.join(", ")}: keys and passwords belong outside of the site’s folder.` };
  }
  if (!files.some(({ path }) => path === "index.html")) return { reason: "The site has no index.html at its top level." };
  return { files, totalBytes, links };
}

/** Time in ms when a site was built, and the number of files in the project folder at that time. */
export type SiteBuild = { at: number; files: number };
type Collaborators = {
  detectProject: (dir: string) => DetectedProject;
  runnerFor: (dir: string) => Pick<ReturnType<Runners["runnerFor"]>, "build">;
};

/** Builds sites. Reads only files that the folder's last build listed. */
export function createSitePublisher({ detectProject, runnerFor }: Collaborators) {
  const built = new Map<string, { root: string; paths: Set<string>; build: SiteBuild }>();

  async function findSite(dir: string): Promise<Site | NoSite> {
    const plan = sitePlan(detectProject(dir));
    if (!("build" in plan)) return plan;
    const build = () => runnerFor(dir).build({ ...plan.build, env: { NODE_ENV: "production" } });
    // + 1 excludes files written just before the build, in the same millisecond. No build finishes that fast.
    const begun = Date.now() + 1;
    const failure = await build();
    if (failure) {
      const reason = failure.stage === "install" ? "Installing the dependencies failed." : "The build failed.";
      return { reason, detail: failure.summary };
    }
    const { old, ...found } = findBuiltSite(dir, begun, plan.page);
    return old && (await isMadeBy(build, old)) ? { root: old } : found;
  }

  return {
    async buildSite(dir: string): Promise<ActionAnswer<"site:build">> {
      built.delete(folderKey(dir));
      const site = await findSite(dir);
      if ("reason" in site) return { ok: false, message: site.reason, ...(site.detail && { detail: site.detail }) };
      const build = { at: Date.now() + 1, files: filesBelow(dir).length };
      const found = await listSiteFiles(site.root);
      if ("reason" in found) return { ok: false, message: found.reason };
      const paths = found.files.map(({ path }) => path);
      const read = (path: string) => readFile(join(site.root, path), "utf8");
      const [unlinked, sending] = [await findUnlinked(paths, read, !site.byHand), await findSending(paths, read)];
      const title = titleOf(await read("index.html"));
      built.set(folderKey(dir), { root: site.root, paths: new Set(paths), build });
      return { ok: true, ...found, unlinked, sending, title };
    },
    /** Returns the last build of this run. */
    buildOf: (dir: string): SiteBuild | undefined => built.get(folderKey(dir))?.build,
    /**
     * Returns whether the project's files have changed since the build. Ignores changes in `keptBack`, the files that weren't published.
     */
    hasChanged(dir: string, { at, files }: SiteBuild, keptBack: string[] = []): boolean {
      const plan = sitePlan(detectProject(dir));
      // Builds copy files from these folders unchanged.
      const homes = "root" in plan ? [plan.root] : ["", ...BY_HAND].map((folder) => join(dir, folder));
      const unseen = new Set(homes.flatMap((home) => keptBack.map((path) => join(home, path))));
      const found = filesBelow(dir);
      return found.length !== files || found.some(({ path, writtenAt }) => writtenAt >= at && !unseen.has(path));
    },
    async readSiteFile(dir: string | null, path: unknown): Promise<ActionAnswer<"site:read">> {
      const site = dir && built.get(folderKey(dir));
      if (!site || typeof path !== "string" || !site.paths.has(path))
        return { ok: false, message: "Not a file of the last build." };
      return { ok: true, base64: await readFile(join(site.root, ...path.split("/")), "base64") };
    },
  };
}
