/** Puts the studio's way to the coding engine together: its calls, the events that it follows, and the reports of its runs. */
import { join } from "node:path";
import { app } from "electron";
import type { EngineEvent } from "../../bridge/records.ts";
import type { Bridge } from "../../handlers/bridge.ts";
import type { EngineBridge } from "../../handlers/local-tasks.ts";
import type { LocalWorkspace } from "../../workspace/set-up.ts";
import type { GlobalEvent } from "../../workspace/task-folder.ts";
import { watchCodeRuns } from "../run-reports.ts";
import type { LocalEngine } from "../set-up.ts";
import { createEngineBridge } from "./engine-bridge.ts";
import { createLiveTexts } from "./live-texts.ts";
import { createMessageScope } from "./message-scope.ts";
import { studioEvent } from "./studio-events.ts";

/** Watches what the engine does, to list it for the person. Its failures change nothing else. */
export type ActivityWatch = {
  engine: (event: EngineEvent) => void;
  /** The person stopped this task. */
  stopped: (sessionId: string) => void;
  engineStopped: () => void;
};

type Collaborators = {
  bridge: Pick<Bridge, "notifyStudios">;
  engine: LocalEngine;
  workspace: () => LocalWorkspace | null;
  appUrl: string;
  activity: ActivityWatch;
  /** The saved servers, and whether each is connected now. */
  savedServers?: () => { name: string; connected: boolean }[];
};

/** Makes the one engine bridge of the application. Called before anything can start the engine. */
export function setUpEngineBridge(collaborators: Collaborators) {
  const { bridge, engine, workspace, appUrl, activity, savedServers = () => [] } = collaborators;
  const scopeMessage = createMessageScope({
    file: join(app.getPath("userData"), "task-tool-groups.json"),
    instructionGroups: () => workspace()?.instructionGroups() ?? { core: "", groups: {} },
    savedServers,
  });
  const liveTexts = createLiveTexts();
  let runs: ReturnType<typeof watchCodeRuns> | null = null;

  function tellActivity(tell: (activity: ActivityWatch) => void) {
    try {
      tell(activity);
    } catch (error) {
      console.warn("[velmo] activity feed:", (error as Error).message);
    }
  }
  function tellStudios(event: EngineEvent) {
    bridge.notifyStudios("local:event", event);
  }

  engine.events.on("started", ({ token }) => {
    runs = watchCodeRuns({
      address: `${appUrl}/api/agent-runs`,
      token,
      onError: (error) => console.warn("[velmo] could not file a Code run:", error.message),
    });
  });
  engine.events.on("stopped", () => {
    liveTexts.clear();
    // A start that was called off had no runs yet.
    runs?.endAll();
    runs = null;
    tellStudios({ type: "engine.stopped", directory: null, properties: {} });
    tellActivity((feed) => feed.engineStopped());
  });

  const calls: EngineBridge = createEngineBridge({
    ...{ engine, workspace, scopeMessage, currentCodeProject: engine.currentCodeProject },
    addLiveTexts: liveTexts.addTo,
    stopRequested(sessionId) {
      workspace()?.noteStopRequested(sessionId);
      runs?.stopRequested(sessionId);
      tellActivity((feed) => feed.stopped(sessionId));
    },
  });

  return {
    ...calls,
    scopeMessage,
    /** Passes an event of the engine on to those who follow it. */
    onEngineEvent(event: GlobalEvent) {
      const followed = studioEvent(event);
      if (!followed) return;
      runs?.handle(followed);
      liveTexts.follow(followed);
      tellStudios(followed);
      tellActivity((feed) => feed.engine(followed));
    },
  };
}
