import assert from "node:assert/strict";
import { app, BaseWindow, type DownloadItem, type WebContents, WebContentsView } from "electron";
import type { GithubPagesAnswer } from "../app/bridge/workspace-records.ts";
import { createBrowserAgent } from "../app/browser/agent/browser-agent.ts";
import { BROWSER_TOOLS } from "../app/browser/agent/tool-definitions.ts";
import { noteSaved } from "../app/browser/downloads.ts";
import { createFormRecovery } from "../app/browser/form-recovery.ts";
import { createPageLogs } from "../app/browser/page-logs.ts";
import { createBrowserTabs } from "../app/browser/tabs.ts";
import { closeBrowsers } from "../host/browsers.ts";
import { newHome, until } from "./launch.ts";
import { startPageServer } from "./page-server.ts";
import { atEnd } from "./test-cleanup.ts";

const PAGES = { webPreferences: { partition: "agent-pages", safeDialogs: true } };

/** The side panel's browser with the agent in it, on pages of the test's own, without the rest of the application. */
export async function startAgentBrowser() {
  // The last window's end would end this process too.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  const server = await startPageServer();
  /** The hosts that the agent may use. */
  const allowed = new Set(["127.0.0.1"]);
  const person = {
    /** What they were asked. */
    questions: [] as string[],
    /** The tab that was last brought to the front for them. */
    sees: "",
    /** What was said beside the last question. */
    detail: "",
    /** What they have copied. */
    copied: "",
    /** What they say. */
    agrees: false,
    whileAsked: async () => {},
    /** Where the pages of their repository are. */
    repository: { ok: false, message: "This repository has no remote." } as GithubPagesAnswer,
    /** The task whose agent calls. */
    task: "task",
  };
  const window = new BaseWindow({ width: 1200, height: 800 });
  window.contentView.addChildView(new WebContentsView(PAGES));
  const logs = createPageLogs();
  const words = createFormRecovery({ load: () => null, save: () => true });
  let prepared = false;
  const ignore = () => {};
  const tabs = createBrowserTabs(window, {
    createView(opened) {
      const view = new WebContentsView(opened ? { webContents: opened } : PAGES);
      if (!prepared) {
        logs.observe(view.webContents.session);
        view.webContents.session.on("will-download", (_event: unknown, file: DownloadItem, page: WebContents) =>
          noteSaved(page, file),
        );
      }
      prepared = true;
      return view;
    },
    logs,
    zoom: () => 1,
    tellState: ignore,
    tellOpened: ignore,
    openMenu: ignore,
    mayRepeat: async () => person.agrees,
    words,
    copy: (text) => {
      person.copied = text;
    },
    async mayLeave() {
      person.questions.push("Leave this page?");
      await person.whileAsked();
      return person.agrees;
    },
    tellSelected: (id) => {
      person.sees = id;
    },
    tellClosed: ignore,
  });
  // The first page waits for the browser's start.
  const first = server.page("<title>Ready</title>");
  tabs.navigate("first", first);
  await until(() => assert.equal(tabs.state("first")?.title, "Ready"), 60_000);
  tabs.closeTab("first");
  const mayUse = (url: string) => allowed.has(new URL(url).hostname);
  const created = createBrowserAgent({
    tabs: () => tabs,
    async permit(url) {
      if (!mayUse(url)) await person.whileAsked();
      return mayUse(url) ? { ok: true } : { ok: false, reason: "Not this one." };
    },
    access: (url) => (mayUse(url) ? "allowed" : "ask"),
    async showOnServer(url) {
      return new URL(url).hostname === "blog.example" ? { server: "Box", result: { text: "Showing it." } } : null;
    },
    async confirm({ message, detail }) {
      person.questions.push(message);
      person.detail = detail;
      await person.whileAsked();
      return { ok: person.agrees };
    },
    githubPages: async () => person.repository,
    taskOf: async () => person.task,
  });
  const agent: typeof created = {
    ...created,
    call(name, args) {
      // What isn't on the list can be called by a test, and by no agent.
      assert.ok(
        BROWSER_TOOLS.some((tool) => tool.name === name),
        `${name} is not on the list of tools.`,
      );
      return created.call(name, args);
    },
  };
  const call = async (name: string, args: Record<string, unknown> = {}) => {
    const { text = "", isError } = await agent.call(name, args);
    return isError ? `FAILED ${text}` : text;
  };

  /** Opens a page and gives a way to find things on it by their words. */
  async function open(html: string) {
    const url = server.page(html);
    const id = (await call("tabs_create", { url })).match(/agent-[\w-]+/)![0];
    const find = async (query: string) => {
      const found = await call("find", { query });
      return found.match(/ref_\d+/)?.[0] ?? found;
    };
    return {
      id,
      url,
      find,
      click: async (words: string) => call("click", { ref: await find(words) }),
      type: async (words: string, text: string, more = {}) => call("type", { ref: await find(words), text, ...more }),
      read: (code: string) => tabs.inspect(id)!.contents.executeJavaScript(code),
    };
  }
  const asked = () => person.questions.splice(0);

  atEnd(async () => {
    tabs.destroy();
    await closeBrowsers();
  });
  return {
    tabs,
    words,
    agent,
    allowed,
    person,
    page: server.page,
    posted: server.posted,
    call,
    open,
    asked,
  };
}
