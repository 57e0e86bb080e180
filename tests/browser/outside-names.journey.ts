/*
 * Loads pages in a hidden Electron window whose session goes through useOutsideProxy, with a rule
 * that refuses each host it is asked about. Two records are compared at the end: the hosts that
 * the rule was asked about, and the names in Chromium's own network log, which is read after the
 * browsers have closed.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { app, BrowserWindow, session } from "electron";
import { expect, test } from "vitest";
import { useOutsideProxy } from "../../app/browser/outside-proxy.ts";
import { closeBrowsers } from "../../host/browsers.ts";
import { newHome } from "../launch.ts";
import { startPageServer } from "../page-server.ts";

test("a page behind the proxy can't send data in host names: Chromium resolves only those of this computer", async () => {
  const home = newHome();
  const log = join(home, "network.json");
  // Without a listener, Electron quits when the last window closes, which would be before the
  // final checks.
  app.on("window-all-closed", () => {});
  app.setPath("userData", home);
  app.commandLine.appendSwitch(`log-net-log=${log}`);
  const server = await startPageServer();
  const partition = "persist:pages";
  const asked = new Set<string>();
  // `add` returns the set, which is truthy, so the rule notes the host and answers false.
  const mayReach = (host: string) => asked.add(host) && false;
  const ownUrl = server.page("<title>Own page</title>");
  await useOutsideProxy(session.fromPartition(partition), { mayReach, isOwnPort: () => true }, ownUrl);
  const { webContents } = new BrowserWindow({ show: false, webPreferences: { partition } });
  for (const host of ["localhost", "shop.localhost", "127.0.0.1", "[::1]"])
    await webContents.loadURL(ownUrl.replace("127.0.0.1", host));
  await webContents.loadURL(
    server.page(`<link rel="dns-prefetch" href="//secret-link.example"><img src="http://secret-image.example">`),
  );
  await webContents.executeJavaScript(`new Promise((resolve) => {
    const iceServers = [{ urls: "turn:secret-turn.example?transport=tcp", username: "a", credential: "a" }];
    const peer = new RTCPeerConnection({ iceServers });
    peer.onicecandidateerror = resolve;
    peer.createDataChannel("");
    peer.setLocalDescription();
  }).then(() => {})`);
  await closeBrowsers();
  expect([...asked].sort()).toEqual(["secret-image.example", "secret-turn.example"]);
  // `\w` doesn't match a dot, so secret-image.example is found as secret-image. The prefetched
  // secret-link may be in neither record.
  const namesInChromium = new Set(readFileSync(log, "utf8").match(/secret-\w+/g));
  expect([...namesInChromium]).toEqual(["secret-image"]);
});
