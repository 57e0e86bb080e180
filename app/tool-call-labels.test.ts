/*
 * Checks that the chat's phrases keep up with the agent's tools. Each tool's name is joined to the
 * key of its server, and its phrase is compared with the general one made from that name. `TOOLS`
 * is typed by the server keys, so a new key without an entry here is a type error.
 */
import { expect, test } from "vitest";
import { BROWSER_TOOLS } from "./browser/agent/tool-definitions.ts";
import { CAPTURE_TOOL } from "./browser/capture/agent-tools.ts";
import { BUILD_TOOLS } from "./builds/agent-tools.ts";
import { TOOLS as TOOLCHAIN_TOOLS } from "./builds/toolchains/agent-tools.ts";
import type { MCP_KEYS } from "./engine/engine.ts";
import { PREVIEW_TOOLS } from "./local-work/tools/agent-tools.ts";
import { FILE_TOOL } from "./phone/phone-server.ts";
import { REFERENCE_TOOLS } from "./references/agent-tools.ts";
import { REMOTE_TOOLS } from "./remote/agent-tools/tool-definitions.ts";
import { toolPhrase } from "./web/task/tool-call-labels.ts";

/** The tools of each server, except those of `velmo_mobile`, which an external program defines. */
const TOOLS: Record<Exclude<(typeof MCP_KEYS)[number], "velmo_mobile">, readonly { name: string }[]> = {
  velmo_screenshots: [CAPTURE_TOOL],
  velmo_browser: BROWSER_TOOLS,
  ooahz_gczmf: [FILE_TOOL],
  velmo_preview: PREVIEW_TOOLS,
  velmo_build: BUILD_TOOLS,
  velmo_reference: REFERENCE_TOOLS,
  velmo_toolchains: TOOLCHAIN_TOOLS,
  velmo_remote: REMOTE_TOOLS,
};

test("the chat has a phrase for each of the agent's tools", () => {
  // For example, a tool `open_page` of `velmo_browser` becomes `velmo_browser_open_page`, and its
  // general phrase would be `used browser open page`.
  const tools = Object.entries(TOOLS).flatMap(([key, own]) => own.map(({ name }) => `${key}_${name}`));
  // Without a phrase, the chat shows the name of the tool.
  const nameless = tools.filter((tool) => toolPhrase(tool).done === `used ${tool.replace(/^velmo_/, "").replaceAll("_", " ")}`);
  expect(nameless).toEqual([]);
});
