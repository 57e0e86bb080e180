import { join } from "node:path";
import react from "@vitejs/plugin-react";
import type { Page } from "playwright-core";
import { build } from "vite";

const root = join(import.meta.dirname, "..");

/** Puts a part of the studio into a running application's page in place of what it shows, built from a file of `parts/`. */
export async function showPart(page: Page, name: string): Promise<void> {
  // The page's React is the one that people get.
  process.env.NODE_ENV = "production";
  const built = await build({
    configFile: false,
    publicDir: false,
    logLevel: "warn",
    plugins: [react()],
    define: { "process.env.NODE_ENV": '"production"' },
    build: {
      write: false,
      target: "chrome140",
      lib: { entry: join(root, "tests/parts", `${name}.tsx`), formats: ["iife"], name: "part" },
    },
  });
  const files = [built].flat().flatMap((result) => ("output" in result ? result.output : []));
  for (const file of files) {
    if (file.type === "asset") await page.addStyleTag({ content: String(file.source) });
  }
  // Evaluated from outside: the page's own rules let no such script in.
  for (const file of files) if (file.type === "chunk") await page.evaluate(file.code);
}
