/** Screenshots for visual review. They are taken only if VELMO_LOOK is set, and saved in that folder. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";

const folder = process.env.VELMO_LOOK;

export async function takeScreenshot(page: Page, name: string) {
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  // Wait for the end of animations.
  await page.waitForTimeout(600);
  await page.screenshot({ path: join(folder, `${name}.png`) });
}

/** Screenshots in both themes. */
export async function takeThemeScreenshots(page: Page, name: string) {
  if (!folder) return;
  for (const colorScheme of ["dark", "light"] as const) {
    await page.emulateMedia({ colorScheme });
    await takeScreenshot(page, `${name}-${colorScheme}`);
  }
}

/** Screenshots in both themes, in a small window and then in one of the usual size, which is kept. */
export async function takeSizeScreenshots(page: Page, name: string) {
  if (!folder) return;
  for (const [width, height] of [
    [900, 600],
    [1280, 840],
  ] as const) {
    await page.setViewportSize({ width, height });
    await takeThemeScreenshots(page, `${name}-${width}`);
  }
}
