/** Thumbnails for the kinds of output. Their colours are the same in both themes. */
import type { ReactNode } from "react";
import "./home.css";

/**
 * Resolved by CSS when the SVG is painted, so the custom property has to be in scope wherever a
 * thumbnail is shown. Without it the fill falls back to the inherited value, which is black by
 * default. The other constants here are plain hex values and need no stylesheet.
 */
const PAPER = "var(--drawing-paper)";
/**
 * Grey for whatever should recede: the default colour of the text lines, the track of a switch
 * that is off, grid lines, outlines and connectors. A change here shows in many of the drawings at
 * once.
 */
const RULE = "#d9d8d3";
/**
 * Near-black for lettering and for the heaviest shapes, such as the chatbot sidebar or the phone
 * outline. It doesn't follow the theme, so it has to stay readable on PAPER.
 */
const INK = "#2a2b30";
/**
 * Marks the active or selected part of a drawing. In the desktop widget, dot 5 of 12 gets it:
 * column 5 % 4 = 1 and row floor(5 / 4) = 1 put that dot at x 28.5 and y 41.5, while the other
 * eleven use RULE.
 */
const BLUE = "#3f7ee8";
/**
 * Light fill for secondary areas such as the notebook cells. The chatbot also passes it to
 * SketchLines, which sets its second group of lines apart from the grey group above.
 */
const PALE_BLUE = "#cfe0fa";
/**
 * Accent of the chatbot, notebook, chart ring and audio drawings. The ring declares a pathLength
 * of 100, so its dash pattern "62 38" reads as percentages: 62% is violet and the rest shows the
 * paler circle below. Its rotation by -90 degrees moves the start of the dash from three o'clock
 * to twelve o'clock.
 */
const VIOLET = "#8163e0";
/**
 * Used for the first pill of the mobile app and the bars of the chart. Each bar starts at y = 54 -
 * height, which keeps the feet on one line: the bar of 38 runs from y 16 to 54, the bar of 14 from
 * 40 to 54. The heights also serve as React keys there, so they must differ.
 */
const ORANGE = "#ee8a3d";
/**
 * Frames the selected cell of the spreadsheet, among other things. That frame has to follow the
 * grid path: columns are 23 wide from x 23.5 and rows 12 high from y 12.5, so the frame at 46.5,
 * 24.5 with size 23 by 12 covers exactly one cell.
 */
const GREEN = "#3fa56b";

/**
 * Common root of the thumbnails. The viewBox repeats the width and height, so one drawing unit is
 * one CSS pixel as long as no stylesheet resizes the element. Shapes beyond the box are cut off,
 * and the phone relies on this: its outline closes at y 85 in a picture 84 high, so the bottom
 * edge disappears and the phone seems to continue.
 */
function Picture({ width, height, children }: { width: number; height: number; children: ReactNode }) {
  // Hidden from assistive technology, lettering such as "Landing page" included. Whatever shows a
  // thumbnail therefore has to supply the name of the kind as real text.
  return (
    <svg width={width} height={height} viewBox={`0 0 ${width} ${height}`} aria-hidden="true" className="kind-drawing">
      {children}
    </svg>
  );
}

/**
 * Position and size in the units of the enclosing picture. x and y may be left out because an SVG
 * rect then starts at 0; the grass of the game does this with x.
 */
type Box = { x?: number; y?: number; width: number; height: number };
/**
 * Filled rectangle without an outline. Only rx is set, and SVG then uses the same value for ry and
 * limits each to half the side. A radius of half the height gives a pill, as with height 8 and r
 * 4. Pass r={0} for square corners, because leaving it out rounds them by 2.
 */
const Block = ({ fill, r = 2, ...box }: Box & { fill: string; r?: number }) => <rect {...box} rx={r} fill={fill} />;
/**
 * Sheet or card surface with a faint outline of about 8% black. The outline is one unit wide and
 * centred on the edge, so half of it lies outside the box. Sheets that fill a picture therefore
 * start at 0.5 and are one unit smaller than it: the outline then covers whole pixels and isn't
 * clipped.
 */
const Paper = ({ r = 5, ...box }: Box & { r?: number }) => <rect {...box} rx={r} fill={PAPER} stroke="#00000014" />;

/** Lines that represent text. `widths` are percentages, repeated for further lines. */
function SketchLines({
  x,
  y,
  width,
  count,
  widths = [100, 86, 92, 70],
  fill = RULE,
}: {
  /**
   * Left edge shared by the lines; shorter ones end earlier on the right, like left-aligned text.
   */
  x: number;
  /**
   * Top of the first line, not a text baseline.
   */
  y: number;
  /**
   * Length of a line at 100 percent, in drawing units.
   */
  width: number;
  /**
   * Number of lines. The block is (count - 1) * 5 + 2 units high, so 7 lines need 32; check this
   * against the sheet below them when you raise it. Zero draws nothing.
   */
  count: number;
  /**
   * Must hold at least one entry. With an empty array the index would be NaN and so would the
   * width, and the non-null assertion below would hide this from the type checker.
   */
  widths?: readonly number[];
  /**
   * Needs a value of its own on coloured ground: the diagram passes translucent white for the line
   * on its blue box.
   */
  fill?: string;
}) {
  // Each line is 2 high and starts 5 below the one before, which leaves a gap of 3. The modulo
  // starts `widths` again when it runs out. With y 31, width 44, count 2 and widths 100 and 72,
  // the result is a line of 44 at y 31 and one of 31.68 at y 36. The index can be the key because
  // the lines never change order.
  return Array.from({ length: count }, (_, line) => (
    <Block key={line} x={x} y={y + line * 5} width={(width * widths[line % widths.length]!) / 100} height={2} r={1} fill={fill} />
  ));
}

/**
 * Small window with a title bar and three dots, used for the website and the two browser
 * extensions. The bar takes the top 7.5 units and isn't subtracted from the coordinates of the
 * children, so these still count from the picture's top left corner and should start below it.
 * Children come last because SVG paints in document order; placed earlier, they would vanish under
 * the paper.
 */
function MiniWindowFrame({ width, height, children }: { width: number; height: number; children: ReactNode }) {
  // The frame is derived from the size: for 132 by 70 the paper is 131 by 69 at 0.5, and the line
  // under the title bar runs from x 0.5 to 131.5. The dots sit at x 6, 11 and 16 whatever the
  // width.
  return (
    <Picture width={width} height={height}>
      <Paper x={0.5} y={0.5} width={width - 1} height={height - 1} />
      <path d={`M.5 7.5h${width - 1}`} stroke="#00000012" />
      {["#ee6a5f", "#f5bd4f", "#61c454"].map((fill, dot) => (
        <circle key={fill} cx={6 + dot * 5} cy={4} r={1.5} fill={fill} />
      ))}
      {children}
    </Picture>
  );
}

/**
 * Switch drawn as a track of 9 by 5 with a white knob. The knob's centre is 2.5 from the left end
 * when off and 2.5 from the right end when on, so it mirrors exactly. At x 109 that means 111.5
 * for off and 115.5 for on. Change the track width and the 6.5 together.
 */
const Toggle = ({ x, y, on }: { x: number; y: number; on: boolean }) => (
  <>
    <Block x={x} y={y} width={9} height={5} r={2.5} fill={on ? BLUE : RULE} />
    <circle cx={x + (on ? 6.5 : 2.5)} cy={y + 2.5} r={1.6} fill="#fff" />
  </>
);

/**
 * Gradient background for the two desktop kinds. `id` has to be unique in the whole page, not just
 * in this SVG, because url(#id) is looked up in the document; with a clash the background would
 * take its paint from whichever element comes first. The gradients and the clip path written
 * directly into other thumbnails follow the same rule.
 */
function PastelDesk({ id, children }: { id: string; children: ReactNode }) {
  // The size is fixed, so children can place their cards with plain numbers inside 116 by 66. The
  // gradient element draws nothing itself; its coordinates from 0 to 1 are fractions of the
  // rectangle that refers to it, which makes the colours run from the top left to the bottom right
  // corner.
  return (
    <Picture width={116} height={66}>
      <linearGradient id={id} x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor="#f6d9c8" />
        <stop offset=".5" stopColor="#dcd3f3" />
        <stop offset="1" stopColor="#c3dcf4" />
      </linearGradient>
      <rect width={116} height={66} rx={6} fill={`url(#${id})`} />
      {children}
    </Picture>
  );
}

/**
 * Horizontal centres of the trees in the game, also used as their keys, so values must not repeat.
 * The tree path has its foot at the origin and is moved to y 52, the top of the ground. Trees at
 * odd positions are scaled to 0.8 and lighter: the tree at 18 spans x 7 to 29 and is 30 high, the
 * one at 38 spans 29.2 to 46.8 and is 24 high.
 */
const PINES = [18, 38, 62, 88, 108];
/**
 * Bar heights of the audio drawing. Bars are 3 wide, 6 apart and centred on y 15, so a height of
 * 22 runs from y 4 to 26; above 30 a bar would be cut off at the top. The 20 entries end at x 120
 * of 124, and one more would cross the right edge. Heights repeat, which is why the keys there are
 * indexes.
 */
const WAVE = [4, 8, 12, 6, 16, 20, 10, 22, 14, 8, 18, 12, 6, 16, 10, 4, 12, 8, 14, 6];

/** Thumbnails by kind id. */
export const KIND_THUMBNAILS: Readonly<Record<string, ReactNode>> = {
  website: (
    <MiniWindowFrame width={132} height={78}>
      <SketchLines x={48} y={15} width={36} count={1} />
      <text x={66} y={31} fontSize={9} fontWeight={650} textAnchor="middle" fill={INK}>
        Landing page
      </text>
      <SketchLines x={36} y={37} width={60} count={1} />
      <Block x={54} y={44} width={24} height={8} r={4} fill={INK} />
      <Block x={8} y={59} width={116} height={13} r={3} fill={PALE_BLUE} />
    </MiniWindowFrame>
  ),
  chatbot: (
    <Picture width={132} height={66}>
      <Paper x={0.5} y={0.5} width={131} height={65} />
      <path d="M.5 5.5a5 5 0 0 1 5-5H34v65H5.5a5 5 0 0 1-5-5z" fill={INK} />
      <Block x={7} y={10} width={20} height={4} fill={VIOLET} />
      <Block x={7} y={19} width={16} height={3} fill="#ffffff3d" />
      <Block x={7} y={26} width={19} height={3} fill="#ffffff3d" />
      <circle cx={46} cy={16} r={5} fill="#f0c9a8" />
      <SketchLines x={56} y={11} width={62} count={3} />
      <SketchLines x={74} y={31} width={44} count={2} widths={[100, 72]} fill={PALE_BLUE} />
      <rect x={41.5} y={47.5} width={83} height={11} rx={5.5} fill="none" stroke={RULE} />
      <circle cx={118} cy={53} r={3.5} fill={VIOLET} />
    </Picture>
  ),
  "desktop-app": (
    <PastelDesk id="desk-app">
      <Paper x={30} y={9} width={56} height={48} r={6} />
      <circle cx={58} cy={28} r={13} fill="none" stroke={RULE} strokeWidth={3} />
      <path d="M58 15a13 13 0 1 1-12.4 9" fill="none" stroke={BLUE} strokeWidth={3} strokeLinecap="round" />
      <text x={58} y={30.5} fontSize={7} fontWeight={650} textAnchor="middle" fill={INK}>
        25:00
      </text>
      <Block x={42} y={47} width={32} height={4} fill={BLUE} />
    </PastelDesk>
  ),
  "desktop-widget": (
    <PastelDesk id="desk-widget">
      <Paper x={12} y={10} width={42} height={46} r={6} />
      <text x={18} y={26} fontSize={14} fontWeight={650} fill={INK}>
        22
      </text>
      {Array.from({ length: 12 }, (_, dot) => (
        <circle key={dot} cx={20 + (dot % 4) * 8.5} cy={34 + Math.floor(dot / 4) * 7.5} r={1.8} fill={dot === 5 ? BLUE : RULE} />
      ))}
      <Paper x={62} y={10} width={42} height={46} r={6} />
      <Block x={68} y={17} width={18} height={4} fill={INK} />
      <SketchLines x={68} y={29} width={30} count={4} />
    </PastelDesk>
  ),
  "mobile-app": (
    <Picture width={62} height={84}>
      <path d="M1 85V12A11 11 0 0 1 12 1h38a11 11 0 0 1 11 11v73z" fill={PAPER} stroke={INK} strokeWidth={2} />
      <Block x={22} y={6} width={18} height={3} r={1.5} fill={INK} />
      <text x={31} y={21} fontSize={6.5} fontWeight={700} letterSpacing={0.8} textAnchor="middle" fill={INK}>
        MENU
      </text>
      <Block x={8} y={27} width={14} height={5} r={2.5} fill={ORANGE} />
      <Block x={25} y={27} width={12} height={5} r={2.5} fill="#eceae5" />
      <Block x={40} y={27} width={14} height={5} r={2.5} fill="#eceae5" />
      {[39, 55, 71].map((y) => (
        <g key={y}>
          <Block x={8} y={y} width={11} height={11} fill="#dcbf9c" />
          <SketchLines x={24} y={y + 2} width={28} count={2} widths={[100, 64]} />
        </g>
      ))}
    </Picture>
  ),
  "chrome-extension": (
    <MiniWindowFrame width={132} height={70}>
      {["#e3574a", "#f2bf45", "#4aa564", "#4a86e0"].map((stroke, quarter) => (
        <circle
          key={stroke}
          cx={24}
          cy={27}
          r={7}
          fill="none"
          stroke={stroke}
          strokeWidth={5}
          strokeDasharray="11 33"
          strokeDashoffset={-11 * quarter}
        />
      ))}
      <SketchLines x={12} y={44} width={52} count={4} />
      <Paper x={76} y={14} width={48} height={49} r={4} />
      {[20, 30, 40].map((y, row) => (
        <g key={y}>
          <SketchLines x={82} y={y + 1.5} width={20} count={1} />
          <Toggle x={109} y={y} on={row < 2} />
        </g>
      ))}
      <Block x={82} y={51} width={36} height={7} fill={BLUE} />
    </MiniWindowFrame>
  ),
  "safari-extension": (
    <MiniWindowFrame width={132} height={70}>
      <circle cx={24} cy={27} r={9.5} fill={BLUE} />
      <path d="m29.5 21.5-3.7 7.3-7.3 3.7 3.7-7.3z" fill="#fff" />
      <SketchLines x={12} y={44} width={52} count={4} />
      <Paper x={76} y={14} width={48} height={49} r={4} />
      {[BLUE, RULE, RULE].map((fill, dot) => (
        <circle key={dot} cx={85 + dot * 8} cy={22} r={2.5} fill={fill} />
      ))}
      <SketchLines x={82} y={31} width={36} count={3} />
      <Block x={82} y={51} width={36} height={7} fill={BLUE} />
    </MiniWindowFrame>
  ),
  game: (
    <Picture width={132} height={66}>
      <linearGradient id="game-sky" x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stopColor="#8ec5ee" />
        <stop offset="1" stopColor="#e4f2f6" />
      </linearGradient>
      <rect width={132} height={66} rx={5} fill="url(#game-sky)" />
      {PINES.map((x, tree) => (
        <path
          key={x}
          d="M0-30 9-13H5L11 0h-22l6-13h-4z"
          fill={tree % 2 ? "#5b9a72" : "#3e7d58"}
          transform={`translate(${x} 52) scale(${tree % 2 ? 0.8 : 1})`}
        />
      ))}
      <path d="M0 52h132v9a5 5 0 0 1-5 5H5a5 5 0 0 1-5-5z" fill="#9a6b45" />
      <Block y={51} width={132} height={4} r={0} fill="#6cb35b" />
      <Block x={70} y={39} width={12} height={12} r={1} fill="#8a5a33" />
      <path d="m71 40 10 10m0-10L71 50" stroke="#6d4526" />
      <Block x={46} y={43} width={8} height={8} r={1.5} fill="#fff" />
    </Picture>
  ),
  building: (
    <Picture width={84} height={78}>
      <path d="m42 3 34 17-34 17L8 20z" fill="#dcdbd6" />
      <path d="M8 20v38l34 17V37z" fill="#b3b2ac" />
      <path d="M76 20v38L42 75V37z" fill="#8f8e88" />
      {[0, 1].flatMap((row) =>
        [0, 1, 2].map((column) => (
          <g key={`${row}${column}`} fill="#f6f5f0">
            <path d={`m${13 + column * 10} ${30 + column * 5 + row * 17} 6 3v9l-6-3z`} />
            <path d={`m${71 - column * 10} ${30 + column * 5 + row * 17}-6 3v9l6-3z`} opacity={0.85} />
          </g>
        )),
      )}
    </Picture>
  ),
  automations: (
    <Picture width={124} height={72}>
      <Paper x={2} y={22} width={28} height={28} r={7} />
      <rect x={10} y={29} width={12} height={15} rx={2} fill="none" stroke={INK} strokeWidth={1.4} />
      <Block x={13} y={27} width={6} height={4} fill={INK} />
      <path d="M31 36h15M78 36h7V18h7M85 36v18h7" fill="none" stroke={BLUE} strokeWidth={1.6} />
      <rect x={47} y={21} width={30} height={30} rx={8} fill={INK} />
      <path d="m55.5 29.5 6.5 13 6.5-13" fill="none" stroke="#fff" strokeWidth={3} strokeLinecap="round" strokeLinejoin="round" />
      <Paper x={93} y={4} width={28} height={28} r={7} />
      <rect x={100} y={11.5} width={14} height={13} rx={2} fill="none" stroke={INK} strokeWidth={1.4} />
      <path d="M100 16h14" stroke={INK} strokeWidth={1.4} />
      <Paper x={93} y={40} width={28} height={28} r={7} />
      <circle cx={107} cy={54} r={4.5} fill={GREEN} />
    </Picture>
  ),
  notebook: (
    <Picture width={118} height={76}>
      <Paper x={0.5} y={0.5} width={58.5} height={75} />
      <Paper x={59} y={0.5} width={58.5} height={75} />
      <g fontSize={8} fontWeight={650} fill={INK}>
        <text x={8} y={15}>
          Notes
        </text>
        <text x={67} y={15}>
          Ideas
        </text>
      </g>
      <path d="M30 33v8M18 51v-6h24v6M30 41v4" fill="none" stroke={RULE} strokeWidth={1.4} />
      <Block x={22} y={25} width={16} height={9} fill={VIOLET} />
      <Block x={10} y={51} width={16} height={9} fill={PALE_BLUE} />
      <Block x={34} y={51} width={16} height={9} fill={PALE_BLUE} />
      <SketchLines x={67} y={25} width={42} count={3} />
      <Block x={67} y={46} width={42} height={9} fill={PALE_BLUE} />
    </Picture>
  ),
  slides: (
    <Picture width={148} height={70}>
      <linearGradient id="slide" x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor="#1d2f57" />
        <stop offset="1" stopColor="#31549a" />
      </linearGradient>
      <Paper x={1} y={12} width={50} height={46} r={4} />
      <SketchLines x={7} y={20} width={18} count={5} />
      <Paper x={97} y={12} width={50} height={46} r={4} />
      <SketchLines x={124} y={20} width={17} count={5} />
      <rect x={28} y={3} width={92} height={62} rx={5} fill="url(#slide)" />
      <g fontSize={8.5} fontWeight={650} fill="#fff">
        <text x={37} y={24}>
          Professional
        </text>
        <text x={37} y={35}>
          Land Investment
        </text>
        <text x={37} y={46}>
          Analysis
        </text>
      </g>
      <Block x={37} y={53} width={16} height={2} r={1} fill="#8fb0ee" />
    </Picture>
  ),
  document: (
    <Picture width={110} height={84}>
      <g transform="rotate(-6 40 46)">
        <Paper x={16} y={10} width={46} height={62} r={3} />
        <SketchLines x={23} y={20} width={32} count={7} />
      </g>
      <g transform="rotate(3 70 46)">
        <Paper x={46} y={9} width={48} height={65} r={3} />
        <Block x={53} y={17} width={22} height={4} fill={INK} />
        <SketchLines x={53} y={28} width={34} count={7} />
      </g>
    </Picture>
  ),
  spreadsheet: (
    <Picture width={116} height={74}>
      <Paper x={0.5} y={0.5} width={115} height={60} r={3} />
      <path d="M.5 3.5a3 3 0 0 1 3-3h109a3 3 0 0 1 3 3v9H.5z" fill="#d8ecdf" />
      <Block x={1} y={12.5} width={22.5} height={47.5} r={0} fill="#efeeea" />
      <path
        d="M23.5.5v60m23-60v60m23-60v60m23-60v60M.5 12.5h115m-115 12h115m-115 12h115m-115 12h115"
        stroke={RULE}
        strokeWidth={0.8}
      />
      <rect x={46.5} y={24.5} width={23} height={12} fill="none" stroke={GREEN} strokeWidth={1.8} />
      <Block x={0.5} y={66} width={115} height={6} r={3} fill={GREEN} />
    </Picture>
  ),
  visualization: (
    <Picture width={124} height={66}>
      <Paper x={0.5} y={0.5} width={123} height={65} />
      {[14, 20, 26, 30, 38].map((height, bar) => (
        <Block key={height} x={11 + bar * 10} y={54 - height} width={7} height={height} fill={ORANGE} />
      ))}
      <circle cx={92} cy={26} r={12} fill="none" stroke="#e7e1f8" strokeWidth={5} />
      <circle
        cx={92}
        cy={26}
        r={12}
        fill="none"
        stroke={VIOLET}
        strokeWidth={5}
        pathLength={100}
        strokeDasharray="62 38"
        transform="rotate(-90 92 26)"
      />
      <SketchLines x={76} y={47} width={32} count={2} />
    </Picture>
  ),
  diagram: (
    <Picture width={112} height={72}>
      <path d="M56 24v12M24 48V36h64v12" fill="none" stroke="#a3a29b" strokeWidth={1.4} />
      <Paper x={36} y={4} width={40} height={20} r={4} />
      <SketchLines x={44} y={13} width={24} count={1} />
      <Paper x={4} y={48} width={40} height={20} r={4} />
      <SketchLines x={12} y={57} width={24} count={1} />
      <Block x={68} y={48} width={40} height={20} r={4} fill={BLUE} />
      <SketchLines x={76} y={57} width={24} count={1} fill="#ffffffb0" />
    </Picture>
  ),
  image: (
    <Picture width={122} height={82}>
      <linearGradient id="photo-warm" x1="0" y1="0" x2="1" y2="1">
        <stop offset="0" stopColor="#f7c873" />
        <stop offset="1" stopColor="#d9605a" />
      </linearGradient>
      <g transform="rotate(-8 42 42)">
        <Paper x={14} y={14} width={52} height={56} r={3} />
        <rect x={18} y={18} width={44} height={44} rx={1} fill="url(#photo-warm)" />
        <circle cx={40} cy={38} r={8} fill="#fff3d6" />
      </g>
      <g transform="rotate(6 82 42)">
        <Paper x={56} y={12} width={52} height={56} r={3} />
        <rect x={60} y={16} width={44} height={26} fill="#a8d4f2" />
        <rect x={60} y={41} width={44} height={19} fill="#3b79a8" />
        <path d="M60 46q6-3 11 0t11 0 11 0 11 0" fill="none" stroke="#ffffff80" />
      </g>
    </Picture>
  ),
  video: (
    <Picture width={124} height={70}>
      <linearGradient id="landscape" x1="0" y1="0" x2="0" y2="1">
        <stop offset="0" stopColor="#f3c59d" />
        <stop offset="1" stopColor="#f9e8d2" />
      </linearGradient>
      <clipPath id="frame">
        <rect width={124} height={70} rx={6} />
      </clipPath>
      <g clipPath="url(#frame)">
        <rect width={124} height={70} fill="url(#landscape)" />
        <circle cx={92} cy={22} r={8} fill="#fff6e2" />
        <path d="M0 52 30 27l20 17 22-21 52 34v13H0z" fill="#7f9a86" />
        <path d="M0 62q32-14 62-5t62-5v18H0z" fill="#4f6f5b" />
      </g>
      <circle cx={62} cy={35} r={13} fill="#161616" />
      <path d="m58 28.5 10.5 6.5L58 41.5z" fill="#fff" />
    </Picture>
  ),
  audio: (
    <Picture width={124} height={56}>
      {WAVE.map((height, bar) => (
        <Block key={bar} x={3 + bar * 6} y={15 - height / 2} width={3} height={height} r={1.5} fill={VIOLET} />
      ))}
      <circle cx={8} cy={44} r={6} fill={VIOLET} />
      <path d="m6.5 41.3 4.2 2.7-4.2 2.7z" fill="#fff" />
      <Block x={20} y={42.5} width={101} height={3} r={1.5} fill={RULE} />
      <Block x={20} y={42.5} width={33.7} height={3} r={1.5} fill={VIOLET} />
    </Picture>
  ),
};
