import { readdirSync } from "node:fs";
import { join, relative } from "node:path";
import { systemName } from "../../common/system-name.ts";
import { dependenciesOf, readManifest, scriptsOf } from "../../local-work/project/packages.ts";
import { moveTo, sizeOf } from "../artifacts.ts";
import { BuildFailure, type BuildWork, type KindOfBuild, type PreparedBuild } from "../build-context.ts";
import { installStep, scriptStep } from "../package-steps.ts";
import type { BuildArtifact, RecipeStep } from "../types.ts";
import { builderSettingsText, readBuilderSettings } from "./builder-settings.ts";
import { type DesktopProblem, desktopAppProblems } from "./package-checks.ts";
import { openPackedApp, packedPaths } from "./packed-app.ts";

/** Used for projects that don't depend on `electron-builder`. */
const BUILDER = "electron-builder@26.15.3";
const PAGE_SCRIPTS = ["build", "build:renderer", "build:web", "build:ui", "build:vite"];
/** Scripts that package or start the app instead of building its pages. */
const PACKAGES_OR_LAUNCHES = /electron-(?:builder|forge|packager)\b|(?:^|[\s;&|(])electron(?:\s|$)/;

type Signing = {
  /** Finds a certificate in the project's `electron-builder` settings. */
  certificate: RegExp;
  /** Environment variables that name a certificate. */
  variables: string[];
  /** Option for packages without a certificate. */
  otherwise?: string;
  /** Warning that other computers show if the package has no certificate. */
  warning: string;
};
/** Code signing by operating system. Linux has none. */
const SIGNING: Partial<Record<NodeJS.Platform, Signing>> = {
  win32: {
    certificate: /\b(?:certificate(?:File|SubjectName|Sha1)|azureSignOptions)\b/,
    variables: ["CSC_LINK", "WIN_CSC_LINK"],
    warning:
      "On other computers, Windows warns of an unknown publisher, because the app isn’t signed with a certificate. There, choose “More info”, then “Run anyway”.",
  },
  darwin: {
    certificate: /\bidentity["']?\s*[:=](?!\s*null\b)/,
    variables: ["CSC_NAME"],
    // Ad-hoc signature. Without any, other Macs say that the app is damaged, and offer no way to open it.
    otherwise: "-c.mac.identity=-",
    warning:
      "Other Macs block the app at first, because it isn’t signed with a certificate from Apple. There, choose “Open Anyway” in System Settings, under Privacy & Security.",
  },
};

/** Returns how to sign on this system if neither the project nor the environment names a certificate. Otherwise null. */
function signingWithoutCertificate(dir: string): Signing | null {
  const signing = SIGNING[process.platform];
  if (!signing || signing.variables.some((name) => process.env[name])) return null;
  return signing.certificate.test(builderSettingsText(dir)) ? null : signing;
}

/** Packages are built only for the current operating system. */
const FLAGS: Partial<Record<NodeJS.Platform, string>> = { win32: "--win", darwin: "--mac" };

/** Files that the person can install or share, among all output files of the packager. */
const SHIPPABLE = /\.(?:dmg|zip|pkg|exe|msi|appx|msix|AppImage|deb|rpm|snap|tar\.gz|apk|aab)$/i;

/** A page in the app's package. The group is its path relative to the app's `package.json`. */
const PACKED_PAGE = /\/resources\/app(?:\.asar)?\/((?!node_modules\/).*\.html)$/i;
const MAY_NEED_SERVER = "Look at its window once: it may load its page from a server that runs only while you develop.";
const MAY_BE_EMPTY = "Look at its window once: it may stay empty, or show another page than the app’s own.";

export const desktopBuild: KindOfBuild = {
  hint: "A desktop build needs an Electron app (electron in package.json) in this folder.",
  reason: (appName) => `To package ${appName} as a desktop app.`,
  spaceNeeded: () => 3e9,
  plan: (dir) => ({
    what: `a desktop app for ${systemName(process.platform)}`,
    steps: [
      ...electronSteps(dir, "").map(({ name }) => name),
      "Check that the app will show its own page",
      "Put it into dist/desktop",
    ],
  }),
  prepare,
};

/** Returns the script that builds the app's web pages. `electron-builder` only copies files, it doesn't compile them. */
function webBuildScript(dir: string): string | undefined {
  const scripts = scriptsOf(readManifest(dir));
  return PAGE_SCRIPTS.find((name) => {
    const line = Object.hasOwn(scripts, name) ? scripts[name] : null;
    return typeof line === "string" && line.trim() && !PACKAGES_OR_LAUNCHES.test(line);
  });
}

function electronSteps(dir: string, output: string): RecipeStep[] {
  const script = webBuildScript(dir);
  const { otherwise } = signingWithoutCertificate(dir) ?? {};
  const hasBuilder = Object.hasOwn(dependenciesOf(readManifest(dir)), "electron-builder");
  return [
    ...installStep(dir),
    ...(script ? [scriptStep(dir, `Build the app's pages (${script} script)`, script)] : []),
    {
      name: "Package the desktop app (electron-builder)",
      command: "npx",
      args: [
        ...(hasBuilder ? ["electron-builder"] : ["--yes", BUILDER]),
        FLAGS[process.platform] ?? "--linux",
        "--publish",
        "never",
        `-c.directories.output=${output}`,
        ...(otherwise ? [otherwise] : []),
      ],
      cwd: dir,
      // Without this, `electron-builder` signs with any identity in the person's keychain.
      env: { CSC_IDENTITY_AUTO_DISCOVERY: "false" },
    },
  ];
}

async function prepare({ dir, env, scratch, begin, warn }: BuildWork): Promise<PreparedBuild> {
  if (Object.hasOwn(scriptsOf(readManifest(dir)), "build") && !webBuildScript(dir)) {
    warn(
      "package.json's build script packages or starts the app, so it was not run. If the app has pages to build, put only that into a script named build:web.",
    );
  }
  // Outside the project: otherwise each package would include the earlier ones.
  const output = join(scratch, "desktop");
  const target = join(dir, "dist/desktop");
  return {
    recipe: { steps: electronSteps(dir, output) },
    env,
    signingEnv: {},
    secrets: [],
    packedFolders: ["dist", ...readBuilderSettings(dir).output],
    async collect() {
      begin("checking the desktop app");
      const packed = packedPaths(output);
      const key = packed.find((path) => /(?:^|\/)\.velmo\/keys\/./i.test(path));
      if (key) {
        throw new BuildFailure({
          category: "build",
          summary: `The packaged app held the key that signs an Android app (${key}) for everybody to take, so it was deleted. Add "!**/.velmo/**" to electron-builder's "files" and build again.`,
          forPerson:
            "The packaged app held the key that signs your Android app, for everybody to take, so it was deleted. Ask the agent to leave the key out of it, then try again.",
        });
      }
      const doubts = checkApp(dir, output, packed);
      if (doubts.length) {
        const reasons = doubts.map(({ problem, fix }) => `${problem}; to change that, ${fix}`);
        warn(doubts.some(({ isServer }) => isServer) ? MAY_NEED_SERVER : MAY_BE_EMPTY, reasons);
      }
      const { warning } = signingWithoutCertificate(dir) ?? {};
      if (warning) warn(warning);
      const made = readdirSync(output).filter((name) => !/^\.|^builder-.*\.ya?ml$/.test(name));
      for (const name of made) await moveTo(join(target, name), join(output, name));
      const shippable = made.filter((name) => SHIPPABLE.test(name));
      const artifacts = (shippable.length ? shippable : made).map((name): BuildArtifact => {
        const file = join(target, name);
        return { kind: "desktop", file, bytes: sizeOf(file) };
      });
      return { artifacts, checks: [{ ok: true, what: `desktop: ${relative(dir, target)}` }], isSound: true };
    },
  };
}

/** Returns possible problems of a packaged app. Throws a `BuildFailure` for certain ones. */
function checkApp(dir: string, output: string, packed: readonly string[]): DesktopProblem[] {
  const app = openPackedApp(output);
  const pages = packed.flatMap((path) => PACKED_PAGE.exec(path)?.[1] ?? []);
  const found = app ? desktopAppProblems(dir, app, pages) : [];
  const problems = found.filter(({ isProven }) => isProven);
  if (!problems.length) return found;
  throw new BuildFailure({
    category: "build",
    summary: `The packaged app would not show its own page, so it was deleted: ${problems.map(({ problem }) => problem).join("; ")}. Fix the project and build again.`,
    forPerson:
      "The app would open with an empty window or another app’s page, so it was deleted. Ask the agent to repair it, then try again.",
    excerpt: found.map(({ problem, fix }) => `${problem}\n  fix: ${fix}`).join("\n"),
  });
}
