/** What the person is asked about their own steps in the side panel's browser, at once and apart from the agent's questions. */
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

/** What every browser asks before it reloads a page that answered a form. */
export const askToRepeat = (window: BaseWindow) =>
  agrees(
    window,
    "Send the form again?",
    "This page answers a form that was sent. Reloading it sends the form again, which may repeat an order or a message.",
    ["Cancel", "Send again"],
  );

export const askToLeave = (window: BaseWindow) => agrees(window, "Leave this page?", PAGE_ASKS, ["Stay", "Leave"]);
