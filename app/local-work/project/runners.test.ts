import { EventEmitter } from "node:events";
import { join } from "node:path";
import { expect, test } from "vitest";
import { WorkspaceStore } from "../workspace-state.ts";
import { folderWith } from "./fixture.ts";
import { needsInstall, recordInstall } from "./packages.ts";
import type { ProjectRunner } from "./runner.ts";
import { createRunners } from "./runners.ts";

test("packages are installed again if the application was interrupted during their installation", () => {
  const dir = folderWith({ "package.json": { dependencies: { a: "1" } }, "node_modules/a/package.json": {} });
  const file = join(folderWith({}), "workspace.json");
  const nothing = () => {};
  const start = () => {
    const runner = new EventEmitter() as ProjectRunner;
    const windows = { broadcast: nothing, sendToFolder: nothing, showPreview: nothing };
    const liveServers = { add: nothing, remove: nothing };
    createRunners({ createRunner: () => runner, store: new WorkspaceStore(file), windows, liveServers }).runnerFor(dir);
    return (status: string) => void runner.emit("state", { status } as never);
  };
  start()("installing");
  expect(needsInstall(dir)).toBe(false);
  const next = start();
  expect(needsInstall(dir)).toBe(true);

  next("installing");
  recordInstall(dir, true);
  next("starting");
  start();
  expect(needsInstall(dir)).toBe(false);
});
