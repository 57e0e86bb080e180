import { existsSync, readdirSync } from "node:fs";
import { basename, join } from "node:path";
import type { DetectedProject, ProjectKind } from "../../bridge/runner-records.ts";
import { isRecord } from "../../common/is-record.ts";
import { readJson } from "../../common/read-json.ts";
import { readText } from "../../common/read-text.ts";
import { sha256 } from "../../common/sha256.ts";
import { chooseDevScript, devCommand } from "./dev-command.ts";
import { describeNotebooks } from "./notebooks.ts";
import { dependenciesOf, detectPackageManager, type Manifest, needsInstall, readManifest, scriptsOf } from "./packages.ts";

/** Start of the reason for every project that has no page to preview. */
const NO_PREVIEW = "Preview isn't available for this kind of project.";

/** Maximum number of notebooks that are all listed. Above it, only invalid notebooks are named. */
const MAX_NOTEBOOKS = 5;

type Framework = { id: string; label: string; mobile?: true };
/** The first row with a matching package counts. Rows with `vite` also require Vite. */
const FRAMEWORKS: (Framework & { packages: string[]; vite?: true })[] = [
  { id: "expo", label: "Expo (React Native)", mobile: true, packages: ["expo"] },
  { id: "react-native", label: "React Native", mobile: true, packages: ["react-native"] },
  { id: "next", label: "Next.js", packages: ["next"] },
  { id: "remix", label: "React Router / Remix", packages: ["@remix-run/dev", "@react-router/dev"] },
  { id: "nuxt", label: "Nuxt", packages: ["nuxt"] },
  { id: "sveltekit", label: "SvelteKit", packages: ["@sveltejs/kit"] },
  { id: "astro", label: "Astro", packages: ["astro"] },
  { id: "angular", label: "Angular", packages: ["@angular/core"] },
  { id: "cra", label: "Create React App", packages: ["react-scripts"] },
  // Before the rows with Vite, which NestJS projects use for their tests.
  { id: "nest", label: "NestJS", packages: ["@nestjs/core"] },
  { id: "vite-react", label: "React + Vite", packages: ["react"], vite: true },
  { id: "vite-vue", label: "Vue + Vite", packages: ["vue"], vite: true },
  { id: "vite-svelte", label: "Svelte + Vite", packages: ["svelte"], vite: true },
  { id: "vite", label: "Vite", packages: [], vite: true },
  { id: "react", label: "React", packages: ["react"] },
  { id: "node-server", label: "Node server", packages: ["express", "fastify", "koa", "hono"] },
];

function detectFramework(dir: string, manifest: Manifest | null): Framework {
  const wanted = dependenciesOf(manifest);
  const has = (name: string) => Object.hasOwn(wanted, name);
  const vite = has("vite") || ["ts", "js", "mjs"].some((ending) => existsSync(join(dir, `vite.config.${ending}`)));
  const found = FRAMEWORKS.find((row) => (row.vite ? vite : true) && (row.packages.some(has) || !row.packages.length));
  if (!found) return { id: "node", label: "Node.js" };
  const { id, label, mobile } = found;
  return mobile ? { id, label, mobile } : { id, label };
}

/**
 * Detects the type of a folder's project, whether it has a page to preview, and the command that starts it. Only reads files, and never
 * throws. `design`: a design prototype has priority over an app.
 */
export function detectProject(dir: string, { design = false } = {}): DetectedProject {
  const app = detectApp(dir);
  if (app.kind === "missing" || app.kind === "unreadable" || (app.previewable && !design)) return app;
  const prototype = join(dir, ".velmo", "preview");
  if (!existsSync(join(prototype, "index.html"))) return app;
  const { git = false, scripts } = app;
  return { ...site(dir, git, prototype), framework: "design-artifact", frameworkLabel: "Design prototype", scripts };
}

function detectApp(dir: string): DetectedProject {
  if (!dir || !existsSync(dir)) return { kind: "missing", dir, previewable: false, reason: "The folder does not exist." };
  let entries: string[];
  try {
    entries = readdirSync(dir);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return { kind: "unreadable", dir, previewable: false, reason: `The folder cannot be read (${code ?? message}).` };
  }
  const git = entries.includes(".git");
  const visible = entries.filter((name) => !name.startsWith("."));
  if (!visible.length) return { kind: "empty", dir, git, previewable: false, reason: "The folder is empty." };
  const extension = browserExtension(dir, git);
  if (extension) return extension;
  const app = visible.includes("package.json") ? packageProject(dir, git, visible) : null;
  if (app?.previewable) return app;

  return (
    xcodeProject(dir, git, visible) ??
    app ??
    plainSite(dir, git, visible) ??
    flaskApp(dir, git, visible) ??
    notebooks(dir, git) ?? { kind: "unknown", dir, git, previewable: false, reason: "No package.json or index.html found." }
  );
}

/**
 * Returns a page that can be shown without a program of its own: the site's first index.html, or the only HTML file. For a PHP site,
 * returns the reason why there is no preview, because another page would be mistaken for its home page.
 */
function plainSite(dir: string, git: boolean, visible: string[]): DetectedProject | null {
  const has = (folder: string, page: string) => (!folder || visible.includes(folder)) && existsSync(join(dir, folder, page));
  const folders = ["", "public", "src", "dist", "www"];
  const root = folders.find((folder) => has(folder, "index.html") || has(folder, "index.php"));
  if (root !== undefined && has(root, "index.html")) return site(dir, git, root && join(dir, root));
  if (root !== undefined) {
    const start = `php -S localhost:8000${root && ` -t ${root}`}`;
    return notAPage(dir, git, "unknown", "PHP", {
      how: `Velmo doesn't run PHP pages on this computer. To try it, run \`${start}\` yourself and open http://localhost:8000; that needs PHP.`,
    });
  }
  const [page, ...others] = visible.filter((name) => /\.html?$/i.test(name));
  return page && !others.length ? { ...site(dir, git, ""), page } : null;
}

function site(dir: string, git: boolean, root: string): DetectedProject {
  return {
    kind: "static",
    dir,
    git,
    name: basename(dir),
    ...(root ? { root } : {}),
    framework: "static",
    frameworkLabel: "HTML/CSS/JS",
    needsInstall: false,
    command: null,
    previewable: true,
  };
}

function packageProject(dir: string, git: boolean, visible: string[]): DetectedProject {
  const parsed = readJson(join(dir, "package.json"));
  if (parsed === undefined) return { kind: "node", dir, git, previewable: false, reason: "package.json is not valid JSON." };
  const manifest = isRecord(parsed) ? parsed : {};
  const { name: packageManager, source: packageManagerSource } = detectPackageManager(dir);
  const { id: framework, label: frameworkLabel, mobile = false } = detectFramework(dir, manifest);
  const scripts = scriptsOf(manifest);
  const script = chooseDevScript(scripts, mobile);
  const wanted = dependenciesOf(manifest);
  const has = (name: string) => Object.hasOwn(wanted, name);
  const name = typeof manifest.name === "string" ? manifest.name : basename(dir);

  // A dev script that starts a normal web server has a page to preview, even if a build later makes a desktop app of it.
  const tauri = has("@tauri-apps/cli") || visible.includes("src-tauri");
  if ((tauri || has("electron")) && (!script || /electron|tauri/.test(script.text))) {
    if (tauri) {
      return notAPage(dir, git, "desktop-app", "Tauri desktop app", {
        name,
        how: `A Tauri app opens in its own window, not in a page. To try it, run \`${packageManager} run tauri dev\` yourself; that needs Rust on this computer.`,
      });
    }
    return notAPage(dir, git, "desktop-app", "Desktop app", {
      name,
      how: 'A desktop app opens in its own window, not in a page. To try it, run its start command yourself (for example `npm start`); to package it for this computer, use the build tool with kind "desktop".',
    });
  }
  if (mobile && !has("react-native-web") && !Object.hasOwn(scripts, "web")) {
    return notAPage(dir, git, "node", frameworkLabel, {
      name,
      framework,
      mobile,
      how: `${frameworkLabel} apps run on a phone, and this project has no web target (react-native-web is not installed). To try it, run it on Velmo's emulator phone with the build tool (kind "android"), or add react-native-web and react-dom to preview it in the browser.`,
    });
  }
  const command = devCommand(packageManager, script, framework);
  // The flag for webpack's server makes version 3 exit with an error.
  if (command?.portKind === "webpack" && /^\D*[1-3]\b/.test(String(wanted["webpack-dev-server"]))) command.portKind = null;
  const page = command ? null : plainSite(dir, git, visible);
  if (page) {
    // The packages are needed only if the page loads files from them.
    const usesPackages = readText(join(page.root ?? dir, page.page ?? "index.html")).includes("node_modules/");
    return {
      ...page,
      name,
      scripts: Object.keys(scripts),
      ...(usesPackages ? { packageManager, needsInstall: needsInstall(dir, manifest) } : {}),
    };
  }
  return {
    kind: "node",
    dir,
    git,
    name,
    packageManager,
    packageManagerSource,
    framework,
    frameworkLabel: tauri ? `Tauri (${frameworkLabel})` : frameworkLabel,
    mobile,
    needsInstall: needsInstall(dir, manifest),
    command,
    previewable: command !== null,
    ...(command ? {} : { reason: "package.json has no dev, start or serve script." }),
    scripts: Object.keys(scripts),
  };
}

type Extra = { how: string; name?: string; framework?: string; mobile?: boolean };

function notAPage(
  dir: string,
  git: boolean,
  kind: ProjectKind,
  frameworkLabel: string,
  { how, ...more }: Extra,
): DetectedProject {
  return { kind, dir, git, frameworkLabel, ...more, previewable: false, noPreview: true, reason: `${NO_PREVIEW} ${how}` };
}

function browserExtension(dir: string, git: boolean): DetectedProject | null {
  const found = ["", "src", "public", "extension"].some((folder) => {
    const manifest = readJson(join(dir, folder, "manifest.json"));
    return isRecord(manifest) && (manifest.manifest_version === 2 || manifest.manifest_version === 3);
  });
  if (!found) return null;
  return notAPage(dir, git, "browser-extension", "Browser extension", {
    how: "A browser extension runs inside the browser, not in a page. To try it, open your browser's extensions page, turn on developer mode and choose Load unpacked, then pick this folder.",
  });
}

function xcodeProject(dir: string, git: boolean, visible: string[]): DetectedProject | null {
  const project = visible.find((name) => /\.(?:xcodeproj|xcworkspace)$/i.test(name));
  // Xcode's template for Safari extensions creates folders such as "Shared (Extension)".
  const isExtension = visible.some((name) => /\((?:app|extension)\)$|safari.*extension|\.appex$/i.test(name));
  if (project && !isExtension) {
    return notAPage(dir, git, "unknown", "Xcode project", {
      how: `To try it, open ${project} in Xcode on a Mac and run it there.`,
    });
  }
  if (!isExtension) return null;
  return notAPage(dir, git, "safari-extension", "Safari extension", {
    how: `A Safari extension runs inside Safari. Open ${project ?? "the Xcode project"} in Xcode and run it, then turn the extension on in Safari settings.`,
  });
}

function flaskApp(dir: string, git: boolean, visible: string[]): DetectedProject | null {
  const says = (files: string[], sign: RegExp) =>
    files.some((file) => visible.includes(file) && sign.test(readText(join(dir, file))));
  const isFlask =
    says(["requirements.txt", "pyproject.toml", "Pipfile"], /(?:^|["'])flask\b(?![-_])/im) ||
    says(["app.py", "wsgi.py"], /^\s*(?:from|import)\s+flask\b/m);
  if (!isFlask) return null;
  return notAPage(dir, git, "unknown", "Flask", {
    how: "Velmo doesn't run Flask apps on this computer. To try it, run `flask run` yourself and open http://localhost:5000; that needs Python.",
  });
}

function notebooks(dir: string, git: boolean): DetectedProject | null {
  const found = describeNotebooks(dir);
  if (!found.length) return null;
  const faulty = found.filter(({ ok }) => !ok);
  const isMany = found.length > MAX_NOTEBOOKS;
  const lines = [
    ...(isMany ? [`${found.length - faulty.length} of ${found.length} notebooks are valid.`] : []),
    ...(isMany ? faulty.slice(0, MAX_NOTEBOOKS) : found).map(({ line }) => line),
  ];
  return notAPage(dir, git, "notebook", "Jupyter notebook", {
    how: `A notebook opens in Jupyter or VS Code. Notebook check: ${lines.join(" ")}`,
  });
}

/** Returns the page that the project's Vite configuration opens in the browser, or null. The site may have no page at its root. */
export function openedPath(dir: string): string | null {
  const settings = ["ts", "js", "mjs", "mts"].map((ending) => readText(join(dir, `vite.config.${ending}`))).join("\n");
  return /^\s*open:\s*["'`](\/?[\w./-]+\.html?)["'`]/m.exec(settings)?.[1] ?? null;
}

/** Returns the command lines that a run executes, for display. */
export function commandsToRun({ command, needsInstall, packageManager }: DetectedProject): string[] {
  return [
    ...(needsInstall && packageManager ? [`${packageManager} install`] : []),
    ...(command ? [[command.bin, ...command.args].join(" ")] : []),
  ];
}

/** Returns the texts of the project's scripts that each of these commands runs, in order. */
function scriptsToRun(dir: string, { command, needsInstall, packageManager }: DetectedProject): string[][] {
  const scripts = scriptsOf(readManifest(dir));
  const textsOf = (...names: string[]) =>
    names.flatMap((name) => (Object.hasOwn(scripts, name) && typeof scripts[name] === "string" ? [scripts[name]] : []));
  const dev = command?.script;
  return [
    ...(needsInstall && packageManager ? [textsOf("preinstall", "install", "postinstall", "prepare")] : []),
    ...(command ? [dev ? textsOf(`pre${dev}`, dev, `post${dev}`) : []] : []),
  ];
}

/**
 * Returns a hash of everything that a run executes, or null if it executes nothing of the project's. A permission is valid only while the
 * hash is the same. Hashes are stored, so the hashed text must stay the same in later versions.
 */
export function runFingerprint(dir: string, project = detectProject(dir)): string | null {
  const runs = commandsToRun(project);
  if (!runs.length) return null;
  const scripts = scriptsOf(readManifest(dir));
  const dev = project.command?.script;
  const names = [dev, "preinstall", "install", "postinstall", "prepare", dev && `pre${dev}`, dev && `post${dev}`];
  const covered = names
    .filter((name) => typeof name === "string")
    .map((name) => [name, Object.hasOwn(scripts, name) ? scripts[name] : null]);
  return sha256(JSON.stringify({ runs, scripts: Object.fromEntries(covered) }));
}

/** Returns the commands of a run with their scripts, and the run's fingerprint. */
export function projectRun(dir: string, reinstall: boolean) {
  const detected = detectProject(dir);
  const project = { ...detected, needsInstall: detected.needsInstall || (reinstall && Boolean(detected.command)) };
  const starts = scriptsToRun(dir, project);
  return {
    commands: commandsToRun(project).map((text, at) => ({ text, starts: starts[at] ?? [] })),
    fingerprint: runFingerprint(dir, project),
  };
}

/** Returns a text that changes when a run would start another server, or show another page or none. Installs make no difference. */
export function servedProject(project: DetectedProject): string {
  const { dir, previewable, root, page } = project;
  const installed = { ...project, needsInstall: false };
  return JSON.stringify([previewable, root, page, commandsToRun(installed), scriptsToRun(dir, installed)]);
}

/** Whether a permission for this fingerprint covers a run. If packages have been installed since, the run does less than was allowed. */
export function isRunAllowed(dir: string, allowed: string | null | undefined, project = detectProject(dir)): boolean {
  return [project, { ...project, needsInstall: true }].some((one) => runFingerprint(dir, one) === allowed);
}
