// @ts-check
/** `npm test`: installs what is missing, then checks types, lint, units and journeys. Name one of them to run it alone. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { installPackages, installPrograms } from "./setup.mjs";

installPackages();
const { build, root } = await import("./build.mjs");
const bin = (/** @type {string} */ name) => join(root, "node_modules/.bin", name);

/** Runs to the end and answers whether it went well. Side by side, each prints only when it is done. */
function run(/** @type {string} */ label, /** @type {string} */ command, /** @type {string[]} */ args, together = true) {
  return new Promise((resolve) => {
    const child = spawn(command, args, {
      cwd: root,
      stdio: ["ignore", together ? "pipe" : "inherit", together ? "pipe" : "inherit"],
    });
    let text = "";
    for (const stream of [child.stdout, child.stderr]) stream?.on("data", (chunk) => (text += chunk));
    child.on("exit", (code) => {
      if (together) console.log(`${code === 0 ? "ok    " : "failed"} ${label}${code === 0 ? "" : `\n${text}`}`);
      resolve(code === 0);
    });
  });
}

// The shell is checked against both hosts: a call that one of them lacks does not compile.
const PROJECTS = {
  "shell on Electron": "app/tsconfig.json",
  "bridge script on Electron": "app/tsconfig.preload.json",
  "shell on host/": "host/tsconfig.json",
  "bridge script on host/": "host/renderer/tsconfig.json",
  studio: "app/web/tsconfig.json",
  "page checks": "app/workspace/check/page/tsconfig.json",
  server: "local-server/tsconfig.json",
  tests: "tests/tsconfig.json",
};

const steps = {
  check: async () => {
    const types = Object.entries(PROJECTS).map(([name, file]) => run(`types: ${name}`, bin("tsc"), ["-p", file]));
    const others = [
      run("lint", bin("biome"), ["check", "--error-on-warnings"]),
      run("nothing unused", bin("knip"), ["--no-config-hints"]),
      run("nothing that only tests use", bin("knip"), ["--no-config-hints", "--production"]),
      run("doors between folders", process.execPath, [join(root, "scripts/doors.mjs")]),
    ];
    return (await Promise.all([...types, ...others])).every(Boolean);
  },
  unit: async (/** @type {string[]} */ ...names) => {
    if (process.platform === "linux") installPrograms(["git", "lsof"]);
    return run("unit", bin("vitest"), ["run", "--project", "unit", ...names], false);
  },
  journeys: async (/** @type {string[]} */ ...names) => {
    if (process.platform === "linux") installPrograms(["chromium", "xvfb", "openssh-server", "openssl", "git", "php-cli"]);
    await build();
    return run("journeys", bin("vitest"), ["run", "--project", "journeys", ...names], false);
  },
};

const [only, ...names] = process.argv.slice(2);
if (only && !(only in steps)) {
  console.error(`There is no "${only}": name one of ${Object.keys(steps).join(", ")}, or none for all.`);
  process.exit(2);
}
let fine = true;
for (const [name, step] of Object.entries(steps)) if (!only || only === name) fine = (await step(...names)) && fine;
process.exit(fine ? 0 : 1);
