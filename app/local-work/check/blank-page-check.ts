import { missingValue } from "./missing-values.ts";
import { isPlain, type Picture } from "./screenshot-diff.ts";

/** What the script in the page sees of it. */
export type Look = {
  overlay: string | null;
  /** How much text there is, and how many pictures, controls and frames. */
  text: number;
  elements: number;
  /** Those on the first screen that draw themselves. */
  drawn: number;
  /** Whether there is more further down. */
  below: boolean;
  title: string;
  /** All that the page says, when it only asks for patience. */
  waiting: string | null;
  /** A layer without content over the whole page. */
  cover: string | null;
  /** A part of it that only asks for patience. */
  stuck: string | null;
  /** What it says where a value may be missing, such as "Total: NaN": the element's own words, and those around them. */
  noValue: { own: string; said: string }[];
  /** A control that a layer lies over which nobody sees; `whole`: over all of the screen. */
  covered: { control: string; layer: string; whole: boolean } | null;
  /** What keeps most of the first screen's text invisible. */
  faded: string | null;
};

type Seen = {
  look: Look;
  /** Nothing is there at all. */
  blank: boolean;
  /** Something is there and can't be seen. */
  problem: string | null;
  /** What is wrong with parts of a page that can be seen; a sign alone is a doubt. */
  flaws: Flaw[];
};
type Flaw = { text: string; isSure: boolean };

/** What tells a fault from words that only sound like one. */
export type Signs = {
  /** The page still waits for data, or got none. */
  waits: () => boolean;
  /** Whether somebody wrote these words as they stand. */
  isWritten: (text: string) => boolean;
};

function flawsOf({ stuck, noValue, covered }: Look, { waits, isWritten }: Signs): Flaw[] {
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

/** What somebody who looks at the page finds: its content, nothing, or something that is there and hidden. */
export function appearance(look: Look, picture: Picture | null, signs: Signs): Seen {
  const { text, elements, drawn, below, waiting, cover, faded } = look;
  const holds = text > 0 || elements > 0;
  const isSeen = picture ? !isPlain(picture) || drawn > 0 || below : holds;
  if (!isSeen && !holds) return { look, blank: true, problem: null, flaws: [] };
  if (!isSeen) {
    const problem =
      "The page has content, but nothing of it can be seen: it is transparent, hidden, beside the screen or of the colour of its background.";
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
