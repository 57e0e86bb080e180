import { expect, test, vi } from "vitest";
import type { WorkspaceSnapshot } from "../../../bridge/records.ts";
import { addToast } from "../../ui/index.ts";
import { showRetriedPush } from "./git-commands.ts";

vi.mock(import("../../ui/index.ts"), async (original) => ({ ...(await original()), addToast: vi.fn() }));

test("the result of a delayed push is shown once per project", () => {
  const ended = (name: string, at: number) => {
    const lastGitOp = { action: "push", ok: false, message: `${name} was refused.`, at, retried: true };
    showRetriedPush({ folder: { dir: `/${name}`, name, exists: true }, lastGitOp } satisfies Partial<WorkspaceSnapshot>);
  };
  ended("shop", 2);
  // The person switches to another project and back.
  ended("blog", 1);
  ended("shop", 2);
  const told = vi.mocked(addToast).mock.calls.map(([{ description }]) => description);
  expect(told).toEqual(["shop was refused.", "blog was refused."]);
});
