/*
 * Turns what was measured on a page at several window sizes, plus its failed requests, into
 * findings worded for the agent. Each entry of the check table reads its part of the measurements
 * and gives a sentence or null, and one loop runs the table over the window sizes in their order.
 * Nothing here touches the page: the caller runs the measuring script and passes the results in.
 */
import type { QualityFinding } from "../../bridge/runner-records.ts";

/** Window sizes at which a page is measured. */
export const VIEWPORTS = [
  { name: "desktop", width: 1280, height: 800 },
  { name: "phone", width: 390, height: 844 },
] as const;

/** Result of `page/measure.js` at one window size. */
export type Measures = {
  width: number;
  pageWidth: number;
  wide: string[];
  brokenImages: string[];
  noAlt: string[];
  deadLinks: string[];
  selfLinks: string[];
  /** Forms that send their data to the site itself. */
  ownForms: string[];
  claims: string[];
  tinyText: string[];
  lowContrast: string[];
  placeholder: string[];
  hasViewportMeta: boolean;
  title: string;
};

/** A request without a successful response. `kind`: resource type, such as "script" or "image". */
export type FailedRequest = { url: string; status?: number; error?: string; kind?: string };

/** `detail` returns the finding, or null. Without `everywhere`, a finding is reported only for the first window size that has it. */
const CHECKS: { check: string; everywhere?: true; detail: (measures: Measures) => string | null }[] = [
  {
    check: "overflow",
    everywhere: true,
    // In a window of 390px, a page of 392px passes and one of 393px is reported. The entries of
    // `wide` only add detail: the finding stands without them.
    detail: ({ pageWidth, width, wide }) =>
      pageWidth > width + 2
        ? `the page is ${pageWidth}px wide in a ${width}px window, so it scrolls sideways${wide.length ? `: ${wide.join("; ")}` : ""}`
        : null,
  },
  { check: "broken-image", detail: ({ brokenImages }) => listed("images that did not load: ", brokenImages, ", ") },
  { check: "placeholder", detail: ({ placeholder }) => listed("placeholder text left on the page: ", placeholder, ", ") },
  { check: "dead-link", detail: ({ deadLinks }) => listed('links that go nowhere (href "#" or empty): ', deadLinks, "; ") },
  {
    check: "self-link",
    detail: ({ selfLinks }) =>
      listed(
        "buttons that jump to the section they are already in, so they do nothing visible: ",
        selfLinks,
        "; ",
        ". Point them at a real next step (a signup form, a checkout, a contact link)",
      ),
  },
  {
    check: "lost-form",
    // The caller empties `ownForms` unless the project is served as static files only, so this
    // wording fits the projects that get it.
    detail: ({ ownForms }) =>
      listed(
        "forms that send to this site, which only shows files, so nobody gets what is sent: ",
        ownForms,
        "; ",
        ". Have them write an email (mailto:) or use a form service of the person's",
      ),
  },
  {
    check: "claim",
    detail: ({ claims }) =>
      listed(
        "figures stated as fact: ",
        claims,
        ", ",
        ". Keep them only if the user gave you these numbers; otherwise remove them or reword without a figure",
      ),
  },
  { check: "alt-text", detail: ({ noAlt }) => listed("images without alt text: ", noAlt, "; ") },
  { check: "tiny-text", everywhere: true, detail: ({ tinyText }) => listed("text under 12px: ", tinyText, "; ") },
  {
    check: "contrast",
    detail: ({ lowContrast }) => listed("text that is hard to read against its background: ", lowContrast, "; "),
  },
  {
    check: "viewport",
    detail: ({ hasViewportMeta }) =>
      hasViewportMeta
        ? null
        : 'no <meta name="viewport" content="width=device-width, initial-scale=1">: phones will show a shrunken desktop page',
  },
  { check: "title", detail: ({ title }) => (title ? null : "the page has no <title>") },
];

/**
 * An empty list gives null, which is how a check passes. `CHECKS` can use this constant before its
 * definition, since the `detail` functions run only when `qualityFindings` is called.
 */
const listed = (before: string, items: string[], between: string, after = "") =>
  items.length ? before + items.join(between) + after : null;

/** Returns the problems of a page, worded for the agent. `measured`: results by name of the window size, in order. */
export function qualityFindings(measured: Record<string, Measures | undefined>, failed: FailedRequest[]): QualityFinding[] {
  const findings: QualityFinding[] = [];
  for (const [where, measures] of Object.entries(measured)) {
    if (!measures) continue;
    for (const { check, everywhere, detail } of CHECKS) {
      // If images without alt text were found on the desktop, the phone isn't checked for them,
      // but a check that passed there still runs. Names are unique in `CHECKS`, so a match comes
      // from an earlier window size.
      const said = everywhere || !findings.some((finding) => finding.check === check) ? detail(measures) : null;
      if (said) findings.push({ check, where, detail: said });
    }
  }
  // Favicons are dropped before the cut to five, so they don't take the place of other requests.
  const requests = failed.filter(({ url }) => !/favicon\.ico/i.test(url)).slice(0, 5);
  if (requests.length) {
    const each = requests.map(({ url, status, error }) => `${url} (${status ?? error})`);
    // Failed requests aren't tied to a window size, so they share one finding with the place
    // "load".
    findings.push({ check: "failed-request", where: "load", detail: `requests that failed: ${each.join(", ")}` });
  }
  return findings;
}
