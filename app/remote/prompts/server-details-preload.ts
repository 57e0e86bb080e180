/** Preload script of the server details window: lets its page send one answer, and nothing else. */
import { contextBridge, ipcRenderer } from "electron";

const ANSWER = "server-details:answer";
const text = (value: unknown) => String(value ?? "");

contextBridge.exposeInMainWorld("velmoDetails", {
  submit: (name: unknown, host: unknown, port: unknown, username: unknown) =>
    ipcRenderer.send(ANSWER, { name: text(name), host: text(host), port: text(port), username: text(username) }),
  cancel: () => ipcRenderer.send(ANSWER, null),
});
