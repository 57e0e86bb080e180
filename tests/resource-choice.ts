import type { Page } from "playwright-core";
import { until } from "./launch.ts";

/**
 * Selects a resource on a service's page in the dialog. The page is in a frame that grows and moves when its list arrives, so that a click
 * may miss the choice.
 */
export const chooseResource = (page: Page, name: string) =>
  until(() => page.frameLocator('iframe[title="Resource configurator"]').getByRole("radio", { name }).check({ timeout: 10_000 }));
