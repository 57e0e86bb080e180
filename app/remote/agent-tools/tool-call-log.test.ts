/*
 * Runs git audit entries through the real reporter and the real activity normalizer, and checks
 * that the last message shows success only for exit code zero or no exit code.
 */
import { expect, test } from "vitest";
import type { ActivityMessage } from "../../bridge/records.ts";
import { createActivityNormalizer } from "../../engine/activity/normalizer.ts";
import { createReports } from "./tool-call-log.ts";

test.each([
  ["git push origin shop", { exitCode: 0 }, "completed"],
  ["git push origin shop", { exitCode: 128 }, "failed"],
  ["git push origin shop", { exitCode: null }, "failed"],
  ["pull request page shop -> main", {}, "completed"],
])("%s with %j is shown as %s", (command, ending, status) => {
  const messages: ActivityMessage[] = [];
  const feed = createActivityNormalizer({
    emit: (message) => messages.push(message),
    now: () => 0,
    taskOf: () => "ses_1",
    sessionForRemote: () => "ses_1",
  });
  const host = { id: "h1", name: "Shop", role: "production" } as const;
  // Spreading `{}` leaves `exitCode` undefined, which the reporter turns into code 0, whereas null
  // is passed on unchanged.
  createReports({ write() {} }, feed.remote)({ kind: "git", host, cwd: "/srv", command, decision: "allowed", ...ending });
  expect(messages.at(-1)).toMatchObject({ entry: { command, status } });
});
