import { rmSync } from "node:fs";
import { join } from "node:path";
import {
  app,
  type BaseWindow,
  clipboard,
  type DownloadItem,
  Menu,
  safeStorage,
  session,
  type WebContents,
  WebContentsView,
} from "electron";
import { createPasswordVault } from "../common/password-vault.ts";
import type { Windows } from "../window/main-window.ts";
import { openExternal } from "../window/navigation-guards.ts";
import { ALLOWED_PERMISSIONS } from "../window/permissions.ts";
import { browserUserAgent, toBrowserUrl, toVelmoAppUrl } from "./addresses.ts";
import { contextMenu } from "./context-menu.ts";
import { recordDownload } from "./downloads.ts";
import { createFormRecovery, type FormRecovery, readKept } from "./form-recovery.ts";
import { askToLeave, askToRepeat } from "./navigation-prompts.ts";
import { type OutsideDecisions, useOutsideProxy } from "./outside-proxy.ts";
import { createPageLogs } from "./page-logs.ts";
import { BROWSER_PARTITION, browsingPartitions, LOCAL_PAGES_PARTITION } from "./partitions.ts";
import { persistSessionCookies } from "./session-cookies.ts";
import type { SideBrowser } from "./side-browser.ts";
import { createBrowserTabs } from "./tabs.ts";
import { maySaveFile, mayTakeScreen } from "./user-activation.ts";

const TAKES_SCREEN: readonly string[] = ["fullscreen", "pointerLock"];

/** Storage for `createFormRecovery`: encrypted on disk. Without OS encryption, nothing is stored and the texts are lost on quit. */
function sealedWords(folder: string): Parameters<typeof createFormRecovery>[0] {
  const what = "what was written on web pages";
  const vault = createPasswordVault({ file: join(folder, "written-on-pages.json"), safeStorage, what });
  return {
    load: () => readKept(vault.get("words")),
    save: (kept) => (kept.length ? vault.set("words", JSON.stringify(kept)) : vault.delete("words")),
  };
}

/** Sets up the side panel's browser. A window's tabs are created on first use. */
export function setUpBrowser(
  { homeView, sendToStudio }: Pick<Windows, "homeView" | "sendToStudio">,
  /** Called after browsing data was cleared, to also forget which sites the agent may use. */
  onCleared: () => void,
  /** Closes pages outside the side panel that store browsing data. Returns a function that loads them again. */
  unloadOthers: () => Promise<() => void>,
  /** Decides about hosts and ports to which pages of this computer connect, if the agent opened them. */
  hosts: OutsideDecisions & { forgetRefusals: () => void },
): SideBrowser {
  const browsers = new Map<BaseWindow, ReturnType<typeof createBrowserTabs>>();
  const logs = createPageLogs();
  const folder = app.getPath("userData");
  // Migration: earlier versions stored form texts unencrypted in this file.
  rmSync(join(folder, "browser-words.json"), { force: true });
  /** Created with the first page: decrypting the stored texts isn't needed before. */
  let words: FormRecovery | undefined;
  const keptWords = () => (words ??= createFormRecovery(sealedWords(folder)));
  const prepared = new Set<string>();

  function prepare(partition: string) {
    if (prepared.has(partition)) return;
    prepared.add(partition);
    const own = session.fromPartition(partition);
    // The proxy starts before the first page can send a request.
    if (partition === LOCAL_PAGES_PARTITION) void useOutsideProxy(own, hosts);
    own.setUserAgent(browserUserAgent(own.getUserAgent(), app.getName()));
    own.setPermissionRequestHandler((page, permission, answer) =>
      answer(
        ALLOWED_PERMISSIONS.includes(permission) && (!TAKES_SCREEN.includes(permission) || mayTakeScreen(page as WebContents)),
      ),
    );
    own.setPermissionCheckHandler((_page: unknown, permission: string) => ALLOWED_PERMISSIONS.includes(permission));
    own.on("will-download", (event: { preventDefault: () => void }, file: DownloadItem, page: WebContents | undefined) => {
      if (page && !maySaveFile(page)) event.preventDefault();
      else if (page) recordDownload(page, file);
    });
    logs.observe(own);
  }
  function createView({ opened, isLocal }: { opened?: WebContents; isLocal?: boolean }) {
    if (opened) return new WebContentsView({ webContents: opened });
    const partition = isLocal ? LOCAL_PAGES_PARTITION : BROWSER_PARTITION;
    prepare(partition);
    const isolated = { sandbox: true, contextIsolation: true, nodeIntegration: false, safeDialogs: true };
    return new WebContentsView({ webPreferences: { partition, ...isolated } });
  }

  return {
    toBrowserUrl,
    openVelmoPage(input) {
      const url = toVelmoAppUrl(input);
      if (url) void openExternal(url);
      return url !== null;
    },
    openTabsOf: (window) => browsers.get(window) ?? null,
    browserTabsOf(window) {
      const known = browsers.get(window);
      if (known) return known;
      const tabs = createBrowserTabs(window, {
        createView,
        logs,
        zoom: () => homeView(window)?.webContents.getZoomFactor() ?? 1,
        tellState: (state) => sendToStudio(window, "browser:state", state),
        tellOpened: (opened) => sendToStudio(window, "browser:opened", opened),
        tellSelected: (id) => sendToStudio(window, "browser:select", { id }),
        openMenu(page, clicked, acts) {
          const copy = (text: string) => clipboard.writeText(text);
          Menu.buildFromTemplate(contextMenu(page, clicked, { ...acts, copy })).popup({ window });
        },
        mayRepeat: askToRepeat,
        mayLeave: askToLeave,
        forgetRefusals: hosts.forgetRefusals,
        words: keptWords(),
        copy: (text) => clipboard.writeText(text),
        tellClosed: (id) => sendToStudio(window, "browser:closed", { id }),
      });
      browsers.set(window, tabs);
      window.once("closed", () => {
        browsers.delete(window);
        tabs.destroy();
      });
      return tabs;
    },
    async persistLogins() {
      for (const partition of prepared) await persistSessionCookies(session.fromPartition(partition));
    },
    async clearBrowsingData() {
      const cleared: string[] = [];
      const partitions = browsingPartitions(folder);
      // Form texts of open pages are preserved: they aren't browsing data.
      keptWords().forgetBut([...browsers.values()].flatMap((tabs) => tabs.list().map(({ url }) => url)));
      // Close all pages first: an open page would store its login cookies again.
      const comeBack = await Promise.all([unloadOthers(), ...[...browsers.values()].map((tabs) => tabs.unload())]);
      for (const partition of partitions) {
        try {
          // Clearing may start the partition's browser, which must have the proxy.
          if (partition === LOCAL_PAGES_PARTITION) prepare(partition);
          await session.fromPartition(partition).clearStorageData();
          await session.fromPartition(partition).clearCache();
          await session.fromPartition(partition).clearAuthCache();
          cleared.push(partition);
        } catch (error) {
          console.warn(`[velmo] could not clear ${partition}:`, error);
        }
      }
      onCleared();
      for (const load of comeBack) load();
      if (cleared.length === partitions.length) return { ok: true, cleared };
      const error = "Some browsing data could not be cleared. Close the live page and the browser tabs and try again.";
      return { ok: false, cleared, error };
    },
  };
}
