/** Shared by all tools that send input. Risky input needs the person's confirmation, and none is sent to a page that has changed. */
import { setTimeout as pause } from "node:timers/promises";
import type { QuestionView } from "../../bridge/records.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { callStopped } from "../../tools/call-context.ts";
import type { ToolResult } from "../../tools/tool-server.ts";
import { isOnThisComputer } from "../addresses.ts";
import { describeSaved, downloadsOf } from "../downloads.ts";
import { announceAgent } from "../form-input-script.ts";
import { type PageConnection, TAKEN_OVER, TabTakenOver } from "../page-connection.ts";
import { asAgent } from "../user-activation.ts";
import type { SeenElement } from "./accessibility-outline.ts";
import { type ChosenTab, isStillThere, waitForLoad } from "./chosen-tab.ts";
import type { Confirm } from "./confirm-unload.ts";
import { withOtherFramesBlocked } from "./isolate-frame-input.ts";
import { commandsOf, type Key } from "./keys.ts";
import { onElement, type PageElement } from "./on-element.ts";
import { clean, describeTab, quote } from "./page-content.ts";
import { CHANGED, findElement, type Point, pointOf, textToSend } from "./page-element.ts";
import { frameSiteUrl, type PageFrame } from "./page-frames.ts";
import { describeRisk, type Risk } from "./risk.ts";
import type { SiteConsent } from "./site-consent.ts";
import { siteOf } from "./site-policy.ts";
import { captureTab } from "./tab-screenshot.ts";

const SETTLE_MS = 5_000;
/** The text may also have been submitted, so the message doesn't say that it was lost. */
export const TEXT_LOST =
  "Something that the user had written on the page is no longer there. Velmo has kept it: if they still need it, tell them that the panel offers to put it back when it shows that page.";

export type Collaborators = {
  access: SiteConsent["access"];
  permit: SiteConsent["permitAgentSite"];
  confirm: Confirm;
  /** Whether a URL belongs to a project that a task runs. */
  isOwnProject: (url: string) => boolean;
};
export type ActionContext = ChosenTab &
  Collaborators & {
    connection: PageConnection;
    frames: PageFrame[];
    seen: (ref: unknown) => SeenElement;
    /** Whether the person has confirmed that this action sends or publishes something. */
    isSending?: boolean;
    /** Snapshot before an action that may open a tab or download a file. */
    before: Awaited<ReturnType<typeof snapshotTabs>> | null;
  };

export class Refused extends Error {}
export const fail = (text: string): never => {
  throw new Refused(text);
};

/** Whether a tool call has a `ref` argument. */
export const isGiven = (ref: unknown) => ref !== undefined && ref !== null;
export const elementOf = (tab: ActionContext, ref: unknown): Promise<PageElement> =>
  findElement(tab.connection, tab.seen(ref), tab.frames);

/** Says whether a frame's page belongs to a task's own project, or to another tool on this computer, such as a notebook. */
export function ownerOf({ isOwnProject }: ActionContext, frame: PageFrame) {
  const url = frameSiteUrl(frame);
  const isLocal = isOnThisComputer(url);
  return { isOwnProject: isLocal && isOwnProject(url), isLocalTool: isLocal && !isOwnProject(url) };
}

/** Throws if the person has taken over the tab or the page has changed. Call again after each wait. */
export function assertTabUnchanged(tab: ActionContext) {
  if (!tab.tabs.mayAct(tab.id)) fail(TAKEN_OVER);
  if (!isStillThere(tab)) fail(CHANGED);
}

async function captureElement({ connection, access }: ActionContext, element: PageElement): Promise<string | null> {
  const picture = await captureTab(connection, access, (await pointOf(connection, element)).at);
  return picture && `data:image/jpeg;base64,${picture.data}`;
}

/** Prompts are queued, because the panel shows and outlines the button in question. */
const inQueue = createKeyedQueue();

/** Asks the person to confirm a risky action. Throws if they decline, or if the tab or page has changed while the prompt was open. */
export async function askIfRisky(tab: ActionContext, risk: Risk | null, element?: PageElement) {
  if (!risk) return;
  const { id, tabs } = tab;
  const url = tabs.state(id)?.url;
  const sends = risk.category === "publish or send" || risk.category === "unknown";
  if (!(await inQueue("press", () => isAllowed(tab, risk, { url, sends, element })))) {
    fail(
      `The user did not allow ${risk.text ? "typing into" : risk.key ? `pressing ${risk.key}` : "clicking"} “${risk.name}”. Do not try it again unless they ask; tell them what you were about to do.`,
    );
  }
  assertTabUnchanged(tab);
  if (tabs.state(id)?.url !== url) fail(CHANGED);
  tab.isSending = sends;
}

type About = { url: string | undefined; sends: boolean; element: PageElement | undefined };
async function isAllowed(tab: ActionContext, risk: Risk, { url, sends, element }: About): Promise<boolean> {
  // The prompt may have waited in the queue for a long time.
  assertTabUnchanged(tab);
  if (callStopped()) return false;
  const written = risk.text ?? (sends && element ? clean(await textToSend(tab.connection, element)) : "");
  const site = siteOf(url ?? "") ?? "this page";
  const { gone, ...words } = describeRisk(risk, site, written);
  if (element) await onElement(tab.connection, element, "ring", true);
  // Take the screenshot before the tab is shown: showing it resizes and redraws the page.
  const picture = element && (await captureElement(tab, element).catch(() => null));
  tab.tabs.select(tab.id);
  const view: QuestionView = {
    about: "press",
    where: `On ${site}, in the side panel’s browser`,
    agreed: [
      ...(picture ? [{ kind: "picture" as const, url: picture, alt: `The page, with “${risk.name}” marked` }] : []),
      ...(written ? [{ kind: "words" as const, text: written }] : []),
    ],
    wayBack: { gone },
    details: [["Address", url ?? ""]],
  };
  const { ok } = await tab.confirm({ ...words, view });
  if (element) await onElement(tab.connection, element, "ring", false).catch(() => {});
  return ok;
}

/** Sends input to the page. Returns early if the page opens a dialog: the command then gets no response, but the input has arrived. */
export async function send(tab: ActionContext, input: () => Promise<unknown>): Promise<void> {
  let isOver = false;
  let disturbed: unknown = null;
  await announceAgent(tab.page, "presses");
  const sent = asAgent(tab.page, input)
    .catch((error) => {
      if (error instanceof TabTakenOver) disturbed = error;
    })
    .finally(() => {
      isOver = true;
    });
  while (!isOver && tab.connection.dialog() === null) await Promise.race([sent, pause(50)]);
  if (disturbed) throw disturbed;
}

export const mouse = (
  { connection }: ActionContext,
  type: "mouseMoved" | "mousePressed" | "mouseReleased",
  at: Point,
  more = {},
) => connection.send("Input.dispatchMouseEvent", { type, ...at, ...more });

/** Presses a key that only these frames may receive. Throws if the page has moved the focus to another frame. */
export async function pressKey(
  tab: ActionContext,
  frames: readonly PageFrame[],
  { key, code, vk, text: produced, modifiers: named }: Key,
) {
  // The agent always says Control. On macOS, shortcuts use Command.
  const modifiers = process.platform === "darwin" && named & 2 ? (named & ~2) | 4 : named;
  const text = modifiers & (2 | 4) ? undefined : produced;
  const about = { key, code, windowsVirtualKeyCode: vk, modifiers };
  const down = { type: text ? "keyDown" : "rawKeyDown", text, commands: commandsOf(key, modifiers), ...about } as const;
  const hitOtherFrame = await withOtherFramesBlocked(tab.connection, frames, "keys", async () => {
    assertTabUnchanged(tab);
    await send(tab, () => tab.connection.send("Input.dispatchKeyEvent", down));
    await send(tab, () => tab.connection.send("Input.dispatchKeyEvent", { type: "keyUp", ...about }));
  });
  if (hitOtherFrame)
    fail("The page moved the focus to a page within the page, which did not get the input. Read the page again.");
}

/** Snapshot of tabs, windows and downloads, to report afterwards what an action opened or saved. */
export const snapshotTabs = async ({
  tabs,
  id,
  connection,
  page,
}: Pick<ActionContext, "tabs" | "id" | "connection" | "page">) => ({
  lost: await tabs.lost(id),
  tabs: new Set(tabs.list().map(({ id }) => id)),
  windows: tabs.windows(),
  files: downloadsOf(page).at(-1),
  choosers: connection.choosers(),
});

/** Result text of an action: the current page, open dialogs, and what the action opened or saved. */
export async function report(tab: ActionContext, done: string, asksForFile = false): Promise<ToolResult> {
  const { tabs, id, connection, page, before } = tab;
  if (connection.dialog() === null) await waitForLoad(page, SETTLE_MS);
  const dialog = connection.dialog();
  const opened = before && tabs.list().find((other) => !before.tabs.has(other.id));
  const saved = downloadsOf(page).at(-1);
  const parts = [
    done,
    dialog !== null && `The page shows a dialog of its own that waits for the user: ${quote(dialog)}. Do not repeat the action.`,
    opened && `It opened tab ${opened.id}.`,
    before &&
      tabs.windows() > before.windows &&
      "It opened a window in front of Velmo that only the user can use. Ask them to go on there.",
    before && saved && saved !== before.files && (await describeSaved(saved)),
    // If the person has confirmed sending, it is expected that the text is gone.
    before && !tab.isSending && before.lost < (await tabs.lost(id)) && TEXT_LOST,
    (asksForFile || (before && connection.choosers() > before.choosers)) &&
      "The page waits for a file that only the user can choose. Ask them to choose it there.",
    tabs.state(id) ? `Page now: ${describeTab(tabs.state(id))}` : "The page has closed its tab.",
  ];
  return { text: parts.filter(Boolean).join(" ") };
}
