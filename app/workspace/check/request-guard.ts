/**
 * What a page under check may send. Reading is free, as it is for anybody who opens the page. Whatever would change data
 * elsewhere is held: it is neither sent nor refused, so the page goes on waiting and reports no failure that is not its own.
 */

type Asked = { url: string; method: string; resourceType: string };
type Answer = (decision: { cancel?: boolean }) => void;
export type RequestGuard = ReturnType<typeof createRequestGuard>;

/** What the check types into fields, as it may stand in an address. */
const TYPED = /\bAlex\b|Test item|alex@example\.com|https:\/\/example\.com\/|5551234567/i;

/** Many small servers change their data for whoever opens an address; its words tell. */
const UNDOES =
  /delete|remove|clear|reset|restart|start-?over|erase|wipe|destroy|purge|empty|log-?out|sign-?out|borrar|eliminar|vaciar|l(?:oe|ö)sch|leeren|supprimer|effacer|vider|cancella|svuota|apagar|excluir/i;
const DRAWS = /^(?:script|stylesheet|font)$/;

const isPage = ({ resourceType }: Asked) => /frame$/i.test(resourceType);

function textOf(url: string): string {
  try {
    return decodeURIComponent(url.replaceAll("+", " "));
  } catch {
    return url;
  }
}

export function createRequestGuard(isOwn: (url: string) => boolean) {
  const waiting: Answer[] = [];
  const held: string[] = [];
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
    if (!strict) return isOwn(url) || reads;
    if (!reads || !isOwn(url) || TYPED.test(textOf(url))) return false;
    if (UNDOES.test(textOf(url)) && !DRAWS.test(resourceType)) return false;
    // A form that is sent as an address.
    return !(isPage(request) && new URL(url).search);
  }

  return {
    ask(request: Asked, answer: Answer) {
      if (ended) answer({ cancel: true });
      else if (mayGo(request)) answer({});
      else {
        waiting.push(answer);
        holdsPage ||= isPage(request);
        if (strict) held.push(`${request.method} ${request.url.slice(0, 120)}`);
      }
    },
    /** The page is about to be used: from now on nothing leaves that could carry what is typed in. */
    holdBack() {
      strict = true;
    },
    held: () => [...held],
    /** Whether the page waits for another one that will not come: scripts may get no answer from it. */
    holdsPage: () => holdsPage,
    reached(url: string) {
      if (!isOwn(url) && /^https?:/.test(url)) outside++;
    },
    /** Whether anything from outside the project came through. */
    hasOutside: () => outside > 0,
    /** Ends what still waits: a request that outlives its page would be sent after all. */
    end() {
      ended = true;
      for (const answer of waiting) answer({ cancel: true });
    },
  };
}
