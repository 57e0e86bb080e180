/** Preload script of the password window: lets its page send one answer, and nothing else. */
import { contextBridge, ipcRenderer } from "electron";

const ANSWER = "ssh-password:answer";

contextBridge.exposeInMainWorld("velmoPrompt", {
  submit: (password: unknown, remember: unknown) =>
    ipcRenderer.send(ANSWER, { password: String(password ?? ""), remember: Boolean(remember) }),
  cancel: () => ipcRenderer.send(ANSWER, null),
});
