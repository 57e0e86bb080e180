import assert from "node:assert/strict";
import { app, BaseWindow, type DownloadItem, session, type WebContents, WebContentsView } from "electron";
import type { GithubPagesAnswer } from "../app/bridge/workspace-records.ts";
import { createBrowserAgent } from "../app/browser/agent/browser-agent.ts";
import { BROWSER_TOOLS } from "../app/browser/agent/tool-definitions.ts";
import { recordDownload } from "../app/browser/downloads.ts";
import { createFormRecovery } from "../app/browser/form-recovery.ts";
import { useOutsideProxy } from "../app/browser/outside-proxy.ts";
import { createPageLogs } from "../app/browser/page-logs.ts";
import { createBrowserTabs } from "../app/browser/tabs.ts";
import { closeBrowsers } from "../host/browsers.ts";
import { newHome, until } from "./launch.ts";
import { startPageServer } from "./page-server.ts";
import { afterFile } from "./test-cleanup.ts";

const PAGES = { webPreferences: { partition: "agent-pages", safeDialogs: true } };

/** The side panel's browser with the agent's tools, on pages that the test serves, without the rest of the application. */
export async function startAgentBrowser() {
  // Without a listener, closing the last window would quit this process.
  app.on("window-all-closed", () => {});
  app.setPath("userData", newHome());
  const server = await startPageServer();
  /** The hosts that the agent may access. */
  const allowed = new Set(["127.0.0.1"]);
  const person = {
    /** The questions that the person was asked. */
    questions: [] as string[],
    /** The id of the tab that was last activated for the person. */
    sees: "",
    /** The detail text of the last question. */
    detail: "",
    /** The content of the person's clipboard. */
    copied: "",
    /** The person's answer to each question. */
    agrees: false,
    whileAsked: async () => {},
    /** Whether the pages belong to a project that a task runs. */
    servesPages: true,
    /** The GitHub Pages address of the person's repository. */
    repository: { ok: false, message: "This repository has no remote." } as GithubPagesAnswer,
    /** The id of the task whose agent calls the tools. */
    task: "task",
  };
  const pages = session.fromPartition(PAGES.webPreferences.partition);
  await useOutsideProxy(pages, { mayReach: () => true, isOwnPort: () => true });
  const window = new BaseWindow({ width: 1200, height: 800 });
  window.contentView.addChildView(new WebContentsView(PAGES));
  const logs = createPageLogs();
  const words = createFormRecovery({ load: () => null, save: () => true });
  let prepared = false;
  const ignore = () => {};
  const tabs = createBrowserTabs(window, {
    createView({ opened }) {
      const view = new WebContentsView(opened ? { webContents: opened } : PAGES);
      if (!prepared) {
        logs.observe(view.webContents.session);
        view.webContents.session.on("will-download", (_event: unknown, file: DownloadItem, page: WebContents) =>
          recordDownload(page, file),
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
    forgetRefusals: ignore,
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
  // The first page includes the browser's start, which takes longer.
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
    async remoteSite(url) {
      return new URL(url).hostname === "blog.example" ? { server: "Box", result: { text: "Showing it." } } : null;
    },
    async confirm({ message, detail }) {
      person.questions.push(message);
      person.detail = detail;
      await person.whileAsked();
      return { ok: person.agrees };
    },
    isOwnProject: () => person.servesPages,
    githubPages: async () => person.repository,
    taskOf: async () => person.task,
  });
  const agent: typeof created = {
    ...created,
    call(name, args) {
      // Fail for tools that agents can't call because they aren't in the definitions.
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

  /** Opens a page. Returns its tab and a function that finds elements by their text. */
  async function open(html: string, host?: string) {
    const url = server.page(html, host);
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

  afterFile(async () => {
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
