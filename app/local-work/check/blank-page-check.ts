import { missingValue } from "./missing-values.ts";
import { isPlain, type Picture } from "./screenshot-diff.ts";

/** Report of the script `page/visible-content.js`. */
export type VisibleContent = {
  overlay: string | null;
  /** Length of the text, and number of images, controls and frames. */
  text: number;
  elements: number;
  /** Number of canvases, videos and frames on the first screen. A screenshot may not contain them. */
  drawn: number;
  /** Whether there is text below the first screen. */
  below: boolean;
  /** Whether the element in which a framework renders the page has no child elements. */
  isRootEmpty: boolean;
  title: string;
  /** The page's whole text, if that is only a loading message. */
  waiting: string | null;
  /** An element without content that covers the whole page. */
  cover: string | null;
  /** A loading message in a part of the page. */
  stuck: string | null;
  /** Texts that may contain a missing value, such as "Total: NaN": the element's own text, and the text around it. */
  noValue: { own: string; said: string }[];
  /** A control under an invisible element, which gets its clicks. `whole`: the element covers the whole screen. */
  covered: { control: string; layer: string; whole: boolean } | null;
  /** The transparent element that hides most of the text on the first screen. */
  faded: string | null;
};

type Seen = {
  look: VisibleContent;
  /** The page is empty. */
  blank: boolean;
  /** Why the page's content can't be seen. */
  problem: string | null;
  /** Problems in parts of a visible page. Without proof, they are only doubts. */
  flaws: Flaw[];
};
type Flaw = { text: string; isSure: boolean };

/** Tells real errors from texts that only look like errors. */
export type Signs = {
  /** Whether the page is still waiting for data, or its request has failed. */
  waits: () => boolean;
  /** Whether the project's source contains this text literally. */
  isWritten: (text: string) => boolean;
};

function flawsOf({ stuck, noValue, covered }: VisibleContent, { waits, isWritten }: Signs): Flaw[] {
  const flaws: Flaw[] = [];
  if (covered) {
    const { control, layer, whole } = covered;
    const text = whole
      ? `"${control}" can't be pressed: ${layer} lies over it, although nobody sees it there.\nHide that layer with display: none, or give it pointer-events: none.`
      : `Whoever presses "${control}" presses ${layer} in its place, which lies over it unseen.`;
    flaws.push({ text, isSure: whole });
  }
  const missing = noValue.find(({ own }) => !isWritten(own));
  const value = missing ?? noValue[0];
  if (value) {
    const text = missing ? missingValue(value.said) : `The page says "${value.said.slice(0, 100)}", as if a value were missing.`;
    flaws.push({ text, isSure: missing !== undefined });
  }
  if (stuck) {
    const isSure = waits();
    const text = isSure ? `A part of the page never gets further than "${stuck}".` : `The page still says "${stuck}".`;
    flaws.push({ text, isSure });
  }
  return flaws;
}

/** Decides what the person sees of the page: its content, nothing, or content that is hidden. */
export function evaluateAppearance(look: VisibleContent, picture: Picture | null, signs: Signs): Seen {
  const { text, elements, drawn, below, waiting, cover, faded } = look;
  const holds = text > 0 || elements > 0;
  const isSeen = picture ? !isPlain(picture) || drawn > 0 || below : holds;
  // Styles may draw a border or a background around an empty page.
  if (!holds && (!isSeen || look.isRootEmpty)) return { look, blank: true, problem: null, flaws: [] };
  if (!isSeen) {
    const problem =
      "The page has content, but nothing of it can be seen: it is transparent, hidden, beside the screen or of the color of its background.";
    return { look, blank: false, problem, flaws: [] };
  }
  const problem =
    (cover && `A loading screen never goes away: ${cover} still covers the whole page.`) ||
    (waiting && `The page never gets further than "${waiting}".`) ||
    (faded &&
      `Most of the text on the first screen is invisible: ${faded} stays transparent. A script that should show it may be missing.`) ||
    null;
  return { look, blank: false, problem, flaws: problem ? [] : flawsOf(look, signs) };
}
