/*
 * Feeds made-up bridge answers to the engine client and checks the sentences a person would read,
 * then checks which messages are refused and how prompt parts are built. No engine runs: the
 * bridge is a plain object or a stubbed `window`.
 */
import { afterEach, expect, test, vi } from "vitest";
import type { LocalAnswer, LocalStart } from "../../bridge/records.ts";
import { localTaskTitle } from "../../common/local-task-title.ts";
import { callLocalEngine, ensureLocalEngine, localEngineErrorText, promptParts } from "./engine-client.ts";
import { startLocalTask } from "./start-local-task.ts";

// Removes the stubbed `window`, so a desktop bridge set up in one test can't reach the next.
afterEach(() => vi.unstubAllGlobals());

test.each<[Partial<LocalAnswer> | LocalStart, string]>([
  [{ ok: false, reason: "auth" }, "Sign in to Velmo to run tasks on this computer."],
  [{ ok: false, reason: "missing" }, "Velmo could not find its coding engine. Reinstall Velmo to repair it."],
  [{ ok: false, reason: "crash" } as never, "Velmo could not start its coding engine on this computer."],
  [{ ok: false, status: 0, reason: "unreachable" }, "The coding engine on this computer is not running."],
  [{ ok: false, status: 500 }, "The coding engine could not do that (500)."],
])("the answer %j becomes a sentence", async (answer, sentence) => {
  const bridge = { start: async () => answer as LocalStart, call: async () => answer as LocalAnswer };
  // Answers with a `status` take the request path, the others the start path. The reason "crash"
  // has no entry in `ENGINE_START_MESSAGES`, so it falls back to the `failed` sentence.
  const attempt = "status" in answer ? callLocalEngine(bridge, "GET", "/session") : ensureLocalEngine(bridge);
  expect(localEngineErrorText(await attempt.catch((error) => error))).toBe(sentence);
});

test("a message that is too long is rejected, and so is any message in a browser", async () => {
  await expect(startLocalTask("/shop", "Hi")).rejects.toThrow("Tasks on this computer need the Velmo desktop app.");
  const call = vi.fn();
  vi.stubGlobal("window", { velmoDesktop: { local: { start: call, call } } });
  await expect(startLocalTask("/shop", "x".repeat(200_001))).rejects.toThrow("This message is too long to send: 200,001");
  // One mock serves as both `start` and `call`, so this also proves that the length check comes
  // before the engine is started.
  expect(call).not.toHaveBeenCalled();
});

test("the text of a prompt stays unchanged; blank text is left out", () => {
  const picture = { type: "file", mime: "image/png", url: "data:image/png;base64,AA" } as const;
  expect(promptParts(" a ", [picture])).toEqual([{ type: "text", text: " a " }, picture]);
  expect(promptParts(" \n", [picture])).toEqual([picture]);
  expect(["New session - 2026-12-30T05:40:45.648Z", "  ", null, " Shop "].map(localTaskTitle)).toEqual([
    ...["New task", "New task", "New task"],
    "Shop",
  ]);
});
