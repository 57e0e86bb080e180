/*
 * Tests what createRunners remembers across restarts and renames. The first test swaps the runner
 * for a bare event emitter and emits statuses by hand, so that only the stored install note and
 * its effect on needsInstall are exercised. The second starts real runners and follows one address
 * through two renames of the project's folder.
 */
import { EventEmitter } from "node:events";
import { mkdirSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { WorkspaceStore } from "../workspace-state.ts";
import { folderWith } from "./fixture.ts";
import { needsInstall, recordInstall } from "./packages.ts";
import { ProjectRunner } from "./runner.ts";
import { createRunners } from "./runners.ts";

test("packages are installed again if the application was interrupted during their installation", () => {
  const dir = folderWith({ "package.json": { dependencies: { a: "1" } }, "node_modules/a/package.json": {} });
  const file = join(folderWith({}), "workspace.json");
  const nothing = () => {};
  // Each call acts as a new launch: createRunners first handles the installs noted in the shared
  // workspace file, then runnerFor subscribes to the emitter.
  const start = () => {
    const runner = new EventEmitter() as ProjectRunner;
    const windows = { broadcast: nothing, sendToFolder: nothing, showPreview: nothing };
    const liveServers = { add: nothing, remove: nothing };
    createRunners({
      createRunner: () => runner,
      store: new WorkspaceStore(file),
      windows,
      liveServers,
      onPageWorks: nothing,
    }).runnerFor(dir);
    return (status: string) => void runner.emit("state", { status } as never);
  };
  start()("installing");
  expect(needsInstall(dir)).toBe(false);
  // The second launch finds the folder still noted as installing, so it records the install as
  // failed and clears the note.
  const next = start();
  expect(needsInstall(dir)).toBe(true);

  next("installing");
  recordInstall(dir, true);
  // Any status other than "installing" clears the note. Without this step, the next launch would
  // mark the finished install as failed.
  next("starting");
  start();
  expect(needsInstall(dir)).toBe(false);
});

test("an app runs again at its address after its folder was renamed, also if another folder has the old name", async () => {
  const parent = folderWith({ "old/index.html": "<h1>Hi</h1>" });
  const nothing = () => {};
  const store = new WorkspaceStore(join(folderWith({}), "workspace.json"));
  const { runnerFor, isProjectPort, stopAll } = createRunners({
    createRunner: (dir, options) => new ProjectRunner(dir, options),
    store,
    windows: { broadcast: nothing, sendToFolder: nothing, showPreview: nothing },
    liveServers: { add: nothing, remove: nothing },
    onPageWorks: nothing,
  });
  let name = "old";
  const { url, run } = await runnerFor(join(parent, name)).start();
  const runs = [run];
  for (const next of ["new", "newer"]) {
    renameSync(join(parent, name), join(parent, next));
    // In the second pass, the name just given up exists again as a folder. The old run then can't
    // be recognised by a missing folder, only by its port.
    if (next === "newer") {
      mkdirSync(join(parent, name));
      runnerFor(join(parent, name));
    }
    name = next;
    const again = await runnerFor(join(parent, name)).start();
    expect(again).toMatchObject({ status: "running", url });
    runs.push(again.run);
  }
  // The Preview loads the page again only for another number.
  expect(new Set(runs).size).toBe(3);
  // Pages of another project have another storage, and may not connect to this port without a question.
  const port = Number(new URL(url!).port);
  const { storage } = store.app(join(parent, name));
  const isFor = (storage?: string | null) => isProjectPort(port, storage);
  // Null differs from undefined: it asks for a project whose storage is null, and none is running
  // here.
  expect(await Promise.all([undefined, storage, "another", null].map(isFor))).toEqual([true, true, false, false]);
  await stopAll();
  expect(await isProjectPort(port)).toBe(false);
});
