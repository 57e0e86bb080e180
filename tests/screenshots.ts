/** Pictures of what a journey passes, for people: they are taken only where VELMO_LOOK names a folder, and are kept there. */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";

const folder = process.env.VELMO_LOOK;

export async function look(page: Page, name: string) {
  if (!folder) return;
  mkdirSync(folder, { recursive: true });
  // What moves comes to rest first.
  await page.waitForTimeout(600);
  await page.screenshot({ path: join(folder, `${name}.png`) });
}

/** In both themes. */
export async function lookInThemes(page: Page, name: string) {
  if (!folder) return;
  for (const colorScheme of ["dark", "light"] as const) {
    await page.emulateMedia({ colorScheme });
    await look(page, `${name}-${colorScheme}`);
  }
}

/** In both themes, in a small window and in one of the usual size, which it keeps. */
export async function lookInSizes(page: Page, name: string) {
  if (!folder) return;
  for (const [width, height] of [
    [900, 600],
    [1280, 840],
  ] as const) {
    await page.setViewportSize({ width, height });
    await lookInThemes(page, `${name}-${width}`);
  }
}
