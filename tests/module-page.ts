import { join } from "node:path";
import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { afterFile } from "./test-cleanup.ts";

const studio = join(import.meta.dirname, "../app/web");

/** An empty page with modules of the studio as the global `part`, for tests that need a browser's parser, canvas or compression. */
export async function openModulePage(...modules: string[]): Promise<Page> {
  const contents = modules.map((name) => `export * from ${JSON.stringify(`./${name}`)};`).join("\n");
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: studio },
    bundle: true,
    write: false,
    format: "iife",
    globalName: "part",
    target: "chrome140",
  });
  const browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  afterFile(() => browser.close());
  const page = await browser.newPage();
  await page.evaluate(`${outputFiles[0]!.text}; globalThis.part = part;`);
  return page;
}
