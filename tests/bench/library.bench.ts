/*
 * Measures whether typing into the library's search stays cheap when there are many outputs. Two
 * accounts are filled on the same server, one with 100 workspaces and one with a single one, and
 * each gets its own browser with the library open. The setup returns a function for each, which
 * types one letter and reports the CPU time of that page.
 */
import type { RpcStub } from "capnweb";
import { chromium } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { Workspace } from "../../server-api/index.ts";
import { newPerson } from "../accounts.ts";
import { compare } from "../benchmark.ts";
import { launch, type Running, until } from "../launch.ts";
import { afterFile } from "../test-cleanup.ts";

/**
 * The titles repeat these words with a number, so output 8 is "Menu 8". Only "Quarterly review"
 * has a q, which makes 4 of 30 titles in a workspace.
 */
const WORDS = ["Bread orders", "Menu", "Quarterly review", "Floor plan", "Rota", "Guest list", "Price list"];
const IN_EACH_WORKSPACE = 30;
let app: Running;

/** Creates an account with this many outputs, and measures the page's CPU time per character typed into the library's search. */
async function libraryOf(name: string, workspaces: number) {
  const { account, token } = await newPerson(app, name);
  for (let number = 0; number < workspaces; number++) {
    const workspace = (await account.newBrimlo()) as unknown as RpcStub<Workspace>;
    const titles = Array.from({ length: IN_EACH_WORKSPACE }, (_, output) => `${WORDS[output % WORDS.length]} ${output}`);
    await Promise.all(titles.map((title) => workspace.createBrimlo(title)));
  }
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  // The browser has to outlive this function, because the returned one still types into its page.
  afterFile(() => browser.close());
  const page = await browser.newPage({ viewport: { width: 1280, height: 840 } });
  // Runs before the page's own scripts, so the library opens signed in.
  await page.addInitScript((token) => localStorage.setItem("authToken", token), token);
  await page.goto(`${app.server}/outputs`);
  const all = String(workspaces * IN_EACH_WORKSPACE);
  // The tab's title holds the number of outputs. For 100 workspaces, this waits for "3000", so
  // that no measurement starts on a partly loaded list.
  await until(async () => expect(await page.getByRole("tab", { name: "All" }).getAttribute("title")).toBe(all), 60_000);
  const devtools = await page.context().newCDPSession(page);
  await devtools.send("Performance.enable", { timeDomain: "threadTicks" });
  const worked = async () => {
    const { metrics } = await devtools.send("Performance.getMetrics");
    return metrics.find((metric) => metric.name === "TaskDuration")!.value;
  };
  const search = page.getByLabel("Search files");
  // Waits for the next frame and 50 ms more, so the work that a letter causes falls between the
  // two readings.
  const drawn = () => page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done, 50))));
  return async () => {
    // The field is emptied first, so each round types a first letter. The wait before the reading
    // keeps the work for emptying it out of the result.
    await search.fill("");
    await search.focus();
    await drawn();
    const before = await worked();
    await page.keyboard.press("q");
    await drawn();
    return (await worked()) - before;
  };
}
let long: () => Promise<number>;
let short: () => Promise<number>;

beforeAll(async () => {
  app = await launch();
  [long, short] = [await libraryOf("ada", 100), await libraryOf("noor", 1)];
}, 200_000);

test("a character typed into the library's search", () =>
  compare({
    name: "The page's work for a letter typed into the search of 3,000 outputs, against 30",
    limit: 3,
    ours: () => long(),
    bare: () => short(),
  }));
