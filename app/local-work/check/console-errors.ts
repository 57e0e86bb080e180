/** What the errors of a page's console say about the page. */

const IGNORED =
  /Download the React DevTools|favicon\.ico|\[vite\] connect|\[HMR\]|Electron Security Warning|ResizeObserver loop|ERR_BLOCKED_BY_CLIENT|ERR_SOCKS/i;
/** What nobody is there to allow, choose or plug in. */
const NOBODY_THERE =
  /NotAllowedError|AbortError|Requested device not found|User denied|GeolocationPositionError|(?:Read|Write) permission denied/;
const FATAL =
  /^Uncaught|Failed to load module script|Failed to fetch dynamically imported module|Unhandled Runtime Error|Minified React error|The above error occurred in/i;
/** Wrong whatever a page got for an answer: a script that can't be read. */
const UNREADABLE =
  /^Uncaught (?:\(in promise\) )?SyntaxError: (?!Failed to execute)(?!.*JSON)|Failed to load module script|Failed to resolve module specifier/;
/** Servers of apps with one page send that for whatever they don't have. */
const PAGE_FOR_SCRIPT = /Failed to load module script: Expected a JavaScript.* MIME type of "text\/html"/;
/** What a page says that waited for an answer and gave up before it was refused. */
const GAVE_UP = /Failed to fetch|Network ?Error|\btime(?:d )?-?out/i;
/** What the browser itself says of a request that a check refused. */
const REFUSED = /^Failed to load resource|net::ERR_FAILED/i;
/** A name that no answer brings. */
const UNKNOWN_NAME = /ReferenceError: .* is not defined/;
/** What only the window of a desktop app has; its page is right all the same. */
const NEEDS_DESKTOP = /__TAURI|reading '(?:invoke|transformCallback)'|ipcRenderer/;

type Missing = {
  /** The page asked for something that it gets no answer to. */
  lacks: boolean;
  /** It was told so: what it says now may come of that. */
  goesWithout: boolean;
  /** A script is among it. */
  lacksScript: boolean;
};

/** How an error counts, and what is told of it; null for one that says nothing about the page. */
export function classifyConsoleError(
  message: string,
  source: string,
  { lacks, goesWithout, lacksScript }: Missing,
): { as: "fault" | "doubt" | "warning"; text: string } | null {
  if (!message || IGNORED.test(message) || NOBODY_THERE.test(message) || /favicon\.ico/i.test(source)) return null;
  if (lacks && REFUSED.test(message)) return null;
  if (PAGE_FOR_SCRIPT.test(message) && URL.canParse(source))
    return { as: "fault", text: `The script ${new URL(source).pathname} was not found: the server sends a page in its place.` };
  const isOwnFault = UNREADABLE.test(message) || (UNKNOWN_NAME.test(message) && !lacksScript);
  const mayComeOfIt = goesWithout || (lacks && GAVE_UP.test(message));
  if (mayComeOfIt && !isOwnFault) return { as: "doubt", text: message.split("\n")[0]!.slice(0, 400) };
  if (FATAL.test(message) && !NEEDS_DESKTOP.test(message)) return { as: "fault", text: message.slice(0, 800) };
  return { as: "warning", text: message.slice(0, 400) };
}
