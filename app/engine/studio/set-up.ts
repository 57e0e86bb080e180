/** Connects the studio to the coding engine: its requests and the events that it gets. */
import { join } from "node:path";
import { app } from "electron";
import { type EngineEvent, STUDIO_EVENT_TYPES, type StudioEvent } from "../../bridge/engine-events.ts";
import { JsonFile } from "../../common/json-file.ts";
import type { Windows } from "../../window/main-window.ts";
import type { LocalEngine } from "../set-up.ts";
import { createCustomTitles } from "./custom-task-titles.ts";
import { createEngineBridge, type EngineBridge, type FolderRules } from "./engine-bridge.ts";
import { createStoredMessages } from "./message-confirmation.ts";
import { createPartialAnswers, parsePartialAnswers } from "./partial-answers.ts";

type Collaborators = {
  windows: Pick<Windows, "notifyStudios">;
  engine: LocalEngine;
  /** Rules for the folders that the person allowed. */
  folders: () => FolderRules;
};

/** Creates the application's engine bridge. Call this before anything can start the engine. */
export function setUpEngineBridge({ windows, engine, folders }: Collaborators): EngineBridge {
  const liveTexts = createPartialAnswers(
    engine.client,
    new JsonFile(join(app.getPath("userData"), "half-answers.json"), {
      what: "half answers",
      understand: parsePartialAnswers,
      disposable: true,
    }),
  );
  const names = createCustomTitles(engine.client);
  const waitUntilStored = createStoredMessages(engine.feed);
  const tellStudios = (event: StudioEvent) => windows.notifyStudios("local:event", event);

  engine.feed.on("event", (event) => {
    liveTexts.follow(event);
    names.follow(event);
    if (!isForStudio(event)) return;
    const { sessionID: session } = event.properties;
    tellStudios({ ...event, task: session ? engine.feed.turns.taskOf(session) : null });
  });
  engine.feed.turns.on("began", ({ task }) => tellStudios({ type: "turn.began", directory: null, task, properties: {} }));
  engine.feed.turns.on("ended", ({ task, outcome }) =>
    tellStudios({ type: "turn.ended", directory: null, task, properties: { outcome } }),
  );
  engine.events.on("started", () => {
    void liveTexts.restore();
    tellStudios({ type: "engine.started", directory: null, task: null, properties: {} });
  });
  engine.events.on("stopped", () => {
    liveTexts.save();
    tellStudios({ type: "engine.stopped", directory: null, task: null, properties: {} });
  });

  const bridge = createEngineBridge({ ...engine, folders, addLiveTexts: liveTexts.addTo, names, waitUntilStored });
  let ready: Promise<unknown> | undefined;
  return {
    /** After a crash only the engine may know the latest tasks, so the first request of a page starts it. */
    async call(request) {
      if (engine.brokeOff) {
        ready ??= engine.startForStudio(null);
        await ready;
      }
      return bridge.call(request);
    },
  };
}

const isForStudio = (event: EngineEvent): event is Exclude<EngineEvent, { type: "file.edited" }> =>
  (STUDIO_EVENT_TYPES as readonly string[]).includes(event.type);
