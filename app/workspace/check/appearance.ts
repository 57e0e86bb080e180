import { isPlain, type Picture } from "./picture.ts";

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
  /** What it says where a value is missing, such as "Total: NaN". */
  noValue: string | null;
  /** A control that can't be pressed, since a layer that nobody sees lies over it. */
  covered: { control: string; layer: string } | null;
  /** What keeps most of the first screen's text invisible. */
  faded: string | null;
};

type Seen = {
  look: Look;
  /** Nothing is there at all. */
  blank: boolean;
  /** Something is there and can't be seen. */
  problem: string | null;
  /** What is wrong with parts of a page that can be seen. */
  flaws: string[];
};

/** How a missing value is told. */
export const missingValue = (said: string) =>
  `The page shows "${/\[object \w+\]|undefined|NaN|Invalid Date/.exec(said)?.[0]}" in place of a value: "${said}".`;

function flawsOf({ stuck, noValue, covered }: Look): string[] {
  const flaws = [
    covered &&
      `"${covered.control}" can't be pressed: ${covered.layer} lies over it, although nobody sees it there.\nHide that layer with display: none, or give it pointer-events: none.`,
    noValue && missingValue(noValue),
    stuck && `A part of the page never gets further than "${stuck}".`,
  ];
  return flaws.filter((flaw) => typeof flaw === "string");
}

/** What somebody who looks at the page finds: its content, nothing, or something that is there and hidden. */
export function appearance(look: Look, picture: Picture | null): Seen {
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
  return { look, blank: false, problem, flaws: problem ? [] : flawsOf(look) };
}
