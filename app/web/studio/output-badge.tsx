/*
 * Turns the name of an output format's icon into a kind of drawing, and that into a hue for the
 * stylesheet's `--hue` variable. The badge and the thumbnail use the same lookup, so their colours
 * agree unless a caller passes its own hue.
 */
import { outputFormatIcon } from "../foundation/output-format-icons.ts";
import type { Icon } from "../ui/index.ts";
import "./studio.css";

/** Types of illustration for outputs. */
export type Drawing = "window" | "site" | "page" | "table" | "slides" | "picture" | "board" | "list" | "chart" | "building";
const HUES: Record<Drawing, number> = {
  window: 290,
  site: 235,
  page: 255,
  table: 160,
  slides: 70,
  picture: 350,
  board: 200,
  list: 130,
  chart: 310,
  building: 25,
};
const OUTPUT_THUMBNAIL_KINDS: Record<string, Drawing> = {
  globe: "site",
  fileText: "page",
  notebook: "page",
  gridNine: "table",
  table: "table",
  presentation: "slides",
  image: "picture",
  video: "picture",
  flowArrow: "board",
  kanban: "board",
  listChecks: "list",
  chartBar: "chart",
  buildings: "building",
};
/**
 * Several icons share a drawing: `image` and `video` both give `picture`. A name that the map
 * lacks gives `window`, and so hue 290.
 */
export const drawingOf = (icon: string): Drawing => OUTPUT_THUMBNAIL_KINDS[icon] ?? "window";
/** CSS variable with the hue of the icon's output format. */
export const styleOf = (icon: string, hue = HUES[drawingOf(icon)]) => ({ "--hue": hue }) as React.CSSProperties;

/** Coloured icon of an output format. */
export function OutputFormatBadge({ icon, sign: Sign = outputFormatIcon(icon) }: { icon: string; sign?: Icon }) {
  return (
    <span className="output-badge" style={styleOf(icon)}>
      <Sign />
    </span>
  );
}
