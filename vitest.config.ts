import { availableParallelism } from "node:os";
import { join } from "node:path";
import { defineConfig } from "vitest/config";

/** Timeouts in ms. They are long because tests may have to wait on a busy machine. */
const TIMEOUTS = { testTimeout: 120_000, hookTimeout: 120_000, expect: { poll: { timeout: 20_000 } } };

/**
 * Settings for test files that start other programs (browsers, servers, Git, Java) and keep up to two cores busy each. With a worker per
 * core they aren't faster, and time out. Vitest runs projects with different numbers of workers one after the other.
 */
const STARTS_PROGRAMS = { ...TIMEOUTS, maxWorkers: Math.ceil(availableParallelism() / 2), sequence: { groupOrder: 1 } };

/** Vitest replaces all other style sheets with empty ones. */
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
          // Maximum number of tests that a file runs in parallel. These tests mostly wait for pages and servers.
          maxConcurrency: 10,
        },
      },
      {
        ...shared,
        // One file at a time: parallel tests would distort the measurements.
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
