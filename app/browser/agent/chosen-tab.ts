/** The tab that a tool call works in, and what its tools share. */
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
  /** The document that was there when the tab was chosen. */
  visit: number;
  /** The task whose agent makes the call, where that can be told. */
  task: string | null;
};

export const failure = (text: string): ToolResult => ({ text, isError: true });

/** Whether the tab still shows the document that the agent was let in to. */
export const isStillThere = ({ id, tabs, visit }: Pick<ChosenTab, "id" | "tabs" | "visit">) => tabs.inspect(id)?.visit === visit;

/** A number that was given as one or as text, within the tool's range. */
export function numberFrom(value: unknown, { usual, least, most }: { usual: number; least: number; most: number }): number {
  const given = typeof value === "number" ? value : typeof value === "string" && value.trim() ? Number(value) : Number.NaN;
  return Number.isNaN(given) ? usual : Math.min(most, Math.max(least, Math.round(given)));
}

/** Waits until a load that was just asked for is over, for so long at most. */
export async function waitForLoad(page: WebContents, limit = LOAD_WAIT_MS) {
  const end = Date.now() + limit;
  let isRefused = false;
  const refused = () => {
    isRefused = true;
  };
  page.once("did-fail-load", refused);
  await pause(150);
  // A new page may not even have begun. One that shows a dialog of its own goes on only when that is answered.
  const isOnItsWay = () => !page.isDestroyed() && (page.isLoading() || (!page.getURL() && !isRefused)) && dialogOf(page) === null;
  while (isOnItsWay() && Date.now() < end) await pause(50);
  page.off("did-fail-load", refused);
  // The person may have been asked whether to leave the page before.
  if (await guardOf(page)?.isAsked()) await waitForLoad(page, limit);
}
