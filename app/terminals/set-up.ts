import { createRequire } from "node:module";
import { join } from "node:path";
import { app } from "electron";
import { engineConfigHome } from "../engine/engine-environment.ts";
import { LocalTerminals, type Spawn } from "./local-terminals.ts";

type Library = { spawn: Spawn };

/** Loads the pseudo-terminal library for the first terminal. It may be missing on a computer, so an error is remembered and not retried. */
export function lazySpawn(load: () => Library): Spawn {
  let loaded: { library: Library } | { reason: string } | null = null;

  function tryLoad() {
    try {
      return { library: load() };
    } catch (error) {
      const reason = (error as Error).message;
      console.warn("[velmo] the terminal is not available:", reason);
      return { reason };
    }
  }
  return (...start) => {
    loaded ??= tryLoad();
    if ("reason" in loaded) throw new Error(`The terminal could not be loaded: ${loaded.reason}`);
    return loaded.library.spawn(...start);
  };
}

/** Creates the application's registry of the person's terminals. */
export function setUpTerminals(isAllowedDirectory: (dir: string) => boolean) {
  const dataFolder = app.getPath("userData");
  const require = createRequire(import.meta.url);
  return new LocalTerminals({
    spawn: lazySpawn(() => require("@lydell/node-pty")),
    isAllowedDirectory,
    appOwned: { configHome: engineConfigHome(dataFolder), dataHome: join(dataFolder, "agent-store") },
  });
}
