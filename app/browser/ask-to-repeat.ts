import { type BaseWindow, dialog } from "electron";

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
