import { servesThisComputer } from "../../common/loopback.ts";
import { isReadOnlyQuery, keepsConnection, namesChange } from "./read-only-requests.ts";

/**
 * Decides which requests a page under check may send: only requests that read data, from hosts that the person has allowed. All others are
 * blocked, but with a delay, like the response of a slow server. Errors until then are certainly the page's own. Later errors may be caused
 * by the blocked request.
 */

/** `body`: what is sent, if it is known completely. */
type Asked = { url: string; method: string; resourceType: string; body?: string | undefined };
type Decide = (mayGo: boolean) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

const REFUSED_AFTER_MS = 2_500;
/**
 * Delay in ms after the first blocked request. Waiting longer gives no more information, but pages that retry at once must be slowed down.
 */
const NEXT_REFUSED_AFTER_MS = 100;
const DRAWS = /^(?:script|stylesheet|font|image|media)$/;
/** Requests of dev server scripts in the page. No app waits for them. */
const TOOLS = /^SEND \/hot$|^\w+ (?:\/__nextjs_|\/browser-sync\/|\/livereload$|.*[/_-]hmr$)/;
/** Resource types whose absence causes no errors in scripts. */
const UNANSWERED = /^(?:ping|csp.*|image|media|font|stylesheet)$/i;

export const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);
const readingOf = ({ url, method, body = "" }: Asked) => `${method} ${url.split("#")[0]} ${body}`;

type Project = {
  isOwn: (url: string) => boolean;
  /** The project is served as static files only, so no request that reads from it changes data. */
  isPlain?: boolean;
  /** Whether the person has allowed the project's pages to connect to a host. */
  mayReach: (host: string) => boolean;
};

export function createRequestGuard({ isOwn, isPlain = false, mayReach }: Project) {
  const held = new Set<string>();
  /** Requests that the page waits for, and whether they were blocked because of their host. */
  const lacking = new Map<string, boolean>();
  const notAllowed = new Set<string>();
  /** Requests that the page sent by itself, before the check used it. */
  const known = new Set<string>();
  let isUsed = false;
  let lacksScript = false;
  let goesWithout = false;
  let ended = false;
  let outside = 0;

  function mayGo(request: Asked): boolean {
    const { url, method, resourceType, body } = request;
    if (!/^(?:https?|wss?):/.test(url)) return true;
    const isTheirs = !isOwn(url.replace(/^ws/, "http"));
    // A WebSocket that is opened after the check has used the page is there to send something.
    if (/^ws/.test(url) && method === "GET") return !isUsed && !isTheirs && !namesChange(url);
    if (keepsConnection(url, method, body)) return !isTheirs;
    const isOpened = isPage(request) && !new URL(url).search;
    const gets = ["GET", "HEAD", "OPTIONS"].includes(method) && resourceType !== "ping";
    const reads = (gets && (isOpened || DRAWS.test(resourceType) || !namesChange(url))) || isReadOnlyQuery(body);
    if (!isUsed) {
      if (reads) known.add(readingOf(request));
      return reads;
    }
    // Many small servers change data on GET requests, and the URL doesn't tell: "/book.js?name=Alex" may book something.
    return reads && !isTheirs && (known.has(readingOf(request)) || (isPlain && !isPage(request)));
  }

  function isAllowedHost(url: string): boolean {
    const { protocol, hostname } = new URL(url);
    return !/^(?:http|ws)s?:$/.test(protocol) || servesThisComputer(hostname) || mayReach(hostname);
  }

  return {
    /** Calls `decide` at once for an allowed request, and with a delay for a blocked one. */
    ask(request: Asked, decide: Decide) {
      if (ended) return decide(false);
      const { url, method, resourceType } = request;
      const isAllowed = isAllowedHost(url);
      if (isAllowed && mayGo(request)) return decide(true);
      const { origin, pathname, hostname } = new URL(url);
      if (!isAllowed) notAllowed.add(hostname);
      const isMissed = !TOOLS.test(`${method} ${pathname}`);
      if (isUsed && isMissed) held.add(isPage(request) ? "another page" : "a message to the server");
      const isAwaited = isMissed && (!UNANSWERED.test(resourceType) || (!isAllowed && resourceType === "stylesheet"));
      lacksScript ||= resourceType === "script";
      if (isAwaited) lacking.set(`${method} ${isOwn(url.replace(/^ws/, "http")) ? pathname : origin + pathname}`, !isAllowed);
      setTimeout(
        () => {
          goesWithout ||= isAwaited;
          decide(false);
        },
        goesWithout ? NEXT_REFUSED_AFTER_MS : REFUSED_AFTER_MS,
      );
    },
    /** Called before the check uses the page. From then on, only requests that the page has already sent by itself are allowed. */
    holdBack() {
      isUsed = true;
      // The person would use the page only after its server has responded, so later errors may be caused by missing responses.
      goesWithout ||= lacking.size > 0;
    },
    /** Descriptions of what was blocked since then, as the person would notice it. */
    held: () => [...held],
    /** Blocked requests that the page waits for. */
    lacking: () => [...lacking.keys()],
    /** Those of them that were blocked because they could have changed data. */
    lackingChanges: () => [...lacking].filter(([, isOfHost]) => !isOfHost).map(([request]) => request),
    /** Hosts that the page wanted to connect to, and that the person hasn't allowed yet. */
    notAllowed: () => [...notAllowed],
    /** Whether the page knows that a response is missing. Its errors may then be caused by that. */
    goesWithout: () => goesWithout,
    /** Whether a script was blocked. */
    lacksScript: () => lacksScript,
    reached(url: string) {
      if (!isOwn(url) && /^https?:/.test(url)) outside++;
    },
    /** Whether a response from outside the project has arrived. */
    hasOutside: () => outside > 0,
    /** Blocks all further requests at once: a page may send something while it ends. */
    end() {
      ended = true;
    },
  };
}
