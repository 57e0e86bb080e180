/** What the person is asked about their own steps in the side panel's browser, at once and apart from the agent's questions. */
import { type BaseWindow, dialog } from "electron";
import { describeLost, PAGE_ASKS } from "./lost-words.ts";
import type { Written } from "./typed-words.ts";

/** The question of every browser before a page is loaded anew that came after a form was sent. */
export async function askToRepeat(window: BaseWindow): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    message: "Send the form again?",
    detail: "This page answers a form that was sent. Reloading it sends the form again, which may repeat an order or a message.",
    buttons: ["Cancel", "Send again"],
    cancelId: 0,
    defaultId: 0,
  });
  return response === 1;
}

export async function askToLose(window: BaseWindow, lost: readonly Written[], isQuitting = false): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    message: isQuitting ? "Quit Velmo?" : "Leave this page?",
    detail: lost.length ? describeLost(lost) : PAGE_ASKS,
    buttons: isQuitting ? ["Keep Velmo open", "Quit"] : ["Stay", "Leave"],
    cancelId: 0,
    defaultId: 0,
  });
  return response === 1;
}
