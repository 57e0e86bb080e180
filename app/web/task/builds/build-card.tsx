/*
 * Renders one build of the transcript, and the actions that its state allows. `BuildRunCard` finds
 * its run in the shared build view by start time, then shows either live progress or the result.
 * Logs, toolchain progress and the pending flag come from that shared view, while the cards keep
 * only local state such as what is expanded or being saved. Starting and stopping go through the
 * `FolderBuild`, and file actions through its bridge.
 */
import { memo, useId, useState } from "react";
import type { BuildArtifact, BuildSnapshot, SavedBackup, ToolchainProgress } from "../../../bridge/records.ts";
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { showInFolderAction } from "../../foundation/file-transfers.ts";
import { useNow } from "../../foundation/use-now.ts";
import {
  addToast,
  Button,
  Check,
  CircleAlert,
  CircleCheck,
  Copy,
  Download,
  FolderOpen,
  Progress,
  RefreshCw,
  ScrollArea,
  Smartphone,
  Spinner,
  TriangleAlert,
  X,
} from "../../ui/index.ts";
import { showError } from "../show-error.ts";
import {
  autoBuildLine,
  buildingTitle,
  buildPhaseLabel,
  failedTitle,
  formatBuildClock,
  formatBuildSize,
  readyTitle,
} from "./build-labels.ts";
import { type FolderBuild, useBuildHere, useBuildView } from "./folder-build.ts";
import { QrInstallCard } from "./qr-install-card.tsx";

const COLLAPSED_LOG_LINES = 5;

type CardProps = {
  /**
   * Identifies the run: it must equal the `startedAt` of an item in `runs`, or the card stays
   * empty.
   */
  startedAt: number;
  /** Opens the Preview in phone size. */
  showPhoneSize: () => void;
};

/** Card of one build in the transcript: progress while the build runs, then its result. */
export const BuildRunCard = memo(function BuildRunCard({ startedAt, showPhoneSize }: CardProps) {
  const build = useBuildHere();
  // Undefined if the view has no run with this start time, for which the card renders nothing.
  const run = useBuildView(build, ({ runs }) => runs.find((item) => item.startedAt === startedAt));
  // The snapshot describes the newest build, so a run is the latest as long as both have the same
  // start time. This decides whether progress is shown and whether the result offers a rebuild.
  const isLatest = useBuildView(build, ({ snapshot }) => snapshot?.startedAt === startedAt);
  if (!build || !run) return null;
  if (run.status !== "building")
    return <BuildResultCard run={run} build={build} isLatest={isLatest === true} showPhoneSize={showPhoneSize} />;
  // An older run that is still marked as building renders nothing: the logs and the stop button
  // below belong to the current build, not to that run.
  return isLatest && <BuildProgressCard run={run} build={build} />;
});

function BuildProgressCard({ run, build }: { run: BuildSnapshot; build: FolderBuild }) {
  // The clock shows the difference between this value and the start of the run. A run without a
  // start time falls back to `now`, so its clock stays at zero.
  const now = useNow(1_000);
  // Read from the view and not from `run`, so this is the output of the current build. The
  // fallback lets the card render before there is output.
  const logs = useBuildView(build, (view) => view.logs) ?? [];
  const toolchains = useBuildView(build, (view) => view.toolchains);
  const pending = useBuildView(build, (view) => view.pending) === true;
  const [isWhole, setIsWhole] = useState(false);
  const title = buildingTitle(run);
  const auto = autoBuildLine(run);
  return (
    <section aria-label={title} className="ui-card grid min-w-0 grid-cols-[minmax(0,1fr)] gap-3.5 px-5 py-4.5">
      <div className="flex items-start gap-3">
        <Spinner className="mt-1" />
        <div className="min-w-0 flex-1">
          <h3 className="text-[15px] leading-5.5 font-semibold [overflow-wrap:anywhere]">{title}</h3>
          <p className="text-small text-ink-soft tabular-nums">
            {buildPhaseLabel(run)} · {formatBuildClock(now - (run.startedAt ?? now))}
          </p>
          {auto && <p className="text-small text-ink-soft">{auto}</p>}
        </div>
        <Button busy={pending} onClick={() => void build.stop()}>
          {pending ? "Stopping…" : "Stop"}
        </Button>
      </div>
      {toolchains && <ToolchainProgressBar progress={toolchains} />}
      {logs.length > 0 && (
        <div>
          <Output isWhole={isWhole} lines={isWhole ? logs : logs.slice(-COLLAPSED_LOG_LINES)} />
          {logs.length > COLLAPSED_LOG_LINES && (
            <Toggle isOpen={isWhole} onPress={() => setIsWhole(!isWhole)}>
              {isWhole ? "Show less" : `Show all output (${logs.length} lines)`}
            </Toggle>
          )}
        </div>
      )}
    </section>
  );
}

/**
 * Joins the lines into one wrapped block. Only whole output gets a scroll area; the collapsed form
 * is a plain box. The result card passes its excerpt as a single item, which may itself contain
 * line breaks.
 */
function Output({ lines, isWhole }: { lines: readonly string[]; isWhole: boolean }) {
  const text = (
    <pre className="px-3 py-2 font-mono text-[11px] leading-4.5 whitespace-pre-wrap text-ink-soft select-text [overflow-wrap:anywhere]">
      {lines.join("\n")}
    </pre>
  );
  // `flex-col-reverse` keeps the output scrolled to its end.
  const look = "flex max-h-70 flex-col-reverse rounded-control bg-sunken";
  return isWhole ? (
    <ScrollArea label="Output" className={look}>
      {text}
    </ScrollArea>
  ) : (
    <div className={look}>{text}</div>
  );
}

/**
 * Holds no state of its own: the parent owns `isOpen` and must flip it in `onPress`, which also
 * keeps `aria-expanded` correct.
 */
function Toggle({ isOpen, onPress, children }: { isOpen: boolean; onPress: () => void; children: string }) {
  return (
    <button type="button" aria-expanded={isOpen} className="mt-1.5 text-small text-ink-soft hover:text-ink" onClick={onPress}>
      {children}
    </button>
  );
}

export function ToolchainProgressBar({ progress: { fraction, toolchain, labels } }: { progress: ToolchainProgress }) {
  // One label that mentions Android is enough for the specific title, even if other tools are
  // installed too. Without labels, the general title is used.
  const title = labels.some((label) => label.includes("Android")) ? "Installing Android tools" : "Installing tools";
  // Limits the fraction to 0 to 1 before rounding, so the text stays between 0% and 100%: 0.456
  // becomes 46, and 1.2 becomes 100.
  const percent = Math.round(Math.min(1, Math.max(0, fraction)) * 100);
  return (
    <div role="status" className="text-small text-ink-soft">
      <p className="mb-1.5 flex justify-between gap-4 tabular-nums">
        <span>
          {title} {percent}%
        </span>
        {toolchain && <span>{toolchain}</span>}
      </p>
      <Progress value={fraction} label={title} />
    </div>
  );
}

type ResultProps = Pick<CardProps, "showPhoneSize"> & { run: BuildSnapshot; build: FolderBuild; isLatest: boolean };

function BuildResultCard({ run, build, isLatest, showPhoneSize }: ResultProps) {
  // Kept here and not in `ResultActions`, because the button there toggles it while the QR card is
  // rendered next to that component and can close itself.
  const [isInstalling, setIsInstalling] = useState(false);
  const [showsOutput, setShowsOutput] = useState(false);
  // A transcript can contain several result cards, so each needs its own id to link the section to
  // its heading.
  const heading = useId();
  const { artifacts = [], warnings = [], error, phoneTest } = run;
  // A succeeded status alone isn't enough: a run that also has an error, or that produced no
  // files, is shown as failed.
  const isReady = run.status === "succeeded" && !error && artifacts.length > 0;
  const apk = artifacts.find(({ kind }) => kind === "apk");
  // Uses `||`, so an empty name is skipped like a missing one.
  const name = run.app?.name || apk?.label || "The app";
  const version = apk?.versionName || run.app?.version;
  // The size falls back to the first file if there is no APK, but the package name comes only from
  // an APK. Entries without a value are dropped when the line is joined, so no stray separators
  // appear.
  const facts = [version && `Version ${version}`, formatBuildSize((apk ?? artifacts[0])?.bytes), apk?.package];
  // Puts failed checks first, since `false` counts as 0 and `true` as 1. The sort is stable:
  // passed A, failed B, passed C becomes B, A, C. It works on a copy because `sort` changes the
  // array in place and `run` comes from the shared view.
  const checks = [...(run.checks ?? [])].sort((one, other) => Number(one.ok) - Number(other.ok));
  const auto = autoBuildLine(run);
  const excerpt = !isReady && error?.excerpt;
  // Only some forms of `phoneTest` have a screenshot, hence the `in` check. Without one, `picture`
  // is falsy and the card has a single column.
  const screenshot = phoneTest && "screenshot" in phoneTest && phoneTest.screenshot;
  const picture = screenshot && (
    <figure className="w-46 flex-none text-center text-small text-ink-soft">
      <img
        className="mb-2 w-full rounded-card border border-line"
        src={`data:image/png;base64,${screenshot}`}
        alt={`${name} on the test phone`}
      />
      <figcaption>On Velmo’s test phone</figcaption>
    </figure>
  );
  // With a picture, this element is rendered twice and CSS shows one copy: below the actions if
  // the card is at least 620px wide, otherwise beside the picture. Don't add ids inside, as they
  // would be duplicated. `empty:hidden` removes the box, and with it the grid gap, if there is
  // nothing to list.
  const details = (
    <div className="grid min-w-0 grid-cols-[minmax(0,1fr)] gap-2 text-small text-ink-soft empty:hidden">
      {phoneTest && !phoneTest.ran && phoneTest.detail && <p>{phoneTest.detail}</p>}
      {checks.length > 0 && (
        <ul aria-label="Checks" className="grid gap-1.5">
          {checks.map(({ ok, what }) => (
            <li key={what} className={`flex items-start gap-2 ${ok ? "" : "text-bad"}`}>
              {ok ? <Check className="mt-0.5 size-3.5 flex-none" /> : <X className="mt-0.5 size-3.5 flex-none" />}
              <span className="min-w-0 [overflow-wrap:anywhere]">{what}</span>
            </li>
          ))}
        </ul>
      )}
      {warnings.map((warning) => (
        <p key={warning} className="flex items-start gap-2">
          <TriangleAlert className="mt-0.5 size-3.5 flex-none text-warn" />
          <span className="min-w-0 [overflow-wrap:anywhere]">{warning}</span>
        </p>
      ))}
    </div>
  );
  // The layout follows the width of the card, not of the window. If the error is marked as
  // unavailable, trying again isn't offered; an Android run then gets the button for the
  // phone-size Preview instead.
  return (
    <section aria-labelledby={heading} className="ui-card @container min-w-0 px-5 py-4.5">
      <div className="flex flex-col gap-x-6 gap-y-4 @[620px]:flex-row">
        <div className="grid min-w-0 flex-1 grid-cols-[minmax(0,1fr)] content-start gap-4">
          <div className="flex items-start gap-2.5">
            {isReady ? (
              <CircleCheck className="mt-0.5 size-4.5 flex-none text-good" />
            ) : (
              <CircleAlert className="mt-0.5 size-4.5 flex-none text-bad" />
            )}
            <div className="min-w-0">
              <h3 id={heading} className="text-[15px] leading-5.5 font-semibold [overflow-wrap:anywhere]">
                {isReady ? readyTitle(run, name) : failedTitle(run)}
              </h3>
              <p className="text-small text-ink-soft [overflow-wrap:anywhere]">
                {isReady ? facts.filter(Boolean).join(" · ") : error?.forPerson}
              </p>
              {auto && <p className="text-small text-ink-soft">{auto}</p>}
            </div>
          </div>
          {error?.unavailable && run.kind === "android" && (
            <Button className="justify-self-start" onClick={showPhoneSize}>
              <Smartphone />
              Try it in phone size
            </Button>
          )}
          <ResultActions
            artifacts={artifacts}
            isReady={isReady}
            build={build}
            folder={run.dir}
            onRebuild={isLatest && !error?.unavailable ? () => void build.start(run.dir, run.kind) : null}
            isInstalling={isInstalling}
            onInstall={() => setIsInstalling(!isInstalling)}
          />
          {isInstalling && apk && <QrInstallCard folder={run.dir} file={apk.file} onClose={() => setIsInstalling(false)} />}
          {!picture && details}
          {excerpt && (
            <div>
              <Toggle isOpen={showsOutput} onPress={() => setShowsOutput(!showsOutput)}>
                {showsOutput ? "Hide the output" : "Show the output"}
              </Toggle>
              {showsOutput && <Output isWhole lines={[excerpt]} />}
            </div>
          )}
          {picture && <div className="hidden @[620px]:block">{details}</div>}
        </div>
        {picture && (
          <div className="flex gap-5">
            {picture}
            <div className="min-w-0 flex-1 @[620px]:hidden">{details}</div>
          </div>
        )}
      </div>
    </section>
  );
}

type ActionsProps = {
  artifacts: readonly BuildArtifact[];
  /**
   * Decides emphasis and order of the buttons, not whether the files can be downloaded.
   */
  isReady: boolean;
  build: FolderBuild;
  /**
   * The folder of this run, which the bridge needs together with a file to save or show it.
   */
  folder: string;
  /** Null if a newer build exists, or if another attempt can't succeed. */
  onRebuild: (() => void) | null;
  /**
   * Owned by the result card; `onInstall` toggles it.
   */
  isInstalling: boolean;
  onInstall: () => void;
};

/** Shows a toast when a file was saved, or why it wasn't. */
export async function reportSaving(saving: Promise<SavedBackup>, done: string, failed: string) {
  // A rejected promise ends in a toast or error message here, so callers can reset their busy
  // state after awaiting this, without a `finally`.
  try {
    const saved = await saving;
    // Three outcomes: a saved file is reported with its path, a canceled dialog stays silent, and
    // anything else shows the returned error.
    if (saved.ok) addToast({ title: done, description: saved.path, variant: "success", action: showInFolderAction(saved.path) });
    else if (!saved.canceled) addToast({ title: failed, description: saved.error, variant: "error" });
  } catch (error) {
    showError(failed, error);
  }
}

/** Buttons for the files of a build, including files that failed a check. */
function ResultActions({ artifacts, isReady, build, folder, onRebuild, isInstalling, onInstall }: ActionsProps) {
  const { bridge } = build;
  // Shared by all cards of this build, unlike `isSaving`, which belongs to this card.
  const pending = useBuildView(build, (view) => view.pending) === true;
  const [isSaving, setIsSaving] = useState(false);
  // Picks the first file of each kind, whatever their order in `artifacts`. Either is undefined if
  // the build didn't produce it, and its buttons are then left out.
  const [apk, aab] = ["apk", "aab"].map((wanted) => artifacts.find(({ kind }) => kind === wanted));

  async function save(file: string) {
    setIsSaving(true);
    await reportSaving(bridge.saveArtifact(folder, file), "APK saved", "Could not save the APK");
    setIsSaving(false);
  }
  async function open() {
    // Names the APK, or else the first file; null stands for no particular file. A rejection isn't
    // caught here but where the button calls `open`.
    const opened = await bridge.openFolder(folder, (apk ?? artifacts[0])?.file ?? null);
    if (!opened.ok) addToast({ title: "Could not open the folder", description: opened.error, variant: "error" });
  }
  // If copying fails, the message contains the path itself, so it can still be read from there.
  async function copyPath(file: string) {
    const isCopied = await copyToClipboard(file);
    addToast(
      isCopied
        ? { title: "AAB path copied", description: "Upload this file to Google Play.", variant: "success" }
        : { title: "Could not copy the path", description: file, variant: "error" },
    );
  }

  // Placed first and emphasized after a failure, but behind the file buttons when the build is
  // ready, where installing is the main action.
  const again = onRebuild && (
    <Button variant={isReady ? "secondary" : "primary"} busy={pending} onClick={onRebuild}>
      {!pending && isReady && <RefreshCw />}
      {isReady ? "Rebuild" : "Try again"}
    </Button>
  );
  // Files remain available on older builds, which have no rebuild button. Only without both is the
  // row left out.
  if (!artifacts.length && !again) return null;
  return (
    <div className="flex flex-wrap items-center gap-2">
      {!isReady && again}
      {apk && (
        <>
          <Button busy={isSaving} onClick={() => void save(apk.file)}>
            {!isSaving && <Download />}
            {isSaving ? "Saving…" : "Download APK"}
          </Button>
          <Button
            variant={isReady && !isInstalling ? "primary" : "secondary"}
            aria-expanded={isInstalling}
            className={isInstalling ? "bg-tint" : ""}
            onClick={onInstall}
          >
            <Smartphone />
            Install on phone
          </Button>
        </>
      )}
      {isReady && again}
      {artifacts.length > 0 && (
        <Button onClick={() => void open().catch((error) => showError("Could not open the folder", error))}>
          <FolderOpen />
          Open folder
        </Button>
      )}
      {aab && (
        <span className="flex items-center gap-3.5">
          <Button title="Upload this to Google Play" onClick={() => void copyPath(aab.file)}>
            <Copy />
            Copy AAB path
          </Button>
          {isReady && <span className="w-42 text-small text-ink-soft">The AAB is the file to upload to Google Play.</span>}
        </span>
      )}
    </div>
  );
}
