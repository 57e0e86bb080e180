// @ts-check
/**
 * `npm run package`: creates the installable application in `dist/package/`, and lists what it still lacks. See `docs/releasing.md`. On
 * Linux it creates the package for `--check`, which tests it outside this folder.
 */
import { spawnSync } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { extname, join, relative, resolve } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { parseArgs } from "node:util";
import { installPackages } from "../scripts/setup.mjs";
import { builderSettings, whatIsMissing } from "./installer.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const read = (/** @type {string} */ file) => JSON.parse(readFileSync(file, "utf8"));
const manifest = read(join(root, "package.json"));
/** @type {Record<string, { os?: string[], cpu?: string[], optionalDependencies?: object }>} */
const lock = read(join(root, "package-lock.json")).packages;

/** Names of the operating systems for npm. */
const SYSTEMS = /** @type {const} */ ({ mac: "darwin", win: "win32", linux: "linux" });
/** Journeys that together need every part: a terminal, the engine, a server over SSH, and an app with its page and data. */
const JOURNEYS = ["tasks/terminals", "servers/agent-servers", "cloud/sheet-app"].map((name) => `tests/${name}.journey.ts`);

function stop(/** @type {string} */ reason) {
  console.error(reason);
  process.exit(1);
}

function run(/** @type {string} */ command, /** @type {string[]} */ args, options = {}) {
  const shell = process.platform === "win32" && command === "npm";
  return spawnSync(command, args, { cwd: root, stdio: "inherit", shell, ...options }).status === 0;
}

const here = Object.entries(SYSTEMS).find(([, system]) => system === process.platform)?.[0];
const { values: asked } = parseArgs({
  options: {
    for: { type: "string", default: here },
    arch: { type: "string" },
    flavor: { type: "string" },
    server: { type: "string" },
    electron: { type: "string" },
    check: { type: "boolean" },
  },
});
const target = /** @type {keyof typeof SYSTEMS} */ (asked.check ? "linux" : asked.for);
const flavor = asked.flavor ?? (target === "linux" ? "test" : "normal");
if (!(target in SYSTEMS)) stop(`There is no package for "${target}": name mac, win or linux.`);
if (!["normal", "test", "preview", "staging"].includes(flavor))
  stop(`There is no flavour "${flavor}": name test, preview or staging.`);
if (target === "linux" && (process.platform !== "linux" || flavor !== "test"))
  stop("The package for Linux is there to check the test flavour, on Linux; people there run `npm start`.");
if (flavor === "staging" && !/^https?:\/\/[^/\s]+$/.test(asked.server ?? "")) stop("Name the staging server: --server=https://…");

const isTest = flavor === "test";
// The released application is one universal download for both Mac architectures. Only a Mac can build it.
const isUniversal = target === "mac" && process.platform === "darwin" && !isTest && !asked.arch;
const arch = asked.arch ?? (target === "win" ? "x64" : process.arch);
const cpus = isUniversal ? ["arm64", "x64"] : [arch];
const out = join(root, "dist/package", `${target}-${flavor}`);
const appFolder = join(out, "resources/app");

/** Returns the npm packages that built programs import. */
function loadedBy(/** @type {string} */ folder) {
  const files = readdirSync(folder, { recursive: true, encoding: "utf8" });
  const programs = files.filter((name) => name.endsWith(".js") && !name.startsWith("web"));
  const text = programs.map((name) => readFileSync(join(folder, name), "utf8")).join("\n");
  const imports = text.matchAll(/(?:\bfrom |\bimport |\b(?:import|require|resolve)\()"((?:@[\w-]+\/)?[\w.-]+)/g);
  const named = new Set([...imports].map(([, name]) => name));
  return Object.keys(manifest.dependencies).filter((name) => named.has(name));
}

/** Installs npm packages into a folder, in this project's versions, for the target system. */
function install(/** @type {string} */ folder, /** @type {string[]} */ names, /** @type {string} */ cpu) {
  const versions = { ...manifest.optionalDependencies, ...manifest.dependencies };
  // npm installs packages for another system only if they are optional, and doesn't report those that it can't install.
  const optionalDependencies = Object.fromEntries(names.map((name) => [name, versions[name]]));
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "package.json"), JSON.stringify({ private: true, type: "module", optionalDependencies }));
  cpSync(join(root, "package-lock.json"), join(folder, "package-lock.json"));
  const system = SYSTEMS[target];
  const flags = ["--ignore-scripts", "--no-bin-links", "--prefer-offline", "--no-audit", "--no-fund", "--loglevel=error"];
  run("npm", ["install", `--os=${system}`, `--cpu=${cpu}`, ...flags], { cwd: folder });
  rmSync(join(folder, "package-lock.json"));

  const isThere = (/** @type {string} */ name) => existsSync(join(folder, "node_modules", name));
  const madeForIt = Object.entries(lock)
    .filter(([place]) => place && existsSync(join(folder, place)))
    .flatMap(([, { optionalDependencies = {} }]) => Object.keys(optionalDependencies))
    .filter((name) => {
      const { os, cpu: kinds } = lock[`node_modules/${name}`] ?? {};
      return os?.includes(system) && kinds?.includes(cpu) && !name.endsWith("musl");
    });
  const missing = [...names, ...madeForIt].filter((name) => !isThere(name));
  if (missing.length) stop(`npm did not install ${missing.join(", ")}, without which the package would not work.`);
}

/** Collects the files for the `resources` folder of the installed application. */
async function collectFiles() {
  rmSync(out, { recursive: true, force: true });
  // Build into another folder, because the application may be running from the usual one.
  if (target !== "linux") process.env.VELMO_BUILD_FOLDER = join(appFolder, "dist/app");
  // This variable would connect the studio to another server than the installed application, which ignores it.
  delete process.env.VELMO_DESKTOP_URL;
  const { build } = await import("../scripts/build.mjs");
  await build({
    host: target === "linux" ? "chromium" : "electron",
    flavor: { name: flavor, ...(flavor === "staging" && { appUrl: asked.server }) },
  });
  if (target === "linux") cpSync(join(root, "dist/app"), join(appFolder, "dist/app"), { recursive: true });
  if (flavor === "normal") rmSync(join(appFolder, "dist/app/flavor.json"));
  rmSync(join(appFolder, "dist/.stamps.json"), { force: true });

  console.log("Installing what it loads…");
  const { version, description, main, productName } = manifest;
  const name = flavor === "normal" ? "velmo" : `velmo-${flavor}`;
  const packages = loadedBy(join(appFolder, "dist/app"));
  for (const cpu of cpus) {
    const engine = `opencode-${target === "win" ? "windows" : SYSTEMS[target]}-${cpu}`;
    const folder = join(out, "packages", cpu);
    install(folder, [...packages, engine], cpu);
    mkdirSync(join(out, "engine"), { recursive: true });
    renameSync(join(folder, "node_modules", engine, "bin"), join(out, "engine", cpu));
    rmSync(join(folder, "node_modules", engine), { recursive: true });
    cpSync(join(folder, "node_modules"), join(appFolder, "node_modules"), { recursive: true });
  }
  rmSync(join(out, "packages"), { recursive: true });
  const dependencies = Object.fromEntries(packages.map((name) => [name, manifest.dependencies[name]]));
  const own = { name, productName, version, description, author: "Velmo", type: "module", main, dependencies };
  writeFileSync(join(appFolder, "package.json"), JSON.stringify(own, null, 2));

  if (!isTest) return;
  const server = join(out, "resources/local-server");
  // React is bundled into apps, and `workerd` runs them.
  install(server, [...new Set([...loadedBy(join(root, "local-server/build")), "react", "react-dom", "workerd"])], arch);
  cpSync(join(root, "local-server/build"), server, { recursive: true });
}

/** Runs the journeys in a copy outside this project, where none of its files can be found. */
function check() {
  const elsewhere = mkdtempSync(join(tmpdir(), "velmo-package-"));
  try {
    cpSync(join(out, "resources"), join(elsewhere, "resources"), { recursive: true });
    const env = { ...process.env, VELMO_PACKAGE: join(elsewhere, "resources") };
    return run(process.execPath, ["scripts/test.mjs", "journeys", ...JOURNEYS], { env });
  } finally {
    rmSync(elsewhere, { recursive: true, force: true });
  }
}

/** Installs `electron-builder`, and returns the path of its program. */
function installPackager() {
  const tools = join(root, "packaging");
  const builder = join(tools, "node_modules/electron-builder/cli.js");
  // `--include=dev`: Vite sets NODE_ENV to "production", with which npm skips development dependencies.
  const isInstalled = existsSync(builder) || run("npm", ["ci", "--include=dev", "--no-fund", "--no-audit"], { cwd: tools });
  if (!isInstalled || !existsSync(builder)) stop("npm could not install what makes installers.");
  return builder;
}

/** Builds the application from the collected files, and its installer if this computer can do that. */
async function wrap(/** @type {"mac" | "win"} */ target) {
  const { readFlavor, PRODUCTION_SERVER } = await import(pathToFileURL(join(root, "dist/.tools/flavor.js")).href);
  const { appId, name: title } = readFlavor(join(appFolder, "dist/app"));
  const about = {
    target,
    flavor,
    out,
    isUniversal,
    hasInstaller: here === target,
    appId,
    title,
    server: PRODUCTION_SERVER,
    electron: asked.electron && resolve(asked.electron),
    electronVersion: manifest.devDependencies.electron,
    icon: join(root, `packaging/icon.${target === "mac" ? "icns" : "ico"}`),
  };
  const settings = join(out, "electron-builder.json");
  writeFileSync(settings, JSON.stringify(builderSettings(about), null, 2));
  const builder = installPackager();
  const kind = isUniversal ? "universal" : arch;
  const args = ["--projectDir", appFolder, "--config", settings, `--${target}`, `--${kind}`, "--publish", "never"];
  if (!run(process.execPath, [builder, ...args])) {
    stop("The application was not made. Where Electron’s program can’t be downloaded, --electron=… names a folder with it.");
  }
  const made = join(out, "made");
  // The website and the application link to the newest release with a fixed name.
  const newest = { mac: "Velmo-Mac.dmg", win: "Velmo-Win.exe" }[target];
  const installer = readdirSync(made).find((file) => extname(file) === extname(newest));
  if (installer && flavor === "normal") cpSync(join(made, installer), join(made, newest));
  console.log([`\nThe package is in ${relative(root, made)}.`, ...(await whatIsMissing(about, process.env))].join("\n- "));
}

installPackages();
await collectFiles();
if (target !== "linux") await wrap(target);
else {
  renameSync(join(out, "engine", arch), join(out, "resources/bin"));
  console.log(`The package is in ${relative(root, out)}.`);
  if (asked.check) {
    // The check covers the packager, too, although only macOS and Windows packages are made with it.
    installPackager();
    if (!check()) process.exit(1);
  }
}
