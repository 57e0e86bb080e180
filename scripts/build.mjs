// @ts-check
/** Builds what has changed: the studio, the main process for its host, and the built-in server. Other scripts call `build({ host })`. */
import { createHash } from "node:crypto";
import { cpSync, existsSync, linkSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

export const root = fileURLToPath(new URL("..", import.meta.url));
const out = process.env.VELMO_BUILD_FOLDER ?? join(root, "dist/app");
const stamps = join(out, "../.stamps.json");

/** Returns a hash of everything that determines an output: its sources and settings. */
function fingerprint(/** @type {string[]} */ sources, /** @type {unknown} */ settings, /** @type {string[]} */ without = []) {
  const hash = createHash("sha256").update(JSON.stringify(settings));
  const add = (/** @type {string} */ path) => {
    if (!existsSync(path) || without.some((folder) => path === join(root, folder))) return;
    if (statSync(path).isDirectory()) {
      for (const name of readdirSync(path).sort()) if (!/^(node_modules|build|\.git)$/.test(name)) add(join(path, name));
    } else if (!/\.test\.tsx?$/.test(path)) {
      hash.update(path).update(readFileSync(path));
    }
  };
  for (const source of ["package-lock.json", "scripts/build.mjs", "vite.config.ts", ...sources]) add(join(root, source));
  return hash.digest("hex");
}

/**
 * Runs `work`, then restores the environment for processes that are started after the build, such as the agent's commands. Vite sets
 * `NODE_ENV=production`: with it, npm installs no devDependencies.
 */
async function withOwnEnvironment(/** @type {() => Promise<void>} */ work) {
  const before = { ...process.env };
  try {
    await work();
  } finally {
    for (const name of Object.keys(process.env)) if (!(name in before)) delete process.env[name];
    Object.assign(process.env, before);
  }
}

/**
 * @typedef {{ host?: "electron" | "chromium", flavor?: any, log?: (line: string) => void }} Options
 * @param {Options} [options]
 */
export const build = (options) => withOwnEnvironment(() => buildParts(options));

/** @param {Options} [options] */
async function buildParts({ host = "chromium", flavor = { name: "test" }, log = console.log } = {}) {
  mkdirSync(out, { recursive: true });
  linkEngine();
  const known = existsSync(stamps) ? JSON.parse(readFileSync(stamps, "utf8")) : {};
  const { build: run } = await import("vite");
  const config = join(root, "vite.config.ts");
  const serverHost = await hostFor(flavor);
  // Prefix of the salt of every password hash: the value of the server, or that of the test flavour.
  const passwordSalt =
    process.env.VITE_PASSWORD_SALT ?? (flavor.name === "test" ? Buffer.from("velmo-test-salts").toString("hex") : "");
  // The payment provider's script. The test flavour's server simulates the provider.
  const checkoutScriptUrl =
    process.env.VITE_CHECKOUT_SCRIPT_URL ??
    (flavor.name === "test" ? "/gatekeeper/checkout.js" : "https://checkout.razorpay.com/v1/checkout.js");
  // Settings of the deployment.
  const site = Object.entries(process.env)
    .filter(([name]) => name.startsWith("VITE_"))
    .sort();
  const parts = [
    {
      // The studio and its flavour are built in one step, so that both use the same server.
      name: "studio",
      sources: ["app/web", "app/bridge", "app/common", "server-api", "site", "tests/gallery"],
      settings: { flavor, serverHost, passwordSalt, checkoutScriptUrl, site },
      output: join(out, "web/index.html"),
      make: () =>
        withOwnEnvironment(async () => {
          Object.assign(process.env, {
            VITE_SERVER_HOST: serverHost,
            VITE_FLAVOR: flavor.name,
            VITE_PASSWORD_SALT: passwordSalt,
            VITE_CHECKOUT_SCRIPT_URL: checkoutScriptUrl,
            VITE_POSTHOG_KEY: process.env.VITE_POSTHOG_KEY ?? "",
          });
          await run({ configFile: config, mode: "studio", root: join(root, "app/web") });
          if (flavor.name === "test") await run({ configFile: config, mode: "gallery" });
          writeFileSync(join(out, "flavor.json"), JSON.stringify(flavor));
        }),
    },
    {
      name: `shell-${host}`,
      sources: ["app", "server-api", "host"],
      without: ["app/web"],
      settings: { host, githubClient: process.env.VELMO_GITHUB_CLIENT_ID },
      output: join(out, host === "electron" ? "main.js" : "main.host.js"),
      make: async () => {
        const modes =
          host === "electron"
            ? ["shell", "preload", "server-details-preload", "password-preload"]
            : [
                "shell-host",
                "preload-host",
                "server-details-preload-host",
                "password-preload-host",
                "page-world",
                "on-screen",
                "page-views",
                "page-choosers",
              ];
        for (const mode of modes) await run({ configFile: config, mode });
        for (const folder of ["chrome", "icons"]) {
          const to = join(out, folder === "icons" ? "build" : folder);
          if (existsSync(join(root, "app", folder))) cpSync(join(root, "app", folder), to, { recursive: true });
        }
        cpSync(join(root, "app/engine/prompts/agent-instructions.md"), join(out, "agent-instructions.md"));
        const guard = join(root, "app/phone/guard");
        for (const name of readdirSync(guard).filter((name) => name.endsWith(".py")))
          cpSync(join(guard, name), join(out, "mobile-guard", name));
        cpSync(join(root, "app/analytics/config.json"), join(out, "analytics-config.json"));
        cpSync(join(root, "app/builds/toolchains/catalog.json"), join(out, "downloads-manifest/toolchains.json"));
      },
    },
    {
      name: "local-server",
      sources: ["local-server", "server-api", "app/common", "app/window", "host/chromium.ts"],
      settings: {},
      output: join(root, "local-server/build/run.js"),
      make: () => run({ configFile: config, mode: "local-server" }),
    },
  ];
  for (const { name, sources, without, settings, output, make } of parts) {
    const now = fingerprint(sources, settings, without);
    if (known[name] === now && existsSync(output)) continue;
    log(`Building the ${name.replace(/-.*/, "")}${name === "local-server" ? " server" : ""}…`);
    await make();
    known[name] = now;
    writeFileSync(stamps, JSON.stringify(known, null, 2));
  }
}

/** Links the engine's program into `bin/`, where the application looks for it. The package's own launcher would need an install script. */
function linkEngine() {
  const program = process.platform === "win32" ? "opencode.exe" : "opencode";
  const system = process.platform === "win32" ? "windows" : process.platform;
  const installed = join(root, `node_modules/opencode-${system}-${process.arch}/bin`, program);
  const place = join(root, "bin", program);
  if (!existsSync(installed) || (existsSync(place) && statSync(place).ino === statSync(installed).ino)) return;
  mkdirSync(join(root, "bin"), { recursive: true });
  rmSync(place, { force: true });
  linkSync(installed, place);
}

/** Returns the studio's server, with the same function that the application uses at its start. */
async function hostFor(/** @type {any} */ flavor) {
  const { build: bundle } = await import("vite");
  const file = join(root, "dist/.tools/flavor.js");
  if (!existsSync(file) || statSync(file).mtimeMs < statSync(join(root, "app/flavor.ts")).mtimeMs) {
    await bundle({ configFile: join(root, "vite.config.ts"), mode: "flavor" });
  }
  const { readFlavor, desktopServer } = await import(pathToFileURL(file).href);
  const folder = join(root, "dist/.tools/flavor");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, "flavor.json"), JSON.stringify(flavor));
  return new URL(desktopServer(process.env.VELMO_DESKTOP_URL, readFlavor(folder))).host;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  if (process.argv.includes("--clean")) rmSync(join(root, "dist"), { recursive: true, force: true });
  await build({ host: process.argv.includes("--electron") ? "electron" : "chromium" });
}
