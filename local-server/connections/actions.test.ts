/*
 * Checks, with a store in a temporary folder, that both the agent's call and the approval settle
 * when a turn is aborted while its approved action still runs and then fails.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { Chats } from "../chats/chats.ts";
import { openStore } from "../store.ts";
import { createActions } from "./actions.ts";

test("an action that fails while its agent is being stopped doesn't block the chat", async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmo-actions-"));
  const store = openStore(folder);
  onTestFinished(() => {
    store.close();
    rmSync(folder, { recursive: true });
  });
  store.define("create table workspaces (id text primary key)");
  store.insert("workspaces", { id: "bakery" });
  // Passes sequence 0 to the callback that append gets as its fifth argument. That callback
  // inserts the action's row.
  const chats = { append: (...[, , , , keep]: Parameters<Chats["append"]>) => keep?.(0), amend() {} } as unknown as Chats;
  const actions = createActions(store, chats);

  const turn = new AbortController();
  const { promise: answer, reject: fail } = Promise.withResolvers<void>();
  const author = { type: "agent" as const, id: "velmo/pro", name: "Velmo Pro" };
  const asked = actions.ask({
    caller: { accountId: "ann", workspaceId: "bakery", chatId: 0, author, signal: turn.signal },
    gatekeeper: { id: "plan", title: "Plan", url: "" },
    description: { title: "Change the plan" },
    run: () => answer,
  });
  // Nothing has to be awaited before this: ask runs synchronously until the action waits, and a
  // workspace's first action has id 1.
  const approved = actions.approve("bakery", 1, { id: "ann", name: "Ann" });
  // The approval has already taken the action off the waiting list, so this abort finds nothing to
  // reject. The failure below puts it back, and approve then sees the aborted signal and rejects
  // it as stopped.
  turn.abort();
  fail(new Error("The service is away."));
  const ends = await Promise.allSettled([asked, approved]);
  expect(ends.map((end) => end.status === "rejected" && end.reason.message)).toEqual(["Stopped.", "The service is away."]);
});
