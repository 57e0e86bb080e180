/** The engine together with everything that controls it: the tool policy, the agent's commands, and Stop. */
import { join } from "node:path";
import { freeBytesAt, LOW_DISK_BYTES } from "../common/disk-full.ts";
import { createEngineClient, type EngineAccess } from "./client.ts";
import { createCommands } from "./commands/commands.ts";
import { createEngineHost, type HostSettings } from "./engine-host.ts";
import { longOutputFolders } from "./engine-store.ts";
import { watchClockSkew } from "./events/clock-skew.ts";
import { createEngineFeed } from "./events/feed.ts";
import { createRequests, type RequestSettings } from "./permissions/permission-requests.ts";
import { createReadTracker } from "./permissions/read-before-write.ts";
import { createToolPolicy, type JudgeSettings } from "./permissions/tool-policy.ts";
import { createTaskCancellation } from "./task-cancellation.ts";

/**
 * `keepFirst` and `agreeToRun` may be left out, because `createSupervisedEngine` has a default for
 * each.
 */
type Settings = HostSettings &
  Pick<EngineAccess, "scopeMessage"> &
  Pick<JudgeSettings, "previewRunAutoAllowed" | "projectRun"> &
  Partial<Pick<RequestSettings, "keepFirst" | "agreeToRun">>;

export function createSupervisedEngine(given: Settings) {
  const {
    scopeMessage,
    keepFirst = async () => [],
    agreeToRun = () => {},
    previewRunAutoAllowed,
    projectRun,
    ...settings
  } = given;
  const { dataFolder } = settings;
  // The parts need each other, so these callbacks name constants that are declared further down.
  // That works only because each is read when the callback runs: a callback called while this
  // function is still building would throw a ReferenceError.
  const commands = createCommands({
    onOutput: (...news) => requests.showOutput(...news),
    onRun: (run) => feed.tellOfCommand(run),
  });
  const host = createEngineHost({
    ...settings,
    commands,
    isHeld: (session, opener) => feed.turns.isHeld(session, opener),
  });
  const client = createEngineClient({
    ...host,
    ...(scopeMessage && { scopeMessage }),
    // Connects the client to the check for stopped tasks, which in turn sends its own requests
    // through this client.
    readyFor: (...task) => stops.readyFor(...task),
  });
  const feed = createEngineFeed({
    client,
    onSilence: () => void host.checkEngine(),
    screen: (event) => requests.take(event),
    onGap: (dir) => requests.catchUp(dir),
  });
  // Changes with each start of the engine. `readable` is a function so that the policy gets the
  // folders for the current token, not for the one at creation.
  let codeAgentToken = "";
  const judge = createToolPolicy({
    readable: () => longOutputFolders(dataFolder, codeAgentToken),
    isPosix: commands.isPosix,
    previewRunAutoAllowed,
    projectRun,
  });
  const seenFiles = createReadTracker(join(dataFolder, "seen-files.json"));
  const requests = createRequests({
    client,
    judge,
    commands,
    turns: feed.turns,
    keepFirst,
    // Measures the free space at each call, since the disk can fill up while the engine runs.
    isDiskLow: async () => (await freeBytesAt(dataFolder)) < LOW_DISK_BYTES,
    agreeToRun,
    seenFiles,
    tell: feed.tell,
  });
  const stops = createTaskCancellation({
    client,
    turns: feed.turns,
    requests,
    commands,
    feed,
    restart: () => host.restart(null),
  });
  watchClockSkew({ feed, stop: stops.stop });
  // The token is set before the feed starts, so whatever the feed's first events trigger already
  // finds the new one.
  host.events.on("started", (engine) => {
    codeAgentToken = engine.token;
    feed.start();
  });
  // `stops.clear()` empties the set of loaded folders. Otherwise `readyFor` would skip the loading
  // check for a folder that the next engine has never loaded.
  host.events.on("stopped", () => {
    feed.stop();
    requests.clear();
    stops.clear();
  });
  return {
    host,
    /** HTTP client for the running engine. */
    client,
    /** The engine's events, and the beginning and end of each task's turn. */
    feed,
    /** The agent's permission requests. */
    requests,
    stops,
    /** Processes that a task's commands started and that still run, also in the background, listed by command. */
    programs: {
      // A task can have several sessions, so commands of its subagents are listed and ended too.
      running: async (task: string) => (await commands.running(feed.turns.sessionsOf(task))).map(({ label }) => label),
      end: (task: string) => commands.endLeft(feed.turns.sessionsOf(task)),
    },
  };
}
