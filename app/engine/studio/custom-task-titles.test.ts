/*
 * Follows title events with a client that just records its calls: a matching title or a task the
 * person never named causes no request, while a differing title is answered with a PATCH that puts
 * the person's back.
 */
import { expect, test } from "vitest";
import type { EngineEvent } from "../../bridge/engine-events.ts";
import { createCustomTitles } from "./custom-task-titles.ts";

test("the person's title for a task wins over the engine's", () => {
  const asked: unknown[] = [];
  const names = createCustomTitles({
    async call(...request) {
      asked.push(request);
      return null;
    },
  });
  const retitled = (id: string, title: string) =>
    names.follow({ type: "session.updated", directory: "/shop", properties: { info: { id, title } } } as EngineEvent);
  names.give("ses_a", "Mine");
  retitled("ses_a", "Mine");
  retitled("ses_b", "Made up");
  expect(asked).toEqual([]);
  retitled("ses_a", "Made up");
  expect(asked).toEqual([["PATCH", "/session/ses_a", { dir: "/shop", body: { title: "Mine" } }]]);
});
