import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { atEnd } from "./at-end.ts";

/** An empty page with a module of the studio as `part`, for what needs a page's own parser, canvas or compression. */
export async function pageWith(module: string): Promise<Page> {
  const { outputFiles } = await build({
    entryPoints: [module],
    bundle: true,
    write: false,
    format: "iife",
    globalName: "part",
    target: "chrome140",
  });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  atEnd(() => browser.close());
  const page = await browser.newPage();
  await page.evaluate(`${outputFiles[0]!.text}; globalThis.part = part;`);
  return page;
}
