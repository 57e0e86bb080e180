import { accessSync, constants, readFileSync, rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import { fetchUpdatePolicy, installerUrl, isBelowMinimum, type Policy, requiredUpdateText } from "./policy.ts";
import { type ListedFile, verifyDownloadedUpdate } from "./verify.ts";

/** An update as the feed describes it. */
type Release = { version?: unknown; files?: readonly ListedFile[]; sha512?: unknown; downloadedFile?: string };

/** The used part of the library that downloads and installs updates. */
export type UpdateClient = {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  allowDowngrade: boolean;
  verifyUpdateCodeSignature?: (publisherNames: string[], file: string) => Promise<string | null>;
  setFeedURL: (feed: { provider: "generic"; url: string }) => void;
  on(event: "error", listener: (error: Error) => void): unknown;
  on(event: "update-available" | "update-downloaded", listener: (release: Release) => void): unknown;
  checkForUpdates: () => Promise<{ downloadPromise?: Promise<unknown> | null } | null>;
  quitAndInstall: () => void;
};

type Question = {
  type: "info" | "warning";
  message: string;
  detail: string;
  buttons?: [string, string];
  /** Closes the question when it is aborted. */
  signal?: AbortSignal;
};

type Collaborators = {
  /**
   * Why this application doesn't update itself, or null for the installed, released one. "unsigned": on Windows, the update library would
   * install updates without a signature check.
   */
  kept: "separate" | "unpackaged" | "store" | "unsigned" | null;
  appName: string;
  version: string;
  appUrl: string;
  /** The server that the application was packaged for. The package contains its feed. */
  packagedFor: string;
  /** Domain name of the product's website. */
  site: string;
  /** Path of the application if it is a single file that an update replaces (AppImage), otherwise null. */
  program: string | null;
  getAutoUpdater: () => Promise<UpdateClient>;
  /** Shows a question and resolves with the index of the button. Escape counts as the second button. */
  ask: (question: Question) => Promise<number>;
  hasWindow: () => boolean;
  quit: () => void;
  /** Quits the application and runs `last` at the very end. Forgotten if the person cancels. */
  quitThen: (last: () => void) => void;
  /** Registers a synchronous function for the moment before the application ends. */
  onQuit: (last: () => void) => void;
  openExternal: (url: string) => Promise<unknown>;
  capture: (event: string, properties: Record<string, unknown>) => void;
  checkSignature: (publisherNames: string[], file: string) => Promise<string | null>;
};

const [DOWNLOAD, QUIT] = ["Download Installer", "Quit Velmo"] as const;

function canReplace(program: string): boolean {
  try {
    accessSync(program);
    accessSync(dirname(program), constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/** Updates the installed application, and blocks versions that the server no longer supports. */
export function createUpdater(collaborators: Collaborators) {
  const { kept, version, appUrl, ask, quit, capture } = collaborators;
  let wired: Promise<UpdateClient> | null = null;
  /** The version that is being downloaded or waits to be installed. */
  let offered: string | null = null;
  let waiting: { file: string | null; files: readonly ListedFile[] } | null = null;
  /** The server's policy, if this version is below its minimum. */
  let requiredPolicy: Policy | null = null;
  let updateDialogOpen = false;
  let requiring: AbortController | null = null;

  const refusalOf = (read: (file: string) => Uint8Array) =>
    waiting?.file ? verifyDownloadedUpdate({ file: waiting.file, files: waiting.files, readFile: read }) : null;

  /** Forgets the update. A person who must update is then asked to download the installer. */
  function withdraw() {
    waiting = null;
    if (offered !== null) requiring?.abort();
    offered = null;
  }

  function discard(refusal: string) {
    console.warn(`[velmo] update refused: ${refusal}`);
    try {
      // Otherwise the client would use the same file for the next download without checking it.
      if (waiting?.file) rmSync(waiting.file, { force: true });
    } catch (error) {
      console.warn("[velmo] could not remove the refused update:", error);
    }
    withdraw();
  }

  /** Checks the file again just before it runs: it may have been changed since the download. */
  function verifyAgain(): boolean {
    const refusal = refusalOf(readFileSync);
    if (refusal) discard(refusal);
    return !refusal;
  }

  async function install() {
    const client = await wireAutoUpdater();
    const { program } = collaborators;
    if (program && !canReplace(program)) {
      const detail = `Velmo can’t replace ${program}. Move it to a folder of your own and start it there, or download the new version from ${collaborators.site}.`;
      return void (await ask({ type: "warning", message: "The update was not installed.", detail }));
    }
    if (verifyAgain()) {
      // Install at the very end: a new version that starts earlier would find this instance running, and quit.
      return collaborators.quitThen(() => {
        if (!verifyAgain()) return;
        waiting = null;
        client.quitAndInstall();
      });
    }
    await ask({
      type: "warning",
      message: "The update was not installed.",
      detail: "Its file was changed after it was downloaded, so Velmo did not run it. Velmo downloads it again now.",
    });
    await look(client).catch((error) => console.warn("[velmo] checkForUpdates failed:", error));
  }

  async function look(client: UpdateClient) {
    const found = await client.checkForUpdates();
    // The client emits an `error` event for this, too.
    found?.downloadPromise?.catch(() => {});
  }

  function wireAutoUpdater(): Promise<UpdateClient> {
    wired ??= collaborators.getAutoUpdater().then((client) => {
      client.autoDownload = true;
      client.autoInstallOnAppQuit = true;
      client.allowDowngrade = false;
      if (process.platform === "win32" && client.verifyUpdateCodeSignature) {
        client.verifyUpdateCodeSignature = async (publisherNames, file) => {
          const refusal = await collaborators.checkSignature(publisherNames, file);
          if (refusal) console.warn(`[velmo] update refused: ${refusal}`);
          return refusal;
        };
      }
      if (appUrl !== collaborators.packagedFor) client.setFeedURL({ provider: "generic", url: `${appUrl}/downloads` });
      client.on("error", (error) => {
        console.warn("[velmo] auto-update error:", error);
        if (!waiting) withdraw();
      });
      client.on("update-available", (release) => {
        offered = typeof release.version === "string" ? release.version : offered;
        void enforceRequiredUpdate();
      });
      client.on("update-downloaded", (release) => void downloaded(release));
      // Registered before the client's own quit handler, so that it runs first. Only a verified file may be installed.
      collaborators.onQuit(() => {
        client.autoInstallOnAppQuit = waiting !== null && verifyAgain();
      });
      return client;
    });
    return wired;
  }

  async function downloaded(release: Release) {
    const { files = [], sha512, downloadedFile: file = null } = release;
    const listed = files.some((entry) => entry.sha512) ? files : [{ sha512 }];
    const bytes = file && (await readFile(file).catch((error: Error) => error));
    waiting = { file, files: listed };
    const refusal = refusalOf(() => {
      if (bytes instanceof Error) throw bytes;
      return bytes as Uint8Array;
    });
    if (refusal) return discard(refusal);
    if (typeof release.version === "string") offered = release.version;
    capture("desktop_update_downloaded", { version: offered });
    if (requiring && meetsMinimum()) await install();
    else await promptRestartToUpdate();
  }

  async function promptRestartToUpdate() {
    if (requiredPolicy) return enforceRequiredUpdate();
    if (updateDialogOpen || !collaborators.hasWindow()) return;
    updateDialogOpen = true;
    const what = offered ? `Version ${offered}` : "A new version";
    const answer = await ask({
      type: "info",
      message: "Update ready to install.",
      detail: `${what} downloaded. Restart to apply it, or keep working — it installs when you quit.`,
      buttons: ["Restart Now", "Later"],
    }).finally(() => {
      updateDialogOpen = false;
    });
    if (answer === 0) await install();
  }

  /** Whether an update is available that the server supports. */
  const meetsMinimum = () => offered !== null && !isBelowMinimum(offered, requiredPolicy);

  async function checkUpdatePolicy() {
    const policy = await fetchUpdatePolicy(appUrl);
    if (isBelowMinimum(version, policy)) requiredPolicy = policy;
  }

  /** Blocks the application until the person updates or quits. Starts again if the update is withdrawn in the meantime. */
  async function enforceRequiredUpdate() {
    if (!requiredPolicy || requiring) return;
    capture("desktop_update_required", { version, minimum: requiredPolicy.minimumVersion });
    try {
      do {
        requiring = new AbortController();
        await requireUpdate(requiredPolicy, requiring.signal);
      } while (requiring.signal.aborted);
    } finally {
      requiring = null;
    }
  }

  async function requireUpdate(policy: Policy, signal: AbortSignal) {
    const isOffered = meetsMinimum();
    const isReady = isOffered && waiting !== null;
    const text = requiredUpdateText({ currentVersion: version, policy, downloadedVersion: isReady ? offered : null });
    const first = isReady ? "Restart to Update" : isOffered ? "Update Now" : DOWNLOAD;
    const answer = await ask({ type: "warning", ...text, buttons: [first, QUIT], signal });
    if (signal.aborted) return;
    if (answer !== 0) return quit();
    if (!isOffered) return downloadInstaller();
    if (waiting) return install();
    const next = await ask({
      type: "info",
      message: "Downloading the update…",
      detail: `Velmo restarts into the new version as soon as the download finishes. If it does not, download the installer from ${collaborators.site} and run it.`,
      buttons: [DOWNLOAD, QUIT],
      signal,
    });
    if (signal.aborted) return;
    if (next === 0) await downloadInstaller();
    else quit();
  }

  async function downloadInstaller() {
    await collaborators.openExternal(installerUrl(appUrl, process.platform));
    quit();
  }

  /** Explains why this build doesn't update itself, after the person asked for updates. */
  async function explain() {
    if (!collaborators.hasWindow()) return;
    if (kept === "separate") {
      await ask({
        type: "info",
        message: `This is ${collaborators.appName}, not the released Velmo.`,
        detail: `Version ${version}. It does not update itself: install a newer build to update. Your normal Velmo app, if installed, is separate and updates as usual.`,
      });
    } else if (kept === "unpackaged") {
      await ask({
        type: "info",
        message: "Updates are only available in the installed app.",
        detail: "This one runs from its source. Make a packaged build to try updating.",
      });
    } else if (kept === "unsigned") {
      await ask({
        type: "info",
        message: "This copy of Velmo can’t update itself.",
        detail: `It isn’t signed, so Velmo can’t check who made an update. Download new versions from ${collaborators.site}.`,
      });
    }
  }

  return {
    async checkForUpdate({ userInitiated }: { userInitiated: boolean }) {
      if (kept && userInitiated) await explain();
      if (kept && kept !== "unsigned") return;
      const policy = checkUpdatePolicy();
      try {
        const client = kept ? null : await wireAutoUpdater();
        if (client && !waiting) await look(client);
        else if (client && userInitiated) await promptRestartToUpdate();
      } catch (error) {
        console.warn("[velmo] checkForUpdates failed:", error);
      }
      await policy;
      // Only now is it known whether there is an update, or whether the person must download the installer.
      void enforceRequiredUpdate();
    },
  };
}
