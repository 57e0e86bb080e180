/** A folder as a website: what has to be built first, which files it is made of, and the one way to read them. */
import { type Dirent, existsSync, lstatSync, readdirSync } from "node:fs";
import { lstat, readdir, readFile } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import type { DetectedProject, ProjectCommand } from "../bridge/runner-records.ts";
import type { ActionAnswer } from "../bridge/workspace-actions.ts";
import { folderKey } from "../common/folders.ts";
import { isNeverPublic } from "../common/looks-secret.ts";
import { hasKeyInFile } from "../common/private-keys.ts";
import { runScriptArgs } from "./project/dev-command.ts";
import type { Runners } from "./project/runners.ts";

const MB = 1024 * 1024;
/** The server holds the same ones. */
export const SITE_LIMITS = { files: 2000, fileBytes: 10 * MB, totalBytes: 50 * MB };
/** Where builds put a site. */
const OUTPUTS = ["dist", "build", "out", ".output/public", "build/client", "public", "www"];
const NEVER_PUBLISHED = ["node_modules", ".git"];

type SitePlan = { root: string } | { build: Pick<ProjectCommand, "bin" | "args"> } | { reason: string };
/** `links` were left out: what they lead to may lie anywhere. */
type SiteFiles = { files: { path: string; bytes: number }[]; totalBytes: number; links: string[] };

const hasPage = (dir: string) => existsSync(join(dir, "index.html"));

/** What a project's site is made of, or why there is none. */
export function sitePlan(project: DetectedProject): SitePlan {
  const { kind, dir, root, framework, packageManager } = project;
  if (kind === "static") return { root: root ?? dir };
  if (kind !== "node") return { reason: project.reason ?? "There is nothing in this folder to publish." };
  if (project.mobile) return { reason: "A mobile app cannot be published as a website." };
  if (framework === "node-server") {
    return { reason: "This project is a server, not a website that builds to files, so it cannot be published as a site." };
  }
  if (packageManager && project.scripts?.includes("build"))
    return { build: { bin: packageManager, args: runScriptArgs(packageManager, "build") } };
  // Its package.json is there for a dev server alone.
  if (hasPage(dir)) return { root: dir };
  return {
    reason: project.scripts ? "package.json has no build script, so there are no site files to publish." : project.reason!,
  };
}

function entriesOf(dir: string): Dirent[] {
  try {
    return readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}
/** What was written below a folder since then. Some tools give a copy the time of what it was made of, so its own time says nothing. */
function writtenIn(dir: string, since: number): string[] {
  return entriesOf(dir).flatMap((entry) => {
    const path = join(dir, entry.name);
    if (entry.name.startsWith(".") || NEVER_PUBLISHED.includes(entry.name)) return [];
    if (entry.isDirectory()) return writtenIn(path, since);
    return (lstatSync(path, { throwIfNoEntry: false })?.ctimeMs ?? 0) >= since ? [path] : [];
  });
}

/**
 * The folder in which a build, begun at that time, put the site. One left from another build counts only where this one wrote nothing
 * at all: tools that find nothing changed leave what is there.
 */
export function findBuiltSite(dir: string, begun = 0): { root: string } | { reason: string } {
  const places = OUTPUTS.map((name) => join(dir, name)).flatMap((output) => {
    if (hasPage(output)) return [output];
    return entriesOf(output).flatMap(({ name }) => [join(output, name), join(output, name, "browser")]);
  });
  const sites = places.filter(hasPage);
  const written = writtenIn(dir, begun);
  const built =
    sites.find((site) => written.includes(join(site, "index.html"))) ??
    // Its page may be kept by hand, and only what it loads be built.
    sites.find((site) => written.some((path) => path.startsWith(site + sep)));
  if (built) return { root: built };
  const [old] = sites;
  if (old && !written.length) return { root: old };
  const named = (folder: string) => relative(dir, folder).replaceAll("\\", "/");
  const pages = written.filter((path) => basename(path) === "index.html" && dirname(path) !== dir);
  const [page] = pages.sort((a, b) => a.length - b.length);
  if (page) {
    const reason = `The build put its page into ${named(dirname(page))}. Have it write to dist, build or out, and publish again.`;
    return { reason };
  }
  if (old) return { reason: `This build made no static site: the one in ${named(old)} is from an earlier build.` };
  return { reason: "The build finished but made no static site (no index.html in dist, build or out)." };
}

const inMb = (bytes: number) => `${(bytes / MB).toFixed(bytes < MB ? 2 : 0)} MB`;

/** Every file that visitors would get, or what keeps the site from being published. Fails on a folder that can't be read. */
export async function listSiteFiles(root: string, limits = SITE_LIMITS): Promise<SiteFiles | { reason: string }> {
  const files: SiteFiles["files"] = [];
  const secrets: string[] = [];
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
      if (isNeverPublic(path) || hasKeyInFile(await readFile(join(root, path), "latin1"))) secrets.push(path);
    }
    return null;
  }
  const reason = await walk("");
  if (reason) return { reason };
  if (secrets.length) {
    return { reason: `Everybody could read ${secrets.join(", ")}: keys and passwords belong outside of the site’s folder.` };
  }
  if (!files.some(({ path }) => path === "index.html")) return { reason: "The site has no index.html at its top level." };
  return { files, totalBytes, links };
}

type Collaborators = {
  detectProject: (dir: string) => DetectedProject;
  runnerFor: (dir: string) => Pick<ReturnType<Runners["runnerFor"]>, "build">;
  online: () => boolean;
};

/** Builds sites, and hands out what each folder's last build listed and nothing else. */
export function createSitePublisher({ detectProject, runnerFor, online }: Collaborators) {
  const built = new Map<string, { root: string; paths: Set<string> }>();

  async function findSite(dir: string): Promise<{ root: string } | { reason: string; detail?: string }> {
    const plan = sitePlan(detectProject(dir));
    if (!("build" in plan)) return plan;
    const begun = Date.now();
    const failure = await runnerFor(dir).build({ ...plan.build, env: { NODE_ENV: "production" }, offline: !online() });
    if (failure) {
      const reason = failure.stage === "install" ? "Installing the dependencies failed." : "The build failed.";
      return { reason, detail: failure.summary };
    }
    return findBuiltSite(dir, begun);
  }

  return {
    async buildSite(dir: string): Promise<ActionAnswer<"site:build">> {
      built.delete(folderKey(dir));
      const site = await findSite(dir);
      if ("reason" in site) return { ok: false, message: site.reason, ...(site.detail && { detail: site.detail }) };
      const found = await listSiteFiles(site.root);
      if ("reason" in found) return { ok: false, message: found.reason };
      built.set(folderKey(dir), { root: site.root, paths: new Set(found.files.map(({ path }) => path)) });
      return { ok: true, ...found };
    },
    async readSiteFile(dir: string | null, path: unknown): Promise<ActionAnswer<"site:read">> {
      const site = dir && built.get(folderKey(dir));
      if (!site || typeof path !== "string" || !site.paths.has(path))
        return { ok: false, message: "Not a file of the last build." };
      return { ok: true, base64: await readFile(join(site.root, ...path.split("/")), "base64") };
    },
  };
}
