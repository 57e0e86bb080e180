/**
 * What a page under check may send. Reading is free, as it is for anybody who opens the page. Whatever could change data
 * is held: it is neither sent nor refused, so the page goes on waiting and reports no failure that is not its own.
 */

type Asked = { url: string; method: string; resourceType: string };
type Answer = (decision: { cancel?: boolean }) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

const DRAWS = /^(?:script|stylesheet|font)$/;
/** Files of a program, by their ending, and what a dev server makes for one. Anything else may do more than answer. */
const PROGRAM = /\.(?:[cm]?[jt]sx?|s?css|sass|less|styl|vue|svelte|astro|mdx?|json|svg|wasm|woff2?|[ot]tf)$|^\/@/i;

const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);
const isProgram = ({ url, resourceType }: Asked) => DRAWS.test(resourceType) && PROGRAM.test(new URL(url).pathname);
const readingOf = ({ url, method }: Asked) => `${method} ${url.split("#")[0]}`;

export function createRequestGuard(isOwn: (url: string) => boolean) {
  const waiting: [Asked, Answer][] = [];
  const held = new Set<string>();
  /** What the page read by itself, before it was used. */
  const known = new Set<string>();
  let tellHeld = () => {};
  const pageHeld = new Promise<void>((resolve) => {
    tellHeld = resolve;
  });
  let isAtRest = false;
  let strict = false;
  let ended = false;
  let outside = 0;
  let holdsPage = false;

  function mayGo(request: Asked): boolean {
    const { url, method, resourceType } = request;
    if (!/^(?:https?|wss?):/.test(url)) return true;
    // Once open, a connection that stays carries whatever the page likes.
    if (/^wss?:/.test(url)) return !strict && isOwn(url.replace(/^ws/, "http"));
    const reads = ["GET", "HEAD", "OPTIONS"].includes(method) && resourceType !== "ping";
    if (!strict) {
      if (reads) known.add(readingOf(request));
      // Many pages ask for what they show with a POST. What comes later, or in any other way, is kept somewhere.
      return reads || (isOwn(url) && method === "POST" && resourceType !== "ping" && !isAtRest);
    }
    // Many small servers change their data for whoever opens an address, and no address tells.
    return reads && isOwn(url) && (isProgram(request) || known.has(readingOf(request)));
  }

  function ask(request: Asked, answer: Answer) {
    if (ended) return answer({ cancel: true });
    if (mayGo(request)) return answer({});
    waiting.push([request, answer]);
    holdsPage ||= isPage(request);
    if (!strict) return;
    held.add(isPage(request) ? "another page" : "a message to the server");
    if (isPage(request)) tellHeld();
  }

  return {
    ask,
    /** At rest, a page only reads. One that turns out to show nothing without more gets what it asked for after all. */
    rest(isResting: boolean) {
      isAtRest = isResting;
      if (!isResting) for (const [request, answer] of waiting.splice(0)) ask(request, answer);
    },
    /** A socket wanted to send something that was held. */
    heldMessage: () => void held.add("a message to the server"),
    /** The page is about to be used: from now on it only reads again what it has read by itself. */
    holdBack() {
      strict = true;
    },
    /** What was held since, as somebody would call it. */
    held: () => [...held],
    /** Whether the page waits for another one that will not come: scripts may get no answer from it. */
    holdsPage: () => holdsPage,
    /** Settles once the page, while it is used, waits for such a one. */
    pageHeld,
    reached(url: string) {
      if (!isOwn(url) && /^https?:/.test(url)) outside++;
    },
    /** Whether anything from outside the project came through. */
    hasOutside: () => outside > 0,
    /** Ends what still waits, and whatever is asked from now on: a request that outlives its page would be sent after all. */
    end() {
      ended = true;
      for (const [, answer] of waiting) answer({ cancel: true });
    },
  };
}
