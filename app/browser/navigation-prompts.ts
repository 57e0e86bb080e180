/**
 * Confirmation dialogs for the person's own navigation in the side panel. They open immediately, outside the queue of the agent's
 * questions.
 */
import { type BaseWindow, dialog } from "electron";

export const PAGE_ASKS = "The page says that what was entered there may not be saved.";

async function agrees(
  window: BaseWindow,
  message: string,
  detail: string,
  buttons: [string, string],
  signal?: AbortSignal,
): Promise<boolean> {
  const { response } = await dialog.showMessageBox(window, {
    message,
    detail,
    buttons,
    cancelId: 0,
    defaultId: 0,
    noLink: true,
    ...(signal && { signal }),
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

/** `silent` is set if the page doesn't respond, and closes the dialog when it aborts. */
export const askToLeave = (window: BaseWindow, silent?: AbortSignal) =>
  silent
    ? agrees(window, "This page doesn’t answer. Close it all the same?", "Unsaved text in it is lost.", ["Wait", "Close"], silent)
    : agrees(window, "Leave this page?", PAGE_ASKS, ["Stay", "Leave"]);
