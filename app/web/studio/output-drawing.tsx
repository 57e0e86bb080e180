/** Thumbnail illustrations of the output formats. */
import { memo, type ReactNode } from "react";
import { type Drawing, drawingOf, styleOf } from "./output-badge.tsx";
import "./output-drawing.css";

/** Returns an SVG path of rounded rectangles. Each is given as "x y width height radius". */
const boxes = (...given: string[]) =>
  given
    .map((box) => {
      // A field missing at the end counts as 0, so a box without a radius gets square corners. The
      // fields need exactly one space between them: a second space would add an empty string,
      // which `Number` reads as 0, and shift the later fields.
      const [x = 0, y = 0, width = 0, height = 0, r = 0] = box.split(" ").map(Number);
      // Runs clockwise from the end of the top left corner, with relative steps after the absolute
      // `M`, which is why the paths of several boxes can be joined without a separator. The way
      // back is written as `2 * r - width`, so its minus sign comes from the value. The radius may
      // be at most half of the shorter side. At exactly half the straight part vanishes: "46 15
      // 122 7 3.5" has vertical sides of 7 - 2 * 3.5 = 0 and round ends.
      return `M${x + r} ${y}h${width - 2 * r}a${r} ${r} 0 0 1 ${r} ${r}v${height - 2 * r}a${r} ${r} 0 0 1-${r} ${r}h${2 * r - width}a${r} ${r} 0 0 1-${r}-${r}v${2 * r - height}a${r} ${r} 0 0 1 ${r}-${r}z`;
    })
    .join("");
/**
 * Gives boxes for bars of text, 4 high with radius 2, whose tops are `step` apart: `lines(14, 31,
 * [38, 29])` yields "14 31 38 4 2" and "14 41 29 4 2". The `list` drawing passes a step of 22 to
 * match its squares: the first bar starts at 40 and the first square at 37 with height 10, so both
 * are centred on 42.
 */
const lines = (x: number, y: number, widths: number[], step = 10) =>
  widths.map((width, line) => `${x} ${y + line * step} ${width} 4 2`);

/**
 * Drawings on a canvas of 184 × 168. Shapes are light grey by default; the class `shade` has the format's colour, and `frame` and `rule`
 * only an outline.
 */
const SHEETS: Record<Drawing, ReactNode> = {
  window: (
    <>
      <path d={boxes("46 15 122 7 3.5", ...lines(14, 31, [38, 29, 38, 25]), "63 31 50 22 3", "118 31 50 22 3")} />
      <path
        className="shade"
        d={boxes(
          "14 16 5 5 2.5",
          "24 16 5 5 2.5",
          "34 16 5 5 2.5",
          "63 105 13 70 2",
          "82 80 13 95 2",
          "100 120 13 55 2",
          "119 65 13 110 2",
          "137 95 13 80 2",
          "155 85 13 90 2",
        )}
      />
    </>
  ),
  site: (
    <>
      <path d={boxes("46 15 122 7 3.5", ...lines(14, 104, [66, 58]), "14 134 46 34 3", "68 134 46 34 3", "122 134 46 34 3")} />
      <path className="pale" d={boxes("14 32 154 58 4")} />
      <path
        className="shade"
        d={boxes("14 16 5 5 2.5", "24 16 5 5 2.5", "34 16 5 5 2.5", "52 50 78 8 2", "66 65 50 10 5", "128 103 40 12 6")}
      />
    </>
  ),
  page: (
    <>
      <path
        d={boxes(...lines(14, 32, [154, 142, 154, 111]), ...lines(14, 82, [154, 136, 92]), ...lines(14, 122, [154, 142, 60]))}
      />
      <path className="shade" d={boxes("14 15 77 7 2")} />
    </>
  ),
  table: (
    <>
      <path className="pale" d="M14 15h154v20H14zM14 35h38v108H14z" />
      <path
        className="rule"
        d="M14 15h154v128H14zM14 35h154M14 53h154M14 71h154M14 89h154M14 107h154M14 125h154M52 15v128M91 15v128M130 15v128"
      />
    </>
  ),
  slides: (
    <>
      <path
        d={`${boxes("43 64 93 4 2", "60 123 40 27 3", "106 123 40 27 3")}M155 123h28.5v27H155a3 3 0 0 1-3-3v-21a3 3 0 0 1 3-3z`}
      />
      <path className="shade" d={boxes("57 55 68 7 2", "14 123 40 27 3")} />
      <path className="frame" d={boxes("14.5 15.5 152 99 3")} />
    </>
  ),
  picture: (
    <>
      <path className="pale" d={boxes("14 15 154 118 4")} />
      <path
        className="shade"
        d="M14 112l42-40 30 28 26-22 56 50v1a4 4 0 0 1-4 4H18a4 4 0 0 1-4-4zM132 34a12 12 0 1 1 0 24 12 12 0 0 1 0-24z"
      />
      <path d={boxes("14 143 84 4 2")} />
    </>
  ),
  board: (
    <>
      <path d={boxes("14 15 46 4 2", "68 15 46 4 2", "122 15 46 4 2")} />
      <path
        className="shade"
        d={boxes("14 25 46 15 3", "14 45 46 22 3", "68 25 46 22 3", "68 52 46 22 3", "68 79 46 15 3", "122 25 46 16 3")}
      />
    </>
  ),
  list: (
    <>
      <path d={boxes(...lines(32, 40, [126, 107, 131, 87, 114], 22))} />
      <path
        className="shade"
        d={boxes("14 15 62 7 2", "14 37 10 10 2", "14 59 10 10 2", "14 81 10 10 2", "14 103 10 10 2", "14 125 10 10 2")}
      />
    </>
  ),
  chart: (
    <>
      <path className="rule" d="M14.5 34v92.5h154" />
      <path d={boxes("14 138 51 4 2", "74 138 38 4 2")} />
      <path
        className="shade"
        d={boxes(
          "14 15 77 7 2",
          "23 85 14 41 2",
          "44 62 14 64 2",
          "65 94 14 32 2",
          "86 44 14 82 2",
          "107 71 14 55 2",
          "128 55 14 71 2",
          "149 80 14 46 2",
        )}
      />
    </>
  ),
  building: (
    <>
      <path className="shade" d={boxes("14 15 62 7 2")} />
      <path className="wall" d="M115 135H16V34h150v101h-26M77 34v101M16 87h61M77 70h89" />
    </>
  ),
};
/**
 * Memoized on the drawing's name alone. The hue is set on the surrounding span as an inherited CSS
 * variable, so a new hue doesn't need these shapes to render again. The group is shifted by 26 and
 * 15 to put the drawings' origin at the paper's left edge. The paper ends at 15.5 + 180 = 195.5,
 * below the view box's height of 176, so its lower rounded corners lie outside the view.
 */
const Sheet = memo(({ drawing }: { drawing: Drawing }) => (
  <svg viewBox="0 0 236 176" aria-hidden="true" className="output-sheet">
    <rect x="26" y="15.5" width="184" height="180" rx="6" className="paper" />
    <g transform="translate(26 15)">{SHEETS[drawing]}</g>
  </svg>
));

/** Thumbnail of an output format with the aspect ratio 4:3. `hue` distinguishes outputs of the same format. */
export const OutputFormatThumbnail = ({ icon, hue }: { icon: string; hue?: number }) => (
  <span className="output-thumbnail" style={styleOf(icon, hue)}>
    <Sheet drawing={drawingOf(icon)} />
  </span>
);
