/** Classifies the errors in a page's console. */

const IGNORED =
  /Download the React DevTools|favicon\.ico|\[vite\] connect|\[HMR\]|Electron Security Warning|ResizeObserver loop|ERR_BLOCKED_BY_CLIENT|ERR_SOCKS/i;
/** Errors because the hidden window has no person, no permissions and no devices. */
const NOBODY_THERE =
  /NotAllowedError|AbortError|Requested device not found|User denied|GeolocationPositionError|(?:Read|Write) permission denied/;
const FATAL =
  /^Uncaught|Failed to load module script|Failed to fetch dynamically imported module|Unhandled Runtime Error|Minified React error|The above error occurred in/i;
/** Errors in a script itself. No missing response can cause them. */
const UNREADABLE =
  /^Uncaught (?:\(in promise\) )?SyntaxError: (?!Failed to execute)(?!.*JSON)|Failed to load module script|Failed to resolve module specifier/;
/** Servers of single-page apps return their HTML page for every missing file. */
const PAGE_FOR_SCRIPT = /Failed to load module script: Expected a JavaScript.* MIME type of "text\/html"/;
/** Errors of a page that stopped waiting before its request was blocked. */
const GAVE_UP = /Failed to fetch|Network ?Error|\btime(?:d )?-?out/i;
/** The browser's own messages about a request that the check blocked. */
const REFUSED = /^Failed to load resource|net::ERR_FAILED/i;
/** An undefined name. No response could define it. */
const UNKNOWN_NAME = /ReferenceError: .* is not defined/;
/** Errors because an API of a desktop app, such as Tauri or Electron, is missing. The page itself is correct. */
const NEEDS_DESKTOP = /__TAURI|reading '(?:invoke|transformCallback)'|ipcRenderer/;

type Missing = {
  /** The page has sent a request that gets no response. */
  lacks: boolean;
  /** The page knows that a request has failed, so its errors may be a consequence. */
  goesWithout: boolean;
  /** One of the requests without response is for a script. */
  lacksScript: boolean;
};

/** Returns the severity of an error and its text for the report. Null if the error says nothing about the page. */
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
