/** The engine together with what holds it to the person's word: the judge of its calls, its commands, and Stop. */
import { join } from "node:path";
import { createEngineClient, type EngineAccess } from "./client.ts";
import { createCommands } from "./commands/commands.ts";
import { createEngineHost, type HostSettings } from "./engine-host.ts";
import { longOutputFolders } from "./engine-store.ts";
import { watchClockSkew } from "./events/clock-skew.ts";
import { createEngineFeed } from "./events/feed.ts";
import { createRequests, type KeepFirst } from "./permissions/permission-requests.ts";
import { createReadTracker } from "./permissions/read-before-write.ts";
import { createToolPolicy, type JudgeSettings } from "./permissions/tool-policy.ts";
import { createTaskCancellation } from "./task-cancellation.ts";

type Settings = HostSettings &
  Pick<EngineAccess, "scopeMessage"> &
  Pick<JudgeSettings, "previewRunAutoAllowed"> & { keepFirst?: KeepFirst; agreeToRun?: (folder: string) => void };

export function createSupervisedEngine(given: Settings) {
  const { scopeMessage, keepFirst = async () => [], agreeToRun = () => {}, previewRunAutoAllowed, ...settings } = given;
  const { dataFolder } = settings;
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
    readyFor: (...task) => stops.readyFor(...task),
  });
  const feed = createEngineFeed({
    client,
    onSilence: () => void host.checkEngine(),
    screen: (event) => requests.take(event),
    onGap: (dir) => requests.catchUp(dir),
  });
  let token = "";
  const judge = createToolPolicy({
    readable: () => longOutputFolders(dataFolder, token),
    isPosix: commands.isPosix,
    previewRunAutoAllowed,
  });
  const seenFiles = createReadTracker(join(dataFolder, "seen-files.json"));
  const requests = createRequests({
    client,
    judge,
    commands,
    turns: feed.turns,
    keepFirst,
    agreeToRun,
    seenFiles,
    tell: feed.tell,
  });
  const stops = createTaskCancellation({ client, turns: feed.turns, requests, commands });
  watchClockSkew({ feed, stop: stops.stop });
  host.events.on("started", (engine) => {
    token = engine.token;
    feed.start();
  });
  host.events.on("stopped", () => {
    feed.stop();
    requests.clear();
    stops.clear();
  });
  return {
    host,
    /** Calls to the running engine. */
    client,
    /** What the engine does: its events, and where each task's turn begins and ends. */
    feed,
    /** What the agent asks to be allowed. */
    requests,
    stops,
    /** What a task's commands started and what still runs, by the commands; also what they left in the background. */
    programs: {
      running: async (task: string) => (await commands.running(feed.turns.sessionsOf(task))).map(({ label }) => label),
      end: (task: string) => commands.endLeft(feed.turns.sessionsOf(task)),
    },
  };
}
