/*
 * Connects the browser agent to the rest of the app. One function builds the site permissions,
 * kept in a JSON file in the user data folder; the other takes them as `consent`, builds the agent
 * and the capture tool around them, and lends both tool sets to the engine. Both sets ask through
 * that one object, so they share the answers a person gives. Engine events flow back in: a stop
 * ends the permissions of the run, and the turn feed tells the agent when turns are written or
 * ended.
 */
import { join } from "node:path";
import { app } from "electron";
import { JsonFile } from "../../common/json-file.ts";
import { createToolCallOrigins } from "../../engine/events/tool-call-origin.ts";
import type { LocalEngine } from "../../engine/set-up.ts";
import { githubPagesFor } from "../../github/repository-pages.ts";
import type { Questions } from "../../questions/set-up.ts";
import { callStopped } from "../../tools/call-context.ts";
import type { ToolArguments } from "../../tools/tool-server.ts";
import type { Windows } from "../../window/main-window.ts";
import { CAPTURE_TOOL, createCaptureTool } from "../capture/agent-tools.ts";
import { createCapture } from "../capture/capture.ts";
import type { SideBrowser } from "../side-browser.ts";
import { createBrowserAgent } from "./browser-agent.ts";

import { createSiteConsent, type SiteConsent } from "./site-consent.ts";
import { readAllowedSites, writeAllowedSites } from "./site-policy.ts";
import { BROWSER_TOOLS } from "./tool-definitions.ts";

/** Without its task, a call could read or change another task's tab. */
const UNKNOWN_TASK =
  "Another task used the browser in the same way at the same moment, so this call was not carried out. Repeat it.";

type Collaborators = {
  windows: Pick<Windows, "agentStudioWindow">;
  browser: Pick<SideBrowser, "browserTabsOf">;
  engine: Pick<LocalEngine, "lendTools" | "events" | "feed">;
  questions: Questions;
  consent: SiteConsent;
  remoteSite: Parameters<typeof createBrowserAgent>[0]["remoteSite"];
  /** Whether a URL belongs to a project that a task runs. */
  isOwnProject: (url: string) => boolean;
  /** Whether a project that a task runs listens on a port of this computer. */
  isOwnPort: (port: number) => Promise<boolean>;
  /** Returns the project folder of a tool call. Throws if the folder may not be used. */
  resolveToolDir: (args: ToolArguments) => Promise<string>;
};

type ConsentCollaborators = {
  questions: Pick<Questions, "askOneAtATime">;
  appUrl: string;
  /** Names of the person's saved servers. */
  servers: () => string[];
};

/** Creates the permissions for websites, of the agent and of previewed pages. */
export const setUpSiteConsent = ({ questions, appUrl, servers }: ConsentCollaborators) =>
  createSiteConsent({
    appUrl,
    servers,
    ask: questions.askOneAtATime,
    file: new JsonFile(join(app.getPath("userData"), "browser-sites.json"), {
      what: "the list of sites that the agent may use",
      // Passes the stored value through the reader and then the writer, so what is loaded has the
      // same form as what a save produces.
      understand: (stored) => writeAllowedSites(readAllowedSites(stored)),
    }),
  });

/** Gives the agent the browser tools and the screenshot tool. */
export function setUpBrowserAgent({
  windows,
  browser,
  engine,
  questions,
  consent,
  remoteSite: showOnServer,
  isOwnProject,
  isOwnPort,
  resolveToolDir,
}: Collaborators) {
  const originOf = createToolCallOrigins(engine.feed);
  const agent = createBrowserAgent({
    tabs(task) {
      const window = windows.agentStudioWindow(task);
      // A task without a window yields that empty result instead of tabs, and the side browser is
      // not asked.
      return window && browser.browserTabsOf(window);
    },
    permit: consent.permitAgentSite,
    access: consent.access,
    remoteSite: showOnServer,
    isOwnProject,
    async confirm(words) {
      const buttons = ["Allow once", "Don’t allow"];
      // Button 1 is both the default and the cancel choice, so Enter or closing the dialog
      // refuses. `words` is spread last, so a field in it replaces one set here.
      const question = { type: "warning" as const, buttons, defaultId: 1, cancelId: 1, noLink: true, ...words };
      const { response } = await questions.askOneAtATime(question);
      // The call may be stopped while the question is open. Checking after the wait makes a late
      // "Allow once" count as a refusal.
      return { ok: response === 0 && !callStopped() };
    },
    async githubPages(named, task) {
      // A named folder wins over the folder of the task. With neither, the directory is undefined
      // and `resolveToolDir` decides; its error rejects this call.
      const directory = named ?? (task === null ? undefined : engine.feed.turns.folders.folderOf(task));
      return githubPagesFor(await resolveToolDir({ directory }));
    },
    async taskOf(tool, args) {
      const task = await originOf(tool, args);
      // An unknown origin matters only when turns compete: with two working turns the call fails,
      // while with one or none it continues with a null task.
      if (task === null && engine.feed.turns.working().length > 1) throw new Error(UNKNOWN_TASK);
      return task;
    },
  });
  engine.events.on("stopped", consent.endRun);
  engine.feed.turns.on("written", agent.personWrote);
  engine.feed.turns.on("ended", ({ task }) => agent.turnEnded(task));
  engine.lendTools({
    key: "velmo_screenshots",
    label: "screenshot tool",
    spec: {
      name: "velmo-capture",
      title: "Velmo screenshots",
      tellsWhy: true,
      tools: [CAPTURE_TOOL],
      call: createCaptureTool({
        capture: createCapture({
          mayReach: consent.mayPreviewReach,
          isOwnPort,
          // Reduces the access state to yes or no: "ask" becomes false, just like a refusal.
          isSiteAllowed: (url) => consent.access(url) === "allowed",
        }),
        permit: consent.permitAgentSite,
      }),
    },
  });
  engine.lendTools({
    key: "velmo_browser",
    label: "browser tools",
    spec: {
      title: "Velmo side panel browser",
      tools: BROWSER_TOOLS,
      call: agent.call,
    },
  });
}
