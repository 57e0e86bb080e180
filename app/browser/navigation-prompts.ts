/**
 * Confirmation dialogs for the person's own navigation in the side panel. They open immediately, outside the queue of the agent's
 * questions.
 */
import { type BaseWindow, dialog } from "electron";

export const PAGE_ASKS = "The page says that what was entered there may not be saved.";

async function agrees(window: BaseWindow, message: string, detail: string, buttons: [string, string]): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    message,
    detail,
    buttons,
    cancelId: 0,
    defaultId: 0,
    noLink: true,
  });
  return response === 1;
}

/** The usual browser prompt before reloading the response to a form. */
export const askToRepeat = (window: BaseWindow) =>
  agrees(
    window,
    "Send the form again?",
    "This page answers a form that was sent. Reloading it sends the form again, which may repeat an order or a message.",
    ["Cancel", "Send again"],
  );

export const askToLeave = (window: BaseWindow) => agrees(window, "Leave this page?", PAGE_ASKS, ["Stay", "Leave"]);
