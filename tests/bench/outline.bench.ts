import { beforeAll, expect, test } from "vitest";
import { startAgentBrowser } from "../agent-browser.ts";
import { compare } from "../benchmark.ts";

let running: Awaited<ReturnType<typeof startAgentBrowser>>;
beforeAll(async () => {
  running = await startAgentBrowser();
});

async function time(work: () => Promise<unknown>): Promise<number> {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}

test("the outline of a large page", async () => {
  const { agent, tabs, page } = running;
  const rows = Array.from(
    { length: 1_250 },
    (_, at) => `<li><a href="#${at}">Tea ${at}</a> <b>new</b> <button>Look</button></li>`,
  );
  await agent.call("tabs_create", { url: page(`<title>Teas</title><ul style="list-style: none">${rows.join("")}</ul>`) });
  const { contents } = tabs.inspect(tabs.list()[0]!.id)!;
  const outline = async () => {
    const { text } = await agent.call("read_page", { max_chars: 200_000 });
    expect(text).toContain('link "Tea 1249"');
  };
  await outline();
  await compare({
    name: "The outline of a page of 5,000 elements, against Chromium's bare accessibility tree of it",
    limit: 2,
    bare: () => time(() => contents.debugger.sendCommand("Accessibility.getFullAXTree")),
    ours: () => time(outline),
  });
});
