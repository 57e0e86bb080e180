/**
 * What a page under check may send. Reading is free, as it is for anybody who opens the page. Whatever could change data
 * is held: it is neither sent nor refused, so the page goes on waiting and reports no failure that is not its own.
 */

type Asked = { url: string; method: string; resourceType: string };
type Answer = (decision: { cancel?: boolean }) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

const DRAWS = /^(?:script|stylesheet|font)$/;

const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);
const readingOf = ({ url, method }: Asked) => `${method} ${url.split("#")[0]}`;

export function createRequestGuard(isOwn: (url: string) => boolean) {
  const waiting: Answer[] = [];
  const held = new Set<string>();
  /** What the page read by itself, before it was used. */
  const known = new Set<string>();
  let tellHeld = () => {};
  const pageHeld = new Promise<void>((resolve) => {
    tellHeld = resolve;
  });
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
      return isOwn(url) || reads;
    }
    // Many small servers change their data for whoever opens an address, and no address tells.
    return reads && isOwn(url) && (DRAWS.test(resourceType) || known.has(readingOf(request)));
  }

  return {
    ask(request: Asked, answer: Answer) {
      if (ended) answer({ cancel: true });
      else if (mayGo(request)) answer({});
      else {
        waiting.push(answer);
        holdsPage ||= isPage(request);
        if (!strict) return;
        held.add(isPage(request) ? "another page" : "a message to the server");
        if (isPage(request)) tellHeld();
      }
    },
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
      for (const answer of waiting) answer({ cancel: true });
    },
  };
}
