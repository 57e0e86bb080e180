/**
 * Pauses a page's document requests until the person has answered: the `beforeunload` prompt ("Leave site?"), or whether the agent may use
 * the site that the page leads to.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import type { WebContents } from "electron";
import { isOnThisComputer, resolveDomain } from "./addresses.ts";
import { usesOutsideProxy } from "./outside-proxy.ts";
import { attach } from "./page-connection.ts";
import { isPersonPressing, wasAgentPressing } from "./user-activation.ts";

/** `silent` is set if the page doesn't respond, and aborts when the prompt isn't needed any more. */
type Ask = (silent?: AbortSignal) => Promise<boolean>;
/** Limits a page to the sites that the agent may use. */
export type SiteLimit = {
  isAllowed: (url: string) => boolean;
  /** Asks the person. */
  ask: (url: string) => Promise<boolean>;
};

/** Time in ms after which the person may close a page that doesn't respond to the closing. */
const HANGS_MS = 2_000;

/** Pages that have opened each other. Their scripts can navigate each other, so the agent's limit applies to all of them. */
type Group = {
  /** Functions that set the limit of each page. */
  limiters: Set<(to: SiteLimit | null) => void>;
  questions: Set<Promise<boolean>>;
};

const guards = new WeakMap<WebContents, ReturnType<typeof guardUnload>>();
export const guardOf = (page: WebContents) => guards.get(page);

/**
 * Call when the page is created, after `runPageScripts`. `askPerson` is used unless `during` has set another prompt. `opener`: the page that
 * has opened this one, whose limit applies from the first request.
 */
export function guardUnload(page: WebContents, askPerson: Ask, opener?: WebContents) {
  const openerGuard = opener && guards.get(opener);
  let isClosing = false;
  let other: Ask | null = null;
  /** The open prompt. A second "Reload" click shares it instead of opening another one. */
  let answer: Promise<boolean> | null = null;
  function ask() {
    answer ??= (other ?? askPerson)().finally(() => {
      answer = null;
    });
    return answer;
  }

  /** Whether a `beforeunload` prompt pauses the page's requests. */
  let isLeaving = false;
  let siteLimit: SiteLimit | null = null;
  const group: Group = openerGuard?.group ?? { limiters: new Set(), questions: new Set() };

  /**
   * Pauses the document requests that the person may have to decide about. During a `beforeunload` prompt, service workers are bypassed,
   * because requests that they answer can't be paused.
   */
  function hold() {
    const { send, frameSessions } = attach(page);
    for (const session of ["", ...frameSessions()]) {
      const isHeld = isLeaving || (!session && (siteLimit !== null || group.questions.size > 0));
      send("Network.setBypassServiceWorker", { bypass: isLeaving }, session).catch(() => {});
      const patterns = [{ resourceType: "Document" as const }];
      (isHeld ? send("Fetch.enable", { patterns }, session) : send("Fetch.disable", undefined, session)).catch(() => {});
    }
  }
  function limitPage(to: SiteLimit | null) {
    const isOther = (siteLimit === null) !== (to === null);
    siteLimit = to;
    try {
      if (isOther && !page.isDestroyed()) hold();
    } catch {
      // DevTools is open on the page, so its requests can't be paused here.
    }
  }
  group.limiters.add(limitPage);
  page.once("destroyed", () => group.limiters.delete(limitPage));
  if (opener && openerGuard && wasAgentPressing(opener)) limitPage(openerGuard.siteLimit());

  const isFromLocalPage = opener !== undefined && !usesOutsideProxy(opener) && isOnThisComputer(opener.getURL());
  /**
   * Whether the agent may load pages of this computer here. It may have written them, so they need the proxy, unless the person already uses
   * the tab for such pages.
   */
  const mayLoadLocal = () =>
    usesOutsideProxy(page) || isFromLocalPage || page.navigationHistory.getAllEntries().some(({ url }) => isOnThisComputer(url));

  function askAboutSite(url: string, { ask }: SiteLimit): Promise<boolean> {
    const asked = ask(url);
    group.questions.add(asked);
    return asked.finally(() => group.questions.delete(asked));
  }
  /** Whether the page itself, not a frame, may load a URL. Without this, a redirect could send data that the agent has read to any site. */
  async function mayLoad(url: string, frameId: string): Promise<boolean> {
    const limit = siteLimit;
    if (!limit) return true;
    if (limit.isAllowed(url)) {
      await resolveDomain(url);
      if (!isOnThisComputer(url) || mayLoadLocal()) return true;
    }
    // The page's own frame has the id of its target. A paused page doesn't answer `Page.getFrameTree`.
    const { targetInfo } = await attach(page).send("Target.getTargetInfo");
    if (targetInfo.targetId !== frameId || isPersonPressing(page)) return true;
    return askAboutSite(url, limit);
  }
  async function decide({ requestId, request, frameId }: Protocol.Fetch.RequestPausedEvent, session: string) {
    const { send } = attach(page);
    const may = (!isLeaving || (await ask())) && (await mayLoad(request.url, frameId));
    if (may) await send("Fetch.continueRequest", { requestId }, session);
    else await send("Fetch.failRequest", { requestId, errorReason: "Aborted" }, session);
    if (answer || (siteLimit && !isLeaving)) return;
    isLeaving = false;
    hold();
  }
  page.debugger.on("message", (_event, method: string, params, session: string) => {
    if (method === "Fetch.requestPaused") void decide(params, session).catch(() => {});
  });
  page.on("will-prevent-unload", (event) => {
    if (isClosing) return;
    // Electron needs a synchronous answer. Allow the unload, and pause the next document request until the person has answered.
    event.preventDefault();
    isLeaving = true;
    try {
      hold();
    } catch {
      // DevTools is open on the page, so its requests can't be paused here.
    }
  });

  const guard = {
    group,
    siteLimit: () => siteLimit,
    /** Limits the page's group to allowed sites, except after a click of the person. Null removes the limit. */
    limitSites(to: SiteLimit | null) {
      for (const limit of group.limiters) limit(to);
    },
    /** Removes the limit of this page only, because the person navigates it. */
    endLimit: () => limitPage(null),
    /** Whether the page may open a window with this URL now. If not, the person is asked, and `open` is called if they agree. */
    mayOpen(url: string, open: () => void): boolean {
      if (!siteLimit || siteLimit.isAllowed(url) || isPersonPressing(page)) return true;
      void askAboutSite(url, siteLimit).then((may) => may && open());
      return false;
    },
    /** Uses `asked` instead of `askPerson` for navigations that start while `work` runs. */
    async during<Result>(asked: Ask, work: () => Promise<Result>): Promise<Result> {
      other = asked;
      try {
        return await work();
      } finally {
        await answer;
        other = null;
      }
    },
    /** Waits for the open prompts, if any. Returns whether there was one. */
    async isAsked(): Promise<boolean> {
      const asked = answer !== null || group.questions.size > 0;
      await Promise.all([answer, ...group.questions]);
      return asked;
    },
    /** Closes the page. If the page has a `beforeunload` prompt, the person is asked first. Returns false if the page stays open. */
    async close(): Promise<boolean> {
      isClosing = true;
      const answered = new AbortController();
      const gone = new Promise<boolean>((resolve) => page.once("destroyed", () => resolve(true)));
      const stays = new Promise<boolean>((resolve) =>
        page.once("will-prevent-unload", async () => {
          answered.abort();
          if (await ask()) page.close();
          else resolve(false);
        }),
      );
      page.close({ waitForBeforeUnload: true });
      // The page may only be busy, and contain unsaved text. If the person waits, the page still closes when it responds.
      async function closeSilentPage() {
        await pause(HANGS_MS, undefined, { signal: answered.signal });
        if ((await askPerson(answered.signal)) && !answered.signal.aborted) page.close();
      }
      closeSilentPage().catch(() => {});
      return Promise.race([gone, stays]).finally(() => {
        answered.abort();
        isClosing = false;
      });
    },
  };
  guards.set(page, guard);
  return guard;
}
