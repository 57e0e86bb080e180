/** Explains why a served page fails: one plain sentence for the person, and advice for the agent. */
import type { PageCheck, RunFailure } from "../../bridge/runner-records.ts";
import { redact } from "../../common/redact.ts";
import type { HttpReply } from "../../programs/ports.ts";
import { errorLine, namedCause, truncate } from "./error-cause.ts";
import { classifyFailure } from "./failures.ts";

type Failure = Pick<RunFailure, "category" | "summary"> & Partial<RunFailure>;

const MEANINGS: Readonly<Record<number, string>> = {
  401: "asks for a sign-in",
  403: "refuses access",
  404: "does not exist",
  410: "does not exist any more",
  503: "is not ready",
};

const ENTITIES: Readonly<Record<string, string>> = { lt: "<", gt: ">", amp: "&", quot: '"', nbsp: " ", "#39": "'", "#x27": "'" };

/**
 * Returns the text of an error page, without scripts, styles and secrets. An unclosed tag matches up to the end of the page: otherwise,
 * thousands of them would each be scanned to the end.
 */
function errorPageText(html: string): string[] {
  const told = /data-next-error-message="([^"]+)"/.exec(html)?.[1];
  const text = html
    .replace(/<(script|style|svg)\b[\s\S]*?(?:<\/\1\s*>|$)/gi, "")
    .replace(/<head\b[\s\S]*?<\/head\s*>/i, "")
    .replace(/<(?:br|\/p|\/div|\/h\d|\/li|\/tr|\/pre)\b[^>]*(?:>|$)/gi, "\n")
    .replace(/<[a-z/!][^>]*(?:>|$)/gi, "");
  return [told ?? "", ...text.split("\n")]
    .map((line) => redact(line.replace(/&(#?\w+);/g, (whole, name) => ENTITIES[name] ?? whole).trim()))
    .filter(Boolean);
}

/** Describes a start page that responds with an error status. Returns the text of the failure and its classification. */
export function errorPage(
  url: string,
  { status, body }: Pick<HttpReply, "status" | "body">,
  lastLines: string,
): [string, Failure] {
  const words = errorPageText(body).slice(0, 25);
  const text = [`The start page at ${url} answered ${status}.`, ...words, lastLines].join("\n");
  if (status < 500) {
    const isMissing = status === 404 || status === 410;
    return [
      text,
      {
        category: isMissing ? "not-found" : "bad-answer",
        summary: `The app is running, but its start page ${MEANINGS[status] ?? "can't be shown"} (${status}).`,
        advice: isMissing
          ? `Make the home page answer at ${url}, or, if the app is served under a base path (Vite \`base\`, Next.js \`basePath\`), print that address when it starts.`
          : `Make the home page answer at ${url} without a sign-in or special rights.`,
      },
    ];
  }
  // The framework's own error message, from its page or from its output since then.
  const cause = errorLine(words) ?? errorLine(lastLines.split("\n"), true);
  const { category, ...known } = classifyFailure(text);
  return [
    text,
    {
      ...known,
      category: category === "unknown" ? "bad-answer" : category,
      summary:
        category === "database" ? known.summary : `The start page fails with an error (${status})${cause ? `: ${cause}` : "."}`,
    },
  ];
}

/** Decoration between the lines of a bundler's error overlay. */
const OVERLAY_MARKS = /^\s*(?:[×X]|ERROR(?: in .*)?)\s*$/;

/** Describes a page that was loaded but failed its check. */
export function pageFailure({ timedOut, cutOff, blank, errors }: PageCheck, text: string): Failure {
  if (timedOut) {
    return {
      category: "page-timeout",
      summary: "The page took too long to load and respond.",
    };
  }
  if (cutOff) {
    return {
      category: "network",
      summary: "The page needs addresses on the internet that can't be reached now.",
      retryable: true,
    };
  }
  const { category, ...known } = classifyFailure(text);
  const [first = ""] = errors;
  const [headline = "", next = ""] = first.split("\n").filter((line) => line.trim() && !OVERLAY_MARKS.test(line));
  // Next.js shows errors of the page in the same overlay as build errors.
  const own = /^Build error shown on the page: (?:Runtime|Console) (\w*Error)\b/.exec(headline)?.[1];
  const said = own && first.split("\n").find((line, at) => at > 0 && line.trim() && !/^(?:Server|Client|Prerender)$/.test(line));
  const named = said
    ? `The page has an error: ${own}: ${said}`
    : (headline.endsWith(":") ? `${headline} ${next.trim()}` : headline)
        .replace(/^Interaction check failed: /, "")
        .replace(/^Styling is missing: .*/, "The page's styling is missing.")
        .replace(/^The script \S+ could not be loaded \(5\d\d\): /, "The app can't be built: ")
        .replace(/(?<=: )Uncaught (?:\(in promise\) )?/, "")
        .replace(/^Uncaught (?:\(in promise\) )?/, "The page has an error: ")
        .replace(/^Build error shown on the page: (?:\[plugin:[^\]]*\] )?/, "The app can't be built: ");
  const cause = namedCause("verify", category, text);
  const summary = blank && !first ? "The page is empty." : cause || truncate(named) || "The page has an error.";
  return { ...known, category, summary };
}
