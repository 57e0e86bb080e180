// @ts-check
/**
 * `npm test`: installs what is missing, then runs type checks, lint, the unit tests and one journey for each main feature. `npm run
 * test:all` runs every test. `check`, `unit`, `integration` and `journeys` run one kind of test, optionally only some files.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join, relative } from "node:path";
import { installPackages, installPrograms } from "./setup.mjs";

installPackages();
const { build, root } = await import("./build.mjs");
const bin = (/** @type {string} */ name) => join(root, "node_modules/.bin", name);

/** Errors, printed again at the end, because the output of the journeys is long. @type {string[]} */
const failures = [];

/** Maximum number of failed files that are retried. If more fail, the cause is a fault and not a busy machine. */
const MAX_RETRIED = 24;

/** The journeys that `npm test` runs. */
const MAIN_JOURNEYS = [
  "tests/studio/main-flow.journey.ts",
  "tests/application/first-hour.journey.ts",
  "tests/tasks/local-task.journey.ts",
  "tests/cloud/cloud-workspace.journey.ts",
  "tests/servers/connecting.journey.ts",
  "tests/browser/shared-browser.journey.ts",
];

/**
 * Runs a command and resolves with whether it succeeded. Unless `isLive` is set, its output is printed at the end, and only after a
 * failure.
 */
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

// The main process is checked against both hosts, so that a call which one of them lacks doesn't compile.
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
  "scripts and packaging": "scripts/tsconfig.json",
};

async function check() {
  const types = Object.entries(PROJECTS).map(([name, file]) => {
    // Type checks reuse their last result.
    const cache = join(root, "node_modules/.cache/types", `${file.replaceAll("/", "-")}.tsbuildinfo`);
    return run(`types: ${name}`, bin("tsc"), ["-p", file, "--incremental", "--tsBuildInfoFile", cache]);
  });
  const others = [
    run("lint", bin("biome"), ["check", "--error-on-warnings"]),
    run("nothing unused", bin("knip"), ["--no-config-hints"]),
    run("nothing that only tests use", bin("knip"), ["--no-config-hints", "--production"]),
    run("import rules", process.execPath, [join(root, "scripts/check-layers.mjs")]),
  ];
  return (await Promise.all([...types, ...others])).every(Boolean);
}

/**
 * Runs test projects, or only `files` of them. Failed files are retried twice, each time with fewer workers: on a busy machine a test may
 * time out, while a real fault fails again.
 */
async function vitest(/** @type {string[]} */ projects, /** @type {string[]} */ files = [], retries = 2) {
  const named = projects.flatMap((project) => ["--project", project]);
  const label = projects.join(" and ");
  const attempt = (/** @type {string[]} */ chosen) => run(label, bin("vitest"), ["run", ...named, ...chosen], true);

  const folder = mkdtempSync(join(tmpdir(), "velmo-tests-"));
  process.env.FAILED_TEST_FILES = join(folder, "failed");
  try {
    // The file stays empty if the run crashes.
    writeFileSync(process.env.FAILED_TEST_FILES, "");
    let fine = await attempt(files);
    for (let tries = 1; !fine && tries <= retries; tries++) {
      const failed = readFileSync(process.env.FAILED_TEST_FILES, "utf8").split("\n");
      if (failed.length > MAX_RETRIED || !failed.every((file) => file.startsWith(root))) break;
      const before = failures.pop();
      // Vitest ignores `--maxWorkers` where a project sets its own.
      process.env.VITEST_MAX_WORKERS = `${Math.ceil(availableParallelism() / (4 * tries))}`;
      fine = await attempt(failed);
      if (fine)
        console.log(`\nPassed only at a later try:\n  ${failed.map((file) => relative(root, file)).join("\n  ")}\n\n${before}`);
    }
    return fine;
  } finally {
    delete process.env.VITEST_MAX_WORKERS;
    rmSync(folder, { recursive: true, force: true });
  }
}

/** The Debian packages that each kind of test needs. @satisfies {Record<string, Parameters<typeof installPrograms>[0]>} */
const PROGRAMS = {
  unit: ["git", "lsof", "openssl"],
  // Text has the same width in these fonts as on most computers.
  mainJourneys: ["chromium", "openssh-server", "git", "fonts-liberation"],
  integration: [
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
    "fonts-liberation",
    "poppler-utils",
    "unzip",
    "python3",
  ],
};
const install = (/** @type {(keyof typeof PROGRAMS)[]} */ ...kinds) =>
  process.platform === "linux" && installPrograms([...new Set(kinds.flatMap((kind) => PROGRAMS[kind]))]);

/** Files given as arguments aren't retried, except on the build machine. */
const namedFiles = process.argv.slice(3);
const retries = namedFiles.length && !process.env.CI ? 0 : 2;

/** @type {Record<string, () => Promise<boolean>>} */
const commands = {
  main: async () => {
    install("unit", "mainJourneys");
    const [checked] = await Promise.all([check(), build()]);
    const units = await vitest(["unit"]);
    return (await vitest(["journeys"], MAIN_JOURNEYS)) && units && checked;
  },
  all: async () => {
    install("unit", "integration", "journeys");
    const [checked] = await Promise.all([check(), build()]);
    return (await vitest(["unit", "integration", "journeys"])) && checked;
  },
  check,
  unit: () => {
    install("unit");
    return vitest(["unit"], namedFiles, retries);
  },
  integration: () => {
    install("integration");
    return vitest(["integration"], namedFiles, retries);
  },
  journeys: async () => {
    install("journeys");
    await build();
    return vitest(["journeys"], namedFiles, retries);
  },
};

const command = process.argv[2] ?? "main";
if (!Object.hasOwn(commands, command)) {
  console.error(`There is no "${command}": name one of ${Object.keys(commands).join(", ")}.`);
  process.exit(2);
}
const fine = await commands[command]?.();
for (const failure of failures) console.log(`\nFailed: ${failure}`);
process.exitCode = fine ? 0 : 1;
