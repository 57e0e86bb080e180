/*
 * Answers the studio page's requests to build a project folder, follow the build, and save, show
 * or install what it made. Most requests go through `answerFor`, which finds the build of the
 * folder, and then through `answer`, which turns exceptions into a refusal. A file that the page
 * names is used only if it matches an artifact recorded in that build. Files saved through a
 * dialog are added to `savedFiles`.
 */
import { createReadStream, existsSync, statSync } from "node:fs";
import { basename, extname, join } from "node:path";
import { type BaseWindow, dialog, shell } from "electron";
import type { AnswerOf, PayloadOf, RequestChannel } from "../bridge/channels.ts";
import type { BuildArtifact, SavedBackup } from "../bridge/records.ts";
import { isBuildKind } from "../builds/kinds.ts";
import type { ProjectBuild } from "../builds/project-build.ts";
import { keyPaths } from "../builds/signing/key-files.ts";
import { detectBuildTargets } from "../builds/targets.ts";
import { replaceFile } from "../common/atomic-write.ts";
import { isPlainAbsoluteFolder, sameFolder } from "../common/folders.ts";
import { refuse } from "../common/refuse.ts";
import { savedFiles } from "../exports/revealable-files.ts";
import { describeWriteError } from "../exports/write-export.ts";
import type { Bridge, StudioMessage } from "./bridge.ts";
import { watchPageLifetime } from "./page-lifetime.ts";
import type { ShellServices } from "./services.ts";

const noFolder = refuse("That folder is not open in Velmo.");
const noArtifact = refuse("That file is not one this build made, or it is gone.");
const done = { ok: true } as const;
/** A signing key exists only after the first Android build. */
const capabilitiesIn = (dir: string) => ({ exportKey: existsSync(keyPaths(dir).file) });

type BuildChannel = Extract<RequestChannel, `build:${string}`>;

/** Handlers for the build of a folder. Only the studio may call them, never a page that an agent made. */
export function registerBuildIpc({ handleFromStudio }: Bridge, { codeWorkspace: workspace, builds, signing }: ShellServices) {
  // Registers a handler whose errors go to the log, while the page gets a general message without
  // details.
  function answer<Channel extends BuildChannel>(
    channel: Channel,
    work: (payload: PayloadOf<Channel>, message: StudioMessage) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>,
  ) {
    async function handler(message: StudioMessage, payload: PayloadOf<Channel>) {
      try {
        // The `await` is needed: without it, a rejected promise would leave the function without
        // passing through the `catch`.
        return await work(payload, message);
      } catch (error) {
        console.error(`[velmo] ${channel} failed:`, error);
        return refuse("Something went wrong. Try again.") as AnswerOf<Channel>;
      }
    }
    handleFromStudio(channel, handler, refuse("Not allowed.") as AnswerOf<Channel>);
  }

  /** Returns the build of a folder that the person may use, otherwise null. */
  function buildOf(folder: unknown, window: BaseWindow): ProjectBuild | null {
    // A null or missing folder means the folder of the window.
    const dir = folder ?? workspace.folderFor(window);
    // The check of the path's form comes first, so the two lookups get only plain absolute paths.
    // Either one is enough: the person opened the folder, or the builds already know it.
    const isOpen = isPlainAbsoluteFolder(dir) && (workspace.isAllowedDirectory(dir) || builds.isKnown(dir));
    // For a deleted folder, `statSync` returns undefined here instead of throwing, so the page
    // gets the `noFolder` answer and not the general error.
    return isOpen && statSync(dir, { throwIfNoEntry: false })?.isDirectory() ? builds.buildFor(dir) : null;
  }

  /** Handles requests about the build of the folder that the page names. */
  function answerFor<Channel extends Exclude<BuildChannel, "build:settings" | "build:qr-stop">>(
    channel: Channel,
    work: (
      build: ProjectBuild,
      payload: PayloadOf<Channel>,
      message: StudioMessage,
    ) => AnswerOf<Channel> | Promise<AnswerOf<Channel>>,
  ) {
    answer(channel, (payload, message) => {
      const build = buildOf((payload as { folder?: unknown }).folder, message.window);
      return build ? work(build, payload, message) : (noFolder as AnswerOf<Channel>);
    });
  }

  answerFor("build:targets", ({ dir }) => {
    // A folder with targets of its own is also where the signing key is looked for. Without any,
    // the latest build inside it decides, if there is one. `targets` stays empty then.
    const targets = detectBuildTargets(dir);
    // An agent may create its project in a subfolder.
    const project = targets.length ? dir : (builds.latestIn(dir)?.dir ?? dir);
    return { ...done, targets, capabilities: capabilitiesIn(project) };
  });

  answerFor("build:start", (build, { kind, clean }) => {
    if (!isBuildKind(kind)) return refuse("Unknown kind of build.");
    // Read before the start, which may change the status. If a build is already running, the
    // requested kind is ignored and the page gets the snapshot of the running build.
    const already = build.state.status === "building";
    // Not awaited, so the page gets its answer while the build runs, and can follow it with
    // `build:status`. Only a real `true` asks for a clean build.
    if (!already) void build.start({ kind, clean: clean === true });
    return { ...done, already, snapshot: build.snapshot() };
  });

  answerFor("build:stop", (build) => {
    // The answer doesn't wait for the build to end.
    void build.stop();
    return done;
  });

  // Unlike `build:targets`, this prefers the latest build inside the folder even if the folder has
  // targets of its own.
  answerFor("build:status", (own) => {
    // An agent may create its project in a subfolder.
    const build = builds.latestIn(own.dir) ?? own;
    return { ...done, snapshot: { ...build.snapshot(), logs: builds.linesOf(build) }, capabilities: capabilitiesIn(build.dir) };
  });

  answerFor("build:save-artifact", (build, { file }, { window }) => {
    const artifact = artifactOf(build, file);
    // A web build of a game is a folder, which can't be saved as a file.
    return artifact && artifact.bytes !== null ? saveCopy(artifact.file, window) : noArtifact;
  });

  answerFor("build:open-folder", async (build, { file }) => {
    // Only an explicit null opens the folder. If `file` is missing, it is undefined, matches no
    // artifact and is refused.
    if (file === null) {
      const dist = join(build.dir, "dist");
      // `openPath` doesn't reject on failure. It resolves to an error text, which is empty on
      // success.
      const problem = await shell.openPath(existsSync(dist) ? dist : build.dir);
      return problem ? refuse(problem) : done;
    }
    const artifact = artifactOf(build, file);
    if (!artifact) return noArtifact;
    shell.showItemInFolder(artifact.file);
    return done;
  });

  /** Id of the page that shows the install link. */
  let shower: number | null = null;
  // Stops the install link when the page that last started it goes away. The id check protects a
  // newer link: if page 3 starts one and then page 5 does, the end of page 3 changes nothing.
  const watch = watchPageLifetime((page) => {
    if (page === shower) builds.phoneInstall.stop();
  });
  answerFor("build:qr-start", (build, { file }, { sender }) => {
    const artifact = artifactOf(build, file);
    // Also refuses a path that matches no artifact, since `artifact` is undefined then.
    if (artifact?.kind !== "apk") return refuse("There is no APK from this build to install.");
    watch(sender);
    shower = sender.id;
    return builds.phoneInstall.start(artifact.file);
  });

  // Uses `answer`, because the link can be stopped without naming a folder.
  answer("build:qr-stop", () => {
    builds.phoneInstall.stop();
    return done;
  });

  // Both reads and writes: without a boolean, nothing is stored and the page gets the current
  // setting. A setting that was never stored is returned as false.
  answer("build:settings", ({ autoBuildApk }) => {
    if (typeof autoBuildApk === "boolean") workspace.store.setSetting("autoBuildApk", autoBuildApk);
    return { ...done, settings: { autoBuildApk: workspace.store.settings.autoBuildApk === true } };
  });

  answerFor("build:export-key", async ({ dir }, _payload, { window }) => {
    const saved = await signing.exportKeyInteractive(dir, { window });
    if (saved.ok) savedFiles.add(saved.path);
    return saved;
  });
}

/** Returns the existing file or folder that this folder's builds made, if the path matches one. */
const artifactOf = ({ made }: ProjectBuild, file: unknown): BuildArtifact | undefined =>
  [...made.values()].find((artifact) => typeof file === "string" && sameFolder(artifact.file, file) && existsSync(artifact.file));

/**
 * Asks where to save a copy of an artifact and writes it there. Canceling is reported separately
 * from a failure, without an error message.
 */
async function saveCopy(file: string, window: BaseWindow): Promise<SavedBackup> {
  // The dialog wants extensions without the dot: `app-release.aab` gives `aab`.
  const extension = extname(file).slice(1);
  const { canceled, filePath } = await dialog.showSaveDialog(window, {
    defaultPath: basename(file),
    filters: [{ name: extension === "aab" ? "Android App Bundle" : "Android app", extensions: [extension] }],
    properties: ["createDirectory", "showOverwriteConfirmation"],
  });
  if (canceled || !filePath) return { ok: false, canceled: true };
  try {
    await replaceFile(filePath, createReadStream(file), { mode: 0o644 });
    // Comes after the write, so a failed copy is never added.
    savedFiles.add(filePath);
    return { ok: true, path: filePath };
  } catch (error) {
    return refuse(describeWriteError(error, filePath));
  }
}
