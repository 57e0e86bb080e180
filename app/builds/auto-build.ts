/**
 * Automatic builds: if enabled, builds a mobile app at the end of each turn that changed the project, after the person's approval. If the
 * project causes the failure, the agent is asked to fix it, at most `MAX_FIXES` times.
 */
import { basename } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import type { AutoBuild } from "../bridge/build-records.ts";
import type { EngineEvent } from "../bridge/engine-events.ts";
import { folderKey } from "../common/folders.ts";
import type { EngineFeed } from "../engine/events/feed.ts";
import type { WorkspaceStore } from "../local-work/workspace-state.ts";
import type { ProjectBuild } from "./project-build.ts";
import { detectBuildTargets } from "./targets.ts";
import type { BuildSnapshot } from "./types.ts";

/** Text in the first message of every task that the studio starts for a mobile app. */
const MOBILE_TASK_MARK = "mobile-first app designed for phones";
const OTHER_KIND = /^\s*(?:Build|Make) this as an?\s/;
const MAX_FIXES = 3;
const NETWORK_RETRY_MS = 60_000;
/** Delay in ms after a turn. A queued message starts the next turn immediately, and the build should then wait for that turn. */
const DEBOUNCE_MS = 1_500;
const MAX_EXCERPT = 4_000;
const MAX_MESSAGES = 500;
const NO_CHANGES = "no changes since the last build";
const STOPPED = "Stopped by the user.";

type Collaborators = {
  feed: Pick<EngineFeed, "on" | "turns">;
  buildFor: (dir: string) => ProjectBuild;
  isOn: () => boolean;
  memory: Pick<WorkspaceStore, "project" | "updateProject">;
  /** Time of the latest work of tasks in a folder, including shell commands, which emit no "edited" events. */
  workedAfter: (dir: string) => Promise<number>;
  /** Prompts the person. Aborting the signal closes the prompt. */
  approve: (task: string, dir: string, signal: AbortSignal) => Promise<boolean>;
  askAgent: (task: string, dir: string, text: string) => Promise<unknown>;
  /** Called when a task is recognised as a mobile app task. */
  onMobileTask: (task: string) => void;
  log: (line: string) => void;
  wait?: (ms: number) => Promise<unknown>;
};
type Attempts = AutoBuild & { dir: string; networkRetried: boolean };
type Folder = { editedAt: number; appJsonAt: number; busy: boolean };

export function createAutoBuild(collaborators: Collaborators) {
  const { feed, buildFor, isOn, memory, workedAfter, approve, askAgent, onMobileTask, log, wait = pause } = collaborators;
  const { turns } = feed;
  const kinds = new Map<string, "mobile" | "other">();
  const folders = new Map<string, Folder>();
  /** Key: task, then folder. Reset when the person sends a message to the task. */
  const attempts = new Map<string, Map<string, Attempts>>();
  /** Open approval prompts and running builds, by task. */
  const activeBuilds = new Map<string, { question: AbortController; build: ProjectBuild | null }>();
  /** The latest user messages by id. The value becomes true when the first part of the message has arrived. */
  const messages = new Map<string, boolean>();

  function folderOf(dir: string): Folder {
    const key = folderKey(dir);
    const folder = folders.get(key) ?? { editedAt: 0, appJsonAt: 0, busy: false };
    folders.set(key, folder);
    return folder;
  }
  function attemptsOf(task: string, dir: string): Attempts {
    const own = attempts.get(task) ?? new Map<string, Attempts>();
    attempts.set(task, own);
    const none = { dir, attempts: 0, fixes: 0, awaitingFix: false, gaveUp: false, reason: null, networkRetried: false };
    const known = own.get(folderKey(dir)) ?? none;
    own.set(folderKey(dir), known);
    return known;
  }
  const tell = (dir: string, line: string) => log(`[auto-build] ${basename(dir)}: ${line}`);
  function publish({ dir, networkRetried: _own, ...autoBuild }: Attempts) {
    buildFor(dir).set({ autoBuild });
  }
  function giveUp(record: Attempts, reason: string) {
    Object.assign(record, { gaveUp: true, awaitingFix: false, reason });
    tell(record.dir, `giving up (${reason})`);
    publish(record);
  }

  function noteUserText(task: string, dir: string | null, text: string) {
    if (kinds.get(task) === "mobile") return;
    if (!text.includes(MOBILE_TASK_MARK)) {
      if (OTHER_KIND.test(text)) kinds.set(task, "other");
      return;
    }
    kinds.set(task, "mobile");
    if (dir && !memory.project(dir).mobileTask) memory.updateProject(dir, { mobileTask: true });
    onMobileTask(task);
  }

  /**
   * Looks for `MOBILE_TASK_MARK` in messages written by the person. Skips the agent's messages, messages to subagents, and synthetic ones
   * from Velmo.
   */
  function handleEvent({ type, properties, directory }: EngineEvent) {
    if (type === "message.updated" && properties.info.role === "user") {
      const { id } = properties.info;
      if (!messages.has(id)) messages.set(id, false);
      if (messages.size > MAX_MESSAGES) messages.delete(messages.keys().next().value!);
    } else if (type === "message.part.updated") {
      const { part } = properties;
      const { sessionID: task, messageID } = part;
      const heard = messages.get(messageID);
      const isWritten = part.type === "file" || (part.type === "text" && !part.synthetic);
      if (heard === undefined || !isWritten || turns.isHelper(task)) return;
      if (!heard) attempts.delete(task);
      messages.set(messageID, true);
      if (part.type === "text") noteUserText(task, turns.folders.folderOf(task, directory), part.text);
    }
  }

  const isMobile = (task: string, dir: string) =>
    kinds.has(task) ? kinds.get(task) === "mobile" : memory.project(dir).mobileTask === true;

  /** Returns why no build should start, or null if one should. */
  async function skipReason(task: string, dir: string): Promise<string | null> {
    if (!isOn()) return "automatic APK builds are turned off";
    if (!detectBuildTargets(dir).some(({ id }) => id === "android")) return "not an Android project";
    const { startedAt, finishedAt, status } = buildFor(dir).state;
    const lastBuildAt = startedAt ?? 0;
    const { editedAt, appJsonAt } = folderOf(dir);
    // The build itself changes files too, so compare with its end.
    const isChanged = editedAt > lastBuildAt || (await workedAfter(dir)) > (finishedAt ?? lastBuildAt);
    if (!isChanged) return NO_CHANGES;
    if (!isMobile(task, dir) && appJsonAt <= lastBuildAt) return "not a Mobile app task and app.json did not change";
    if (turns.working().includes(task)) return "the agent is working again";
    if (folderOf(dir).busy || status === "building") return "a build is already running in this folder";
    return null;
  }

  async function onTurnEnd(task: string, dir: string) {
    const known = attempts.get(task)?.get(folderKey(dir));
    if (turns.isStopped(task) || known?.gaveUp) return;
    const first = await skipReason(task, dir);
    if (first === NO_CHANGES && known?.awaitingFix && !turns.working().includes(task)) {
      giveUp(known, "The agent finished without changing the project, so the build would fail again.");
    }
    if (first) return;
    await wait(DEBOUNCE_MS);
    const reason = await skipReason(task, dir);
    if (reason) tell(dir, `not building (${reason})`);
    else if (!turns.isStopped(task)) await build(task, attemptsOf(task, dir));
  }

  async function build(task: string, record: Attempts): Promise<void> {
    const { dir } = record;
    const folder = folderOf(dir);
    const question = new AbortController();
    const work = { question, build: null as ProjectBuild | null };
    folder.busy = true;
    activeBuilds.set(task, work);
    let result: BuildSnapshot;
    try {
      const approved = await approve(task, dir, question.signal);
      // The next turn has started, or the task was stopped. The end of the next turn prompts again.
      if (question.signal.aborted) return;
      if (!approved) return giveUp(record, "The build was not approved. It runs again only when you ask for it.");
      record.attempts++;
      record.awaitingFix = false;
      tell(dir, `building the APK and AAB (attempt ${record.attempts})`);
      work.build = buildFor(dir);
      const running = work.build.start({ kind: "android", auto: true });
      publish(record);
      result = await running;
    } finally {
      folder.busy = false;
      activeBuilds.delete(task);
    }
    await followUp(task, record, result);
  }

  async function followUp(task: string, record: Attempts, { status, error }: BuildSnapshot): Promise<void> {
    if (turns.isStopped(task) || record.gaveUp) return;
    if (status === "succeeded") {
      Object.assign(record, { fixes: 0, networkRetried: false, reason: null });
      return publish(record);
    }
    const { category = "unknown", forPerson = "The build failed." } = error ?? {};
    if (["build", "missing-module", "check"].includes(category)) {
      if (record.fixes < MAX_FIXES) return askForFix(task, record, error);
      return giveUp(record, `The build still fails after ${MAX_FIXES} automatic fixes.`);
    }
    if (category === "network" && !record.networkRetried) return tryAgainLater(task, record);
    giveUp(record, whyNoFix(category, forPerson));
  }

  async function tryAgainLater(task: string, record: Attempts) {
    record.networkRetried = true;
    publish(record);
    tell(record.dir, `network failure, building again in ${NETWORK_RETRY_MS / 1_000} s`);
    const { state } = buildFor(record.dir);
    const { startedAt } = state;
    await wait(NETWORK_RETRY_MS);
    // The person has started a build during the delay.
    if (state.startedAt !== startedAt) return;
    const isAway = !isOn() || turns.working().includes(task) || turns.isStopped(task) || record.gaveUp;
    if (!isAway && !folderOf(record.dir).busy) await build(task, record);
  }

  async function askForFix(task: string, record: Attempts, error: BuildSnapshot["error"]) {
    record.fixes++;
    record.awaitingFix = true;
    publish(record);
    try {
      await askAgent(task, record.dir, fixRequest(error));
      tell(record.dir, `asked the agent to fix the build (${record.fixes}/${MAX_FIXES})`);
    } catch (failure) {
      giveUp(record, `Could not ask the agent to fix the build: ${(failure as Error).message}`);
    }
  }

  feed.on("event", handleEvent);
  turns.on("edited", ({ folder: dir, file }) => {
    const folder = folderOf(dir);
    folder.editedAt = Date.now();
    if (basename(file).toLowerCase() === "app.json") folder.appJsonAt = folder.editedAt;
  });
  turns.on("began", ({ task }) => activeBuilds.get(task)?.question.abort());
  turns.on("stopped", (task) => {
    for (const record of attempts.get(task)?.values() ?? []) if (!record.gaveUp) giveUp(record, STOPPED);
    const work = activeBuilds.get(task);
    work?.question.abort();
    if (!work?.build) return;
    tell(work.build.dir, "stopping the automatic build (the task was stopped)");
    void work.build.stop();
  });

  return {
    /** Call at the end of a turn, after its changes were shown. Resolves when the automatic build and its follow-up are done. */
    turnEnded: onTurnEnd,
  };
}

const whyNoFix = (category: string, forPerson: string) =>
  category === "network"
    ? "A download the build needs still failed after a retry. Check the internet connection, then build again."
    : forPerson;

const fixRequest = (error: BuildSnapshot["error"]) =>
  [
    `The automatic APK build failed at \`${error?.stage || "build"}\`: \`${error?.summary || "unknown error"}\``,
    "```",
    error?.excerpt.slice(-MAX_EXCERPT).trim() || "(no output)",
    "```",
    "Fix the project so it builds. Velmo will rebuild when you finish.",
  ].join("\n");
