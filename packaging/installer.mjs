// @ts-check
/** The configuration of `electron-builder`, and a check of what a finished package lacks. */
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { fileURLToPath } from "node:url";

const CATALOG = fileURLToPath(new URL("../app/builds/toolchains/catalog.json", import.meta.url));

/** macOS entitlements of the application: running its scripts and libraries, and using the microphone for dictation. */
const ENTITLEMENTS = fileURLToPath(new URL("entitlements.plist", import.meta.url));

/**
 * @typedef {object} Package
 * @property {"mac" | "win"} target
 * @property {string} flavor
 * @property {string} out folder of the collected files and the result
 * @property {boolean} isUniversal whether it runs on both Mac architectures
 * @property {boolean} hasInstaller whether this computer can build an installer
 * @property {string} appId
 * @property {string} title
 * @property {string} server URL of the production server
 * @property {string} [electron] folder or archive with Electron's program, instead of a download
 * @property {string} electronVersion
 * @property {string} icon
 */

/** @param {Package} about */
export function builderSettings({ target, flavor, out, hasInstaller, appId, title, server, electron, electronVersion, icon }) {
  const isTest = flavor === "test";
  return {
    // The id of the installed application on macOS and Windows. A release with another id would be installed next to the old one.
    appId,
    productName: title,
    electronVersion,
    ...(electron && { electronDist: electron }),
    directories: { output: `${out}/made`, buildResources: `${out}/none` },
    icon,
    asar: true,
    // Native modules use Node-API, so they need no rebuild and no compiler.
    npmRebuild: false,
    extraResources: [
      { from: `${out}/engine/\${arch}`, to: "bin" },
      // If the folder itself were the source, its `node_modules` would be left out.
      ...(isTest ? [{ from: `${out}/resources`, to: ".", filter: ["local-server/**"] }] : []),
    ],
    // Updates are downloaded as differences between two releases, so each release needs a file name of its own.
    artifactName: `${title.replaceAll(" ", "-")}-\${version}-\${os}-\${arch}.\${ext}`,
    publish: flavor === "normal" ? { provider: "generic", url: `${server}/downloads` } : null,
    // Environment variables must not turn the installed application into another program.
    electronFuses: {
      // The test flavour's server runs as Node. On Windows, so does the program that closes terminals.
      runAsNode: isTest || target === "win",
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      enableEmbeddedAsarIntegrityValidation: true,
      onlyLoadAppFromAsar: true,
    },
    mac: {
      target: hasInstaller ? ["dmg", "zip"] : ["dir"],
      category: "public.app-category.productivity",
      x64ArchFiles: "**/node-pty-darwin-*/**",
      entitlements: ENTITLEMENTS,
      entitlementsInherit: ENTITLEMENTS,
      extendInfo: { NSMicrophoneUsageDescription: "Velmo writes down what you say, once you press the microphone." },
      // The engine keeps its vendor's signature.
      signIgnore: ["/Resources/bin/opencode$"],
      ...(flavor === "normal" && { protocols: [{ name: "Velmo", schemes: ["velmo"] }] }),
    },
    win: {
      target: hasInstaller ? ["nsis"] : ["dir"],
      signExts: ["!opencode.exe"],
      signtoolOptions: { signingHashAlgorithms: ["sha256"] },
    },
  };
}

/** Returns the file names of the archives without a digest in the toolchain catalog. */
function archivesWithoutDigest() {
  const { toolchains } = JSON.parse(readFileSync(CATALOG, "utf8"));
  /** @type {import("../app/builds/toolchains/catalog.ts").Download[]} */
  const downloads = Object.values(toolchains).flatMap((toolchain) => Object.values(toolchain.downloads));
  const archives = downloads.flatMap((download) => [download, ...(download.extras ?? [])]);
  const names = archives.filter(({ sha256, sha512, sha1 }) => !(sha256 ?? sha512 ?? sha1)).map(({ url }) => basename(url));
  return [...new Set(names)];
}

/** Whether the server provides the list of downloads for the agent's phone, which only Macs support. */
async function hasPhoneDownloads(/** @type {string} */ server) {
  try {
    const response = await fetch(`${server}/downloads/mobile-runtime.json`, { signal: AbortSignal.timeout(10_000) });
    // A server may return a page in place of a missing file.
    return response.ok && typeof (await response.json()) === "object";
  } catch {
    return false;
  }
}

/**
 * Returns a sentence for everything that a release needs and this package lacks, with the setting that adds it.
 * @param {Pick<Package, "target" | "flavor" | "hasInstaller" | "isUniversal" | "server">} about
 * @param {NodeJS.ProcessEnv} env
 */
export async function whatIsMissing({ target, flavor, hasInstaller, isUniversal, server }, env) {
  const unknown = archivesWithoutDigest();
  const isMac = target === "mac";
  const has = (/** @type {string[]} */ ...names) => names.every((name) => env[name]);
  const isSigned = isMac ? has("CSC_LINK") || has("CSC_NAME") : has("WIN_CSC_LINK") || has("CSC_LINK");
  const hasServer = !/\.example$/.test(server);
  const isForServer = /normal|preview/.test(flavor);
  const rows = /** @type {[boolean, string][]} */ ([
    [!hasInstaller && isMac, "There is no .dmg: run this command on a Mac."],
    [!hasInstaller && !isMac, "There is no installer: run this command on Windows."],
    [hasInstaller && isMac && !isUniversal && flavor === "normal", "It runs on one kind of Mac: leave out --arch for both."],
    [!isSigned && isMac, "It isn’t signed, so macOS won’t open it elsewhere: set CSC_LINK and CSC_KEY_PASSWORD."],
    [
      !isSigned && !isMac,
      "It isn’t signed, so Windows warns of it and it takes no updates: set WIN_CSC_LINK and WIN_CSC_KEY_PASSWORD.",
    ],
    [
      isMac && !has("APPLE_API_KEY", "APPLE_API_KEY_ID", "APPLE_API_ISSUER"),
      "Apple hasn’t checked it: set APPLE_API_KEY, APPLE_API_KEY_ID and APPLE_API_ISSUER.",
    ],
    [
      flavor !== "test" && !has("VITE_PASSWORD_SALT"),
      "Nobody can sign in with a password: set VITE_PASSWORD_SALT to the server’s own.",
    ],
    [flavor !== "test" && !has("VELMO_GITHUB_CLIENT_ID"), "Nobody can sign in to GitHub: set VELMO_GITHUB_CLIENT_ID."],
    [!hasServer && isForServer, "It has no real server: set PRODUCTION_SERVER in app/flavor.ts."],
    [
      isMac && hasServer && isForServer && !(await hasPhoneDownloads(server)),
      "Nobody can set up the agent’s phone: put /downloads/mobile-runtime.json on the server (docs/releasing.md has its fields).",
    ],
    [
      unknown.length > 0,
      `The agent can’t install ${unknown.join(", ")}: run node scripts/fill-toolchains.mjs, which adds the digests.`,
    ],
  ]);
  return rows.filter(([isSo]) => isSo).map(([, sentence]) => sentence);
}
