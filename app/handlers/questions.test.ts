import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import type { Bridge } from "./bridge.ts";
import { registerQuestionIpc } from "./questions.ts";
import type { ShellServices } from "./services.ts";

test.each([
  ["loads anew", "did-start-navigation", { isMainFrame: true, isSameDocument: false }, true],
  ["crashes", "render-process-gone", {}, true],
  ["is closed", "destroyed", {}, true],
  ["moves on inside the studio", "did-start-navigation", { isMainFrame: true, isSameDocument: true }, false],
  ["loads a frame", "did-start-navigation", { isMainFrame: false, isSameDocument: false }, false],
])("a chat whose page %s", async (_name, event, details, gone) => {
  const handlers = new Map<string, (message: object, payload: object) => unknown>();
  const bridge = { handleFromStudio: (channel: string, handler: never) => handlers.set(channel, handler) };
  const questions = { attach: vi.fn(() => []), detach: vi.fn(), answer: vi.fn() };
  registerQuestionIpc(bridge as unknown as Bridge, { questions } as unknown as ShellServices);
  const sender = Object.assign(new EventEmitter(), { id: 7 });
  for (const _again of [1, 2]) await handlers.get("remote:questions-attach")?.({ sender }, {});
  sender.emit(event, details);
  expect(questions.detach.mock.calls).toEqual(gone ? [[7]] : []);
});
