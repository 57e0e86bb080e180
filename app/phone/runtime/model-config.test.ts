/*
 * Feeds a commented sample configuration through stripJsonComments, JSON.parse and
 * velmoRuntimeConfig, as modelRoute does, then checks the result twice. Searches over the
 * serialized text cover every depth, including the default and nodes records that stay in the
 * output, and toMatchObject checks how single roles were merged.
 */
import { expect, test } from "vitest";
import { stripJsonComments, velmoRuntimeConfig } from "./model-config.ts";

/**
 * The comma after "other-pro" becomes a trailing one only once the comment behind it is gone, so
 * commas must be removed second. The docs string must survive both passes.
 */
const SHIPPED = `{
  // Where it thinks.
  "default": { "provider": "google", "model": "gemini-pro", "thinking_level": "high", "limits": { "calls": 3, "seconds": 9 } },
  "nodes": {
    "planner": { "model": "Some-Lite", "limits": { "calls": 5 } },
    "validator_pixel_safety_net": { "model": "other-pro", /* odd */ },
    "hopper": { "model": "velmo/own", "stops": ["a", ], },
  },
  "explorer_mode": "flash",
  "search": [{ "enable_grounding": true, "thinking_level": 1 }],
  "docs": "https://example.com/a//b, ]", // at last
}`;

test("replaces all models with those of the person's account, and preserves other settings", () => {
  const config = velmoRuntimeConfig(JSON.parse(stripJsonComments(SHIPPED)));
  const all = JSON.stringify(config);
  expect([...new Set(all.match(/"model":"[^"]*"/g))].sort()).toEqual([
    '"model":"velmo/fast"',
    '"model":"velmo/own"',
    '"model":"velmo/pro-plus"',
  ]);
  expect(new Set(all.match(/"provider":"[^"]*"/g))).toEqual(new Set(['"provider":"openai"']));
  expect(all).not.toContain("thinking_level");
  const light = { provider: "openai", model: "velmo/fast", temperature: 0 };
  // The planner's own calls value 5 replaces the default 3, while seconds 9 is inherited because
  // limits merges one level deep.
  expect(config).toMatchObject({
    planner: { provider: "openai", model: "velmo/fast", limits: { calls: 5, seconds: 9 } },
    explorer: { model: "velmo/pro-plus", limits: { calls: 3 } },
    utils: { hopper: { model: "velmo/own", stops: ["a"] }, outputter: { model: "velmo/pro-plus" } },
    validator_pixel_safety_net: { ...light, model: "velmo/pro-plus", fallback: light },
    planner_validation: { ...light, fallback: light },
    explorer_mode: "pro",
    search: [{ enable_grounding: false }],
    docs: "https://example.com/a//b, ]",
  });
});
