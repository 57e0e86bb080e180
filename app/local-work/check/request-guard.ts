import { isReadOnlyQuery, keepsConnection, namesChange } from "./read-only-requests.ts";

/**
 * What a page under check may send: from its first request on, only what reads. Everything else could change data and is
 * refused, but late, like the answer of a slow server: what the page says while it still waits is surely its own fault. What it
 * says later, or is asked to do without that answer, may come of the refusal.
 */

/** `body` is what is sent, where it is known whole. */
type Asked = { url: string; method: string; resourceType: string; body?: string | undefined };
type Decide = (mayGo: boolean) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

const REFUSED_AFTER_MS = 2_500;
/** Once a page goes without an answer, more waiting tells nothing; but one that tries again at once is slowed down. */
const NEXT_REFUSED_AFTER_MS = 100;
const DRAWS = /^(?:script|stylesheet|font|image|media)$/;
/** What dev servers hear from their own scripts in the page: no app waits for it. */
const TOOLS = /^SEND \/hot$|^\w+ (?:\/__nextjs_|\/browser-sync\/|\/livereload$|.*[/_-]hmr$)/;
/** What no script of a page falls over when it doesn't come. */
const UNANSWERED = /^(?:ping|csp.*|image|media|font|stylesheet)$/i;

export const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);
const readingOf = ({ url, method, body = "" }: Asked) => `${method} ${url.split("#")[0]} ${body}`;

/** `isPlain`: the project is served as files alone, so nothing that reads there changes data. */
export function createRequestGuard(isOwn: (url: string) => boolean, isPlain = false) {
  const held = new Set<string>();
  const lacking = new Set<string>();
  /** What the page read by itself, before it was used. */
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
    // A socket is for talking: one that is opened once the page is used has something to say.
    if (/^ws/.test(url) && method === "GET") return !isUsed && !isTheirs && !namesChange(url);
    if (keepsConnection(url, method, body)) return !isTheirs;
    const isOpened = isPage(request) && !new URL(url).search;
    const gets = ["GET", "HEAD", "OPTIONS"].includes(method) && resourceType !== "ping";
    const reads = (gets && (isOpened || DRAWS.test(resourceType) || !namesChange(url))) || isReadOnlyQuery(body);
    if (!isUsed) {
      if (reads) known.add(readingOf(request));
      return reads;
    }
    // Many small servers change their data for whoever opens an address, and no address tells: "/book.js?name=Alex" may book.
    return reads && !isTheirs && (known.has(readingOf(request)) || (isPlain && !isPage(request)));
  }

  return {
    /** Answers at once that a request may go, and late that it may not. */
    ask(request: Asked, decide: Decide) {
      if (ended) return decide(false);
      if (mayGo(request)) return decide(true);
      const { url, method, resourceType } = request;
      const { origin, pathname } = new URL(url);
      const isMissed = !TOOLS.test(`${method} ${pathname}`);
      if (isUsed && isMissed) held.add(isPage(request) ? "another page" : "a message to the server");
      const isAwaited = isMissed && !UNANSWERED.test(resourceType);
      lacksScript ||= resourceType === "script";
      if (isAwaited) lacking.add(`${method} ${isOwn(url.replace(/^ws/, "http")) ? pathname : origin + pathname}`);
      setTimeout(
        () => {
          goesWithout ||= isAwaited;
          decide(false);
        },
        goesWithout ? NEXT_REFUSED_AFTER_MS : REFUSED_AFTER_MS,
      );
    },
    /** The page is about to be used: from now on it only reads again what it has read by itself. */
    holdBack() {
      isUsed = true;
      // Nobody uses a page before its server has answered.
      goesWithout ||= lacking.size > 0;
    },
    /** What was refused since, as somebody would call it. */
    held: () => [...held],
    /** What the page asked for and gets no answer to, since it could have changed data. */
    lacking: () => [...lacking],
    /** Whether the page goes on without such an answer: what it says now may come of that. */
    goesWithout: () => goesWithout,
    /** Whether a script is among what it lacks. */
    lacksScript: () => lacksScript,
    reached(url: string) {
      if (!isOwn(url) && /^https?:/.test(url)) outside++;
    },
    /** Whether anything from outside the project came through. */
    hasOutside: () => outside > 0,
    /** Refuses whatever is asked from now on: a page may still send something as it ends. */
    end() {
      ended = true;
    },
  };
}
