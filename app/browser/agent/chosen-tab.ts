/** The tab of a tool call, and helpers shared by the browser tools. */
import { setTimeout as pause } from "node:timers/promises";
import type { WebContents } from "electron";
import type { ToolResult } from "../../tools/tool-server.ts";
import { guardOf } from "../before-unload.ts";
import { dialogOf } from "../page-connection.ts";
import type { AgentTabs } from "../side-browser.ts";

const LOAD_WAIT_MS = 15_000;

export type ChosenTab = {
  id: string;
  tabs: AgentTabs;
  page: WebContents;
  /** Id of the document that the tab showed when it was chosen. */
  visit: number;
  /** The task that the call belongs to, or null if unknown. */
  task: string | null;
};

export const failure = (text: string): ToolResult => ({ text, isError: true });

/** Whether the tab still shows the same document. The agent's permission was checked for that one only. */
export const isStillThere = ({ id, tabs, visit }: Pick<ChosenTab, "id" | "tabs" | "visit">) => tabs.inspect(id)?.visit === visit;

/** Parses a number or numeric text, limited to the tool's range. */
export function numberFrom(value: unknown, { usual, least, most }: { usual: number; least: number; most: number }): number {
  const given = typeof value === "number" ? value : typeof value === "string" && value.trim() ? Number(value) : Number.NaN;
  return Number.isNaN(given) ? usual : Math.min(most, Math.max(least, Math.round(given)));
}

/** Waits until the load that was just started has finished, at most `limit` ms. */
export async function waitForLoad(page: WebContents, limit = LOAD_WAIT_MS) {
  const end = Date.now() + limit;
  let isRefused = false;
  const refused = () => {
    isRefused = true;
  };
  page.once("did-fail-load", refused);
  await pause(150);
  // A new page may not have started to load yet. A page with an open dialog continues only when the person closes the dialog.
  const isOnItsWay = () => !page.isDestroyed() && (page.isLoading() || (!page.getURL() && !isRefused)) && dialogOf(page) === null;
  while (isOnItsWay() && Date.now() < end) await pause(50);
  page.off("did-fail-load", refused);
  // If the person confirmed leaving the previous page, the load starts only now.
  if (await guardOf(page)?.isAsked()) await waitForLoad(page, limit);
}
