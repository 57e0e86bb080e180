// @ts-check
/** `npm test`: installs what is missing, then checks types, lint, units and journeys. Name one of them to run it alone. */
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join, relative } from "node:path";
import { installPackages, installPrograms } from "./setup.mjs";

installPackages();
const { build, root } = await import("./build.mjs");
const bin = (/** @type {string} */ name) => join(root, "node_modules/.bin", name);

/** What went wrong, said once more at the very end: the journeys' long output would bury it. @type {string[]} */
const failures = [];

/** More files than these don't fail for a busy machine. */
const MOST_LATE = 24;

const [only, ...names] = process.argv.slice(2);

/** Runs to the end and answers whether it went well. Side by side, each prints only when it is done, and only what is wrong. */
function run(/** @type {string} */ label, /** @type {string} */ command, /** @type {string[]} */ args, isLive = false) {
  return new Promise((/** @type {(fine: boolean) => void} */ resolve) => {
    const colours = process.stdout.isTTY && isLive ? { FORCE_COLOR: "1" } : {};
    const child = spawn(command, args, { cwd: root, env: { ...process.env, ...colours }, stdio: ["ignore", "pipe", "pipe"] });
    let text = "";
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding("utf8").on("data", (chunk) => {
        text += chunk;
        if (isLive) process.stdout.write(chunk);
      });
    child.on("close", (code, signal) => {
      const fine = code === 0;
      if (!isLive) console.log(`${fine ? "ok    " : "failed"} ${label}${fine ? "" : `\n${text}`}`);
      if (!fine) {
        const summary = text.search(/Failed (Tests|Suites)|Unhandled Errors/);
        failures.push(`${label} (${signal ?? `exit ${code}`})\n${text.slice(summary < 0 ? -3000 : summary).slice(0, 8000)}`);
      }
      resolve(fine);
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
  "page checks": "app/local-work/check/page/tsconfig.json",
  server: "local-server/tsconfig.json",
  "public site": "site/tsconfig.json",
  tests: "tests/tsconfig.json",
};

/** @type {Record<string, () => Promise<boolean>>} */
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
  unit: () => vitest("unit"),
  journeys: async () => {
    await build();
    return vitest("journeys");
  },
};

/** Together they fill the machine to the end: when the last journeys wait, units still run. */
async function vitest(/** @type {string[]} */ ...projects) {
  const named = projects.flatMap((project) => ["--project", project]);
  const label = projects.join(" and ");
  const attempt = (/** @type {string[]} */ files, /** @type {string[]} */ ...more) =>
    run(label, bin("vitest"), ["run", ...named, ...more, ...files], true);
  if (!process.env.CI) return attempt(names);

  // On the build machine something may come late. What failed begins anew by itself, from an empty home and with more room: a real fault
  // fails again.
  const folder = mkdtempSync(join(tmpdir(), "velmo-tests-"));
  process.env.FAILED_TEST_FILES = join(folder, "failed");
  // A run that breaks off names none.
  writeFileSync(process.env.FAILED_TEST_FILES, "");
  try {
    let fine = await attempt(names);
    for (let tries = 1; !fine && tries < 3; tries++) {
      const files = readFileSync(process.env.FAILED_TEST_FILES, "utf8").split("\n");
      if (files.length > MOST_LATE || !files.every((file) => file.startsWith(root))) break;
      const before = failures.pop();
      fine = await attempt(files, `--maxWorkers=${Math.ceil(availableParallelism() / (2 * tries))}`);
      if (fine)
        console.log(`\nPassed only at a later try:\n  ${files.map((file) => relative(root, file)).join("\n  ")}\n\n${before}`);
    }
    return fine;
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

/** What each of them starts, by the Debian package that brings it. @type {Record<string, Parameters<typeof installPrograms>[0]>} */
const PROGRAMS = {
  unit: [
    "git",
    "lsof",
    "default-jdk-headless",
    "aapt",
    "apksigner",
    "android-framework-res",
    "gradle",
    "chromium",
    "ffmpeg",
    "poppler-utils",
  ],
  journeys: [
    "chromium",
    "xvfb",
    "openssh-server",
    "openssl",
    "git",
    "php-cli",
    "libreoffice-writer-nogui",
    "libreoffice-calc-nogui",
    "libreoffice-impress-nogui",
    // Of all texts, these are as wide as on most computers.
    "fonts-liberation",
    "poppler-utils",
    "unzip",
    "python3",
  ],
};

if (only && !(only in steps)) {
  console.error(`There is no "${only}": name one of ${Object.keys(steps).join(", ")}, or none for all.`);
  process.exit(2);
}
const chosen = only ? [only] : Object.keys(steps);
if (process.platform === "linux") installPrograms([...new Set(chosen.flatMap((name) => PROGRAMS[name] ?? []))]);

async function everything() {
  const [checked] = await Promise.all([steps.check(), build()]);
  return [checked, await vitest("unit", "journeys")].every(Boolean);
}
const fine = only ? await steps[only]() : await everything();
for (const failure of failures) console.log(`\nFailed: ${failure}`);
process.exitCode = fine ? 0 : 1;
