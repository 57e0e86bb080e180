import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";

/** On a busy machine a test may have to wait: these timeouts catch only what never ends. */
const TIMEOUTS = { testTimeout: 120_000, expect: { poll: { timeout: 20_000 } } };

/**
 * Test files that start other programs (browsers, servers, Git, Java) keep up to two cores busy each. With a worker for each core they are
 * no quicker and run into timeouts. Vitest runs projects with different numbers of workers one group after the other.
 */
const STARTS_PROGRAMS = { ...TIMEOUTS, maxWorkers: Math.ceil(availableParallelism() / 2), sequence: { groupOrder: 1 } };

/** Vitest replaces all other style sheets by empty ones. */
const TESTED_STYLES = /\/tokens\.css|\/apps\/formats\//;

const shared = { resolve: { alias: { electron: join(import.meta.dirname, "host/index.ts") } } };

export default defineConfig({
  test: {
    globalSetup: "scripts/test-environment.mjs",
    reporters: ["default", "./scripts/failed-files.mjs"],
    projects: [
      {
        ...shared,
        test: {
          name: "unit",
          include: ["{app,host,local-server,server-api,scripts,site}/**/*.test.{ts,tsx}"],
          exclude: ["**/*.integration.test.ts"],
          css: { include: TESTED_STYLES },
          ...TIMEOUTS,
          maxWorkers: availableParallelism(),
        },
      },
      {
        ...shared,
        test: {
          ...STARTS_PROGRAMS,
          name: "integration",
          include: ["{app,host,local-server,server-api,scripts,site}/**/*.integration.test.ts"],
          css: { include: TESTED_STYLES },
        },
      },
      {
        ...shared,
        test: {
          ...STARTS_PROGRAMS,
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
