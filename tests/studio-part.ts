import { join } from "node:path";
import react from "@vitejs/plugin-react";
import type { Page } from "playwright-core";
import { build } from "vite";

const root = join(import.meta.dirname, "..");

/** Replaces the content of a running application's page with a component of `parts/`. */
export async function showPart(page: Page, name: string): Promise<void> {
  // Use React's production build, as in releases.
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
  // Evaluated through DevTools, since the page's Content Security Policy blocks such scripts.
  for (const file of files) if (file.type === "chunk") await page.evaluate(file.code);
}
