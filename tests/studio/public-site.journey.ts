/** Pages for visitors without an account: the landing page, and pages without the studio. */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, type BrowserContextOptions, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import { launch, type Running, until } from "../launch.ts";

let app: Running;
let browser: Browser;
beforeAll(async () => {
  app = await launch();
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
});
afterAll(() => browser?.close());

async function visit(path: string, options: BrowserContextOptions = {}, token = "") {
  const context = await browser.newContext(options);
  onTestFinished(() => context.close());
  if (token) await context.addInitScript((token) => localStorage.setItem("authToken", token), token);
  const page = await context.newPage();
  await page.goto(app.server + path);
  return page;
}

test("all links between public pages work", async () => {
  const downloads = join(app.home, "config/Velmo Test/Local Server Data/downloads");
  mkdirSync(downloads, { recursive: true });
  for (const name of ["Velmo-Mac.dmg", "Velmo-Win.exe"]) writeFileSync(join(downloads, name), "installer");
  const studio = await (await fetch(`${app.server}/workspace/x`)).text();
  const studioPages = /^\/(login|signup|profile|privacy|terms|startups\/(signin|signup|dashboard|apply))?$/;

  const pages = new Map<string, Promise<string>>();
  const read = (path: string) => {
    const known = pages.get(path);
    if (known) return known;
    const text = fetch(app.server + path).then(async (answer) => (answer.ok ? answer.text() : `status ${answer.status}`));
    pages.set(path, text);
    return text;
  };
  const broken: string[] = [];
  const seen = new Set<string>();
  async function follow(from: string, address: string) {
    const { origin, pathname, hash } = new URL(address, app.server + from);
    if (origin !== app.server || seen.has(pathname + hash)) return;
    seen.add(pathname + hash);
    const text = await read(pathname);
    const isStudio = text === studio;
    if (text.startsWith("status") || isStudio !== studioPages.test(pathname)) broken.push(`${from} → ${pathname}`);
    if (isStudio) return;
    if (hash && !text.includes(`id="${hash.slice(1)}"`)) broken.push(`${from} → ${pathname}${hash}`);
    const links = text.startsWith("<!doctype") ? text.matchAll(/<(?:a|link|script)\b[^>]*?\s(?:href|src)="([^"]+)"/g) : [];
    for (const [, link = ""] of links) await follow(pathname, link);
  }
  const sitemap = await read("/sitemap.xml");
  for (const [, address = ""] of sitemap.matchAll(/<loc>([^<]+)/g)) await follow("/sitemap.xml", new URL(address).pathname);
  expect(broken).toEqual([]);
  expect([...seen]).toEqual(
    expect.arrayContaining(["/help/", "/data-deletion.html", "/llms.txt", "/developers/samples/support-triage/triage.mjs"]),
  );
  for (const form of ["desktop", "mobile"])
    expect(await read(`/startups/guide/velmo-for-startups-user-guide-${form}.pdf`)).toMatch(/^%PDF/);
});

test("no page is wider than a small phone", async () => {
  const wide: string[] = [];
  const page = await visit("/", { viewport: { width: 320, height: 640 } });
  const paths = ["/about/", "/models/", "/help/", "/support/", "/startups", "/startups/api-docs", "/privacy", "/terms"];
  for (const path of ["/", ...paths, "/data-deletion", "/developers/", "/developers/quickstart/", "/developers/reference/"]) {
    await page.goto(app.server + path);
    await page.getByRole("heading", { level: 1 }).first().waitFor();
    const beyond = await page.locator("body *:not(svg *)").evaluateAll((all) => {
      // Images and scrolling containers may be wider than their visible part.
      const scrolls = (element: Element | null): boolean =>
        element !== null &&
        element !== document.body &&
        (getComputedStyle(element).overflowX !== "visible" || scrolls(element.parentElement));
      return all
        .filter((element) => element.getBoundingClientRect().right > 320.5 && !scrolls(element))
        .map(
          (element) =>
            `${element.localName} ${element.textContent?.trim().slice(0, 30)} ${element.getBoundingClientRect().right}`,
        );
    });
    wide.push(...beyond.map((element) => `${path}: ${element}`));
  }
  expect(wide).toEqual([]);
});

test("help filters articles while the person types, and highlights the current one", async () => {
  const page = await visit("/help/", { viewport: { width: 1280, height: 600 } });
  const field = page.getByLabel("Search help articles");
  const shown = () => page.locator("article:visible h3").allTextContents();
  const marked = () => page.locator(".side [aria-current]").allTextContents();
  const all = await shown();
  expect(all).toHaveLength(27);

  await field.fill(" SSH ");
  expect(await shown()).toEqual(["Work in the cloud or on this computer", "Working on a server over SSH"]);
  expect(await page.locator(".side li:visible, .side h2:visible").allTextContents()).toEqual([
    "Desktop app",
    "Cloud or this computer",
    "Servers and SSH",
  ]);
  await field.fill("zeppelin");
  await page.getByText("No articles match your search.").waitFor();
  expect([await shown(), await page.locator(".side h2:visible, #topics:visible").count()]).toEqual([[], 0]);
  await field.fill("");
  expect(await shown()).toEqual(all);
  expect(await page.getByText("No articles match your search.").isVisible()).toBe(false);

  await field.fill("hands or eyes");
  expect(await shown()).toEqual(["Read a reply aloud"]);
  await page.getByRole("article").getByRole("link", { name: "voice mode" }).click();
  await until(async () => expect(await marked()).toEqual(["Voice mode"]));
  expect(await shown()).toEqual(all);

  await page.getByRole("link", { name: "Zoom" }).click();
  await until(async () => expect(await marked()).toEqual(["Zoom"]));
  await page.evaluate(() => scrollTo({ top: document.body.scrollHeight, behavior: "instant" }));
  await until(async () => expect(await marked()).toEqual(["Layout and appearance"]));
  expect(await page.locator(".side [aria-current]").evaluate((link) => link.getBoundingClientRect().bottom <= innerHeight)).toBe(
    true,
  );
});

test("the startups page recognizes signed-in founders, and offers phones their own guide", async () => {
  const account = (page: Awaited<ReturnType<typeof visit>>) => page.locator("#account-link");
  const guides = (page: Awaited<ReturnType<typeof visit>>) =>
    page
      .locator("[data-guide]")
      .evaluateAll((links) => [...new Set(links.map((link) => /(\w+)\.pdf$/.exec((link as HTMLAnchorElement).href)?.[1]))]);
  const plain = await visit("/startups", { javaScriptEnabled: false });
  expect([await account(plain).textContent(), await guides(plain)]).toEqual(["Sign in", ["desktop"]]);
  const founder = await visit("/startups", { viewport: { width: 390, height: 800 } }, "token");
  expect([await account(founder).textContent(), await guides(founder)]).toEqual(["Your dashboard", ["mobile"]]);
  expect(await account(founder).getAttribute("href")).toMatch(/\/startups\/dashboard$/);

  const about = await visit("/about", { javaScriptEnabled: false });
  await about.getByRole("heading", { name: "An intelligence company." }).waitFor();
});

test("the benchmark chart highlights one model on hover, and keeps it highlighted after a click", async () => {
  const page = await visit("/#benchmarks");
  const chart = page.getByRole("img", { name: /^Spider chart of 10 evaluations/ });
  const shows = (series: string) =>
    until(async () => expect(await chart.locator("g.primary").getAttribute("data-series")).toBe(series));
  const model = (name: string) => page.getByRole("button", { name });
  await until(async () =>
    expect(await chart.evaluate((element) => element.getBoundingClientRect().top < innerHeight)).toBe(true),
  );
  await shows("velmo");
  expect(await chart.locator("g.compare").count()).toBe(5);

  await model("GLM 5.2").hover();
  await page.getByText("Showing GLM 5.2 on its own.").waitFor();
  await shows("glm");
  expect(await chart.locator("g.ghost").count()).toBe(5);
  await model("Claude Fable 5").click();
  await model("GLM 5.2").hover();
  await shows("glm");
  await chart.getByText("MMMU Pro").hover();
  await shows("claude");
  await page
    .getByText(
      "MMMU Pro · Vision Velmo (target) 74 · Nemotron 3 Ultra 66 · GLM 5.2 62 · GPT 5.6 Sol 76 · Claude Fable 5 78 · Sarvam",
    )
    .waitFor();
  await model("Claude Fable 5").click();
  await page.getByRole("link", { name: "Published model cards" }).hover();
  await shows("velmo");

  await page.getByRole("img", { name: /^A pottery studio asks Velmo/ }).waitFor();
  await model("Get Pro").click();
  await page.getByRole("dialog").getByRole("button", { name: "Create account" }).waitFor();
});
