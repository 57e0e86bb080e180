/** The bridge script of the password window: its page can give one answer and nothing else. */
import { contextBridge, ipcRenderer } from "electron";

const ANSWER = "ssh-password:answer";

contextBridge.exposeInMainWorld("velmoPrompt", {
  submit: (password: unknown, remember: unknown) =>
    ipcRenderer.send(ANSWER, { password: String(password ?? ""), remember: Boolean(remember) }),
  cancel: () => ipcRenderer.send(ANSWER, null),
});
