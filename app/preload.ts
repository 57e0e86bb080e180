/** Preload script: exposes `velmoDesktop` to the page. Each member sends or receives one message on one named channel. */
import { contextBridge, ipcRenderer, webUtils } from "electron";
import { velmoDesktop, velmoOffline } from "./bridge/channels.ts";

type Member = {
  kind: "request" | "send" | "event";
  channel: string;
  shape?: (...args: unknown[]) => unknown;
  hasFile?: true;
};
type Callback = (payload: unknown) => void;

function subscribe(channel: string, callback: Callback) {
  const listener = (_event: unknown, payload: unknown) => callback(payload);
  ipcRenderer.on(channel, listener);
  return () => {
    ipcRenderer.removeListener(channel, listener);
  };
}

/** Replaces the field `file` with the file's path, or with null if it is no `File`, so that a page can't name a path itself. */
function withPath(payload: { file: unknown }) {
  return { ...payload, file: payload.file instanceof File ? webUtils.getPathForFile(payload.file) : null };
}

function offer(table: object): object {
  const member = table as Member;
  switch (member.kind) {
    case "request":
      return (...args: unknown[]) => {
        const payload = member.shape?.(...args);
        return ipcRenderer.invoke(member.channel, member.hasFile ? withPath(payload as { file: unknown }) : payload);
      };
    case "send":
      return (...args: unknown[]) => ipcRenderer.send(member.channel, member.shape?.(...args));
    case "event":
      return (callback: Callback) => subscribe(member.channel, callback);
    default:
      return Object.fromEntries(Object.entries(table).map(([name, item]) => [name, offer(item)]));
  }
}

let fullscreen = false;
ipcRenderer.on("shell:fullscreen", (_event: unknown, on: unknown) => {
  fullscreen = Boolean(on);
});

const SURFACE = "--velmo-surface=";
contextBridge.exposeInMainWorld("velmoDesktop", {
  ...offer(velmoDesktop),
  // Call the listener immediately, because a page may subscribe after the last change.
  onFullscreenChange(callback: Callback) {
    const stop = subscribe("shell:fullscreen", (on) => callback(Boolean(on)));
    callback(fullscreen);
    return stop;
  },
  version: process.env.npm_package_version ?? "1.0.0",
  surface: process.argv.find((item) => item.startsWith(SURFACE))?.slice(SURFACE.length) ?? "home",
  isAdditionalWindow: process.argv.includes("--velmo-additional-window"),
  chrome: "inset",
  platform: process.platform,
});
contextBridge.exposeInMainWorld("velmoOffline", offer(velmoOffline));
