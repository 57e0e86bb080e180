/** Preload script of the contract tests. */
import { contextBridge, ipcRenderer, webUtils } from "electron";

contextBridge.exposeInMainWorld("contract", {
  echoPath: (file: File) => ipcRenderer.invoke("contract:echo", { path: webUtils.getPathForFile(file) }),
});
