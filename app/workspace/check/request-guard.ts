import { asksOnly, keepsConnection } from "./reading.ts";

/**
 * What a page under check may send: from its first request on, only what reads. Everything else could change data and is
 * refused. What the page shows and says from then on may come of that, and is no fault of its own.
 */

/** `body` is what is sent, where it is known whole. */
export type Asked = { url: string; method: string; resourceType: string; body?: string | undefined };
type Answer = (mayGo: boolean) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

/** What a page says without waiting for an answer is heard before this; and one that tries again at once is slowed down. */
const REFUSED_AFTER_MS = 100;
const DRAWS = /^(?:script|stylesheet|font)$/;
/** Files of a program, by their ending, and what a dev server makes for one. Anything else may do more than answer. */
const PROGRAM = /\.(?:[cm]?[jt]sx?|s?css|sass|less|styl|vue|svelte|astro|mdx?|json|svg|wasm|woff2?|[ot]tf)$|^\/@/i;
/** What dev servers hear from their own scripts in the page: no app waits for it. */
const TOOLS = /^\/__nextjs_|[/_-](?:hmr|hot)$/;
const UNANSWERED = /^(?:ping|csp.*)$/i;

export const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);
const isProgram = ({ url, resourceType }: Asked) => DRAWS.test(resourceType) && PROGRAM.test(new URL(url).pathname);
const readingOf = ({ url, method, body = "" }: Asked) => `${method} ${url.split("#")[0]} ${body}`;

export function createRequestGuard(isOwn: (url: string) => boolean) {
  const held = new Set<string>();
  const lacking = new Set<string>();
  /** What the page read by itself, before it was used. */
  const known = new Set<string>();
  let isUsed = false;
  let ended = false;
  let outside = 0;

  function mayGo(request: Asked): boolean {
    const { url, method, resourceType, body } = request;
    if (!/^(?:https?|wss?):/.test(url)) return true;
    const isTheirs = !isOwn(url.replace(/^ws/, "http"));
    // A socket is for talking: one that is opened once the page is used has something to say.
    if (/^ws/.test(url) && method === "GET") return !isUsed && !isTheirs;
    if (keepsConnection(url, method, body)) return !isTheirs;
    const reads = (["GET", "HEAD", "OPTIONS"].includes(method) && resourceType !== "ping") || asksOnly(body);
    if (!isUsed) {
      if (reads) known.add(readingOf(request));
      return reads;
    }
    // Many small servers change their data for whoever opens an address, and no address tells.
    return reads && !isTheirs && (isProgram(request) || known.has(readingOf(request)));
  }

  return {
    /** Answers at once whether a request may go, and a moment later that it may not. */
    ask(request: Asked, answer: Answer) {
      if (ended) return answer(false);
      if (mayGo(request)) return answer(true);
      const { origin, pathname } = new URL(request.url);
      const isMissed = !TOOLS.test(pathname);
      if (isUsed && isMissed) held.add(isPage(request) ? "another page" : "a message to the server");
      setTimeout(() => {
        if (isMissed && !UNANSWERED.test(request.resourceType)) {
          lacking.add(`${request.method} ${isOwn(request.url.replace(/^ws/, "http")) ? pathname : origin + pathname}`);
        }
        answer(false);
      }, REFUSED_AFTER_MS);
    },
    /** The page is about to be used: from now on it only reads again what it has read by itself. */
    holdBack() {
      isUsed = true;
    },
    /** What was refused since, as somebody would call it. */
    held: () => [...held],
    /** What the page asked for and got no answer to, since it could have changed data. */
    lacking: () => [...lacking],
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
