import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";

// A busy machine is no fault of the code: what is waited for may take a while.
const PATIENT = {
  testTimeout: 120_000,
  expect: { poll: { timeout: 20_000 } },
  // A file of journeys keeps three quarters of a core busy, so one for each core leaves some room. With half as many again a run
  // takes longer, and what is tight fails. Units and journeys run together, so this holds for both.
  maxWorkers: availableParallelism(),
};

const shared = { resolve: { alias: { electron: join(import.meta.dirname, "host/index.ts") } } };

export default defineConfig({
  test: {
    globalSetup: "scripts/own-surroundings.mjs",
    reporters: ["default", "./scripts/failed-files.mjs"],
    projects: [
      {
        ...shared,
        test: {
          name: "unit",
          include: ["{app,host,local-server,server-api,scripts,site}/**/*.test.{ts,tsx}"],
          // Other styles say nothing to a test, and are left out.
          css: { include: /\/tokens\.css|\/apps\/formats\// },
          ...PATIENT,
        },
      },
      {
        ...shared,
        test: {
          ...PATIENT,
          name: "journeys",
          include: ["tests/**/*.journey.ts"],
          css: { include: /\/prompt\.css/ },
          testTimeout: 240_000,
          hookTimeout: 240_000,
          // Of the tests that a file runs at once; these wait for pages and servers.
          maxConcurrency: 10,
        },
      },
      {
        ...shared,
        // One at a time: what is measured must not wait for its neighbour.
        test: {
          name: "bench",
          include: ["tests/**/*.bench.ts"],
          testTimeout: 300_000,
          fileParallelism: false,
          disableConsoleIntercept: true,
        },
      },
    ],
  },
});
