/*
 * Turns drawing operations with slide coordinates into absolutely positioned React elements. A
 * caller creates one brush per drawing, calls its operations from back to front, and then reads
 * `elements` and `area()`. Every operation ends in `put`, which records the box next to the
 * element, so that the covered area can be computed without measuring the page. Outlines and lines
 * become SVG, while texts and tables stay HTML and let the browser wrap their words.
 */
import { isRightToLeft } from "../../../../app/common/direction.ts";
import { sideOf, withMarks } from "../../../../app/common/slides/text.ts";

const FACES = { Inter: "Inter, system-ui, sans-serif", Consolas: "Consolas, ui-monospace, monospace" };
/**
 * Corners as "x,y" pairs in percent of the box. `shape` scales them to pixels.
 */
const POINTS = { diamond: "50,0 100,50 50,100 0,50", hexagon: "25,0 75,0 100,50 75,100 25,100 0,50" };
const SIDES = { l: "left", ctr: "center", r: "right" };
/** The indentation of a paragraph with a bullet, in pixels. */
const BULLET = 22.5;

/** Converts a colour of the drawing to CSS. */
export const colorText = (color) => (/^[0-9A-F]{6}$/.test(color) ? `#${color}` : color);

/** Renders paragraphs below each other. */
const Text = ({ paragraphs, font }) =>
  paragraphs.map((paragraph, at) => {
    const { runs, lineHeight, spaceAfterPx = 0, bullet } = paragraph;
    const { align, isTurned } = sideOf(paragraph);
    // The paragraph takes the font size of its first run, because the bullet sets no size of its
    // own and the line height is a factor of the font size.
    const style = {
      margin: `0 0 ${spaceAfterPx * 0.94}px`,
      paddingInlineStart: bullet ? BULLET : 0,
      lineHeight: lineHeight ?? 1.2,
      textAlign: SIDES[align],
      fontSize: runs[0]?.sizePx,
    };
    // A run without text is drawn as a zero-width space, so that an empty paragraph still takes up
    // a line. A font that isn't in FACES is used by its own name, with a serif font as the
    // fallback.
    return (
      <p key={at} dir={isTurned ? "rtl" : "ltr"} style={style}>
        {bullet && (
          <span className="bullet" style={{ color: colorText(bullet) }}>
            •
          </span>
        )}
        {runs.flatMap(withMarks).map(({ text, sizePx, bold, color, highlight }, at) => (
          <span
            key={at}
            style={{
              fontSize: sizePx,
              fontWeight: bold ? 700 : 400,
              color: color && colorText(color),
              background: highlight && colorText(highlight),
              fontFamily: FACES[font] ?? `"${font}", serif`,
            }}
          >
            {text || "\u200b"}
          </span>
        ))}
      </p>
    );
  });

/**
 * Draws slides as HTML, with the same operations as the exporter of presentation files. `elements` has the drawn elements in order, `area`
 * returns the box that they cover.
 */
export function createBrush(font) {
  const elements = [];
  const boxes = [];
  // Adds an element on top of the earlier ones. Its key is its position, which stays valid because
  // elements are only appended. `style` comes last and can override the box.
  function put({ x, y, w, h }, className, style, children) {
    boxes.push({ x, y, w, h });
    elements.push(
      <div key={elements.length} className={className} style={{ left: x, top: y, width: w, height: h, ...style }}>
        {children}
      </div>,
    );
  }
  // Draws an outline with optional text above it. Without `geometry` it is a rectangle, whose
  // radius is limited to half of the shorter side. A geometry that is neither in POINTS nor
  // "ellipse" gets no outline, but still its text.
  function shape({ x, y, w, h, geometry, radiusPx, fill, fillAlpha = 1, gradient, line, paragraphs, inset = 0, anchor, wrap }) {
    const look = {
      fill: fill ? colorText(fill) : "none",
      fillOpacity: fillAlpha,
      stroke: line?.widthPx > 0 ? colorText(line.color) : "none",
      strokeWidth: line?.widthPx,
      strokeDasharray: line?.dashed ? `${line.widthPx * 4} ${line.widthPx * 3}` : undefined,
    };
    // In a box of 200 by 80, the diamond's corner "100,50" becomes "200,40".
    const points = POINTS[geometry]?.replace(/(\d+),(\d+)/g, (_, left, top) => `${(left * w) / 100},${(top * h) / 100}`);
    const background = gradient && `linear-gradient(90deg, ${gradient.map(colorText).join(", ")})`;
    put({ x, y, w, h }, "shape", { background }, [
      <svg key="shape" width={w} height={h} aria-hidden="true">
        {points && <polygon points={points} {...look} />}
        {geometry === "ellipse" && <ellipse cx={w / 2} cy={h / 2} rx={w / 2} ry={h / 2} {...look} />}
        {!geometry && <rect width={w} height={h} rx={Math.min(radiusPx ?? 0, w / 2, h / 2)} {...look} />}
      </svg>,
      paragraphs && (
        <div
          key="text"
          className={anchor === "ctr" ? "text middle" : "text"}
          style={{ padding: inset, whiteSpace: wrap === false ? "pre" : undefined }}
        >
          <Text paragraphs={paragraphs} font={font} />
        </div>
      ),
    ]);
  }
  return {
    elements,
    area() {
      // Without boxes, the minimum is Infinity and the maximum -Infinity, hence the null below.
      const [left, top] = [Math.min(...boxes.map(({ x }) => x)), Math.min(...boxes.map(({ y }) => y))];
      const [right, bottom] = [Math.max(...boxes.map(({ x, w }) => x + w)), Math.max(...boxes.map(({ y, h }) => y + h))];
      return boxes.length ? { x: left, y: top, w: right - left, h: bottom - top } : null;
    },
    shape,
    // A text is a shape without fill and line, so it shares the padding and wrapping of shapes.
    text: (box, paragraphs, wrap = true) => shape({ ...box, paragraphs, wrap }),
    picture(box, { address }, crop = { l: 0, t: 0, r: 0, b: 0 }) {
      // The crop is in thousandths of a percent of the picture, cut from each side. With l and r
      // at 25,000, half of the width remains, so the picture is drawn 200% wide and shifted by
      // -50%. Opposite sides must add up to less than 100,000.
      const [width, height] = [100_000 / (100_000 - crop.l - crop.r), 100_000 / (100_000 - crop.t - crop.b)];
      const place = {
        left: `${(-crop.l * width) / 1000}%`,
        top: `${(-crop.t * height) / 1000}%`,
        width: `${100 * width}%`,
        height: `${100 * height}%`,
      };
      put(box, "picture", {}, <img src={address} alt="" style={place} draggable={false} />);
    },
    line({ x1, y1, x2, y2, color, widthPx, dashed, head = true }) {
      // At least one pixel each way, because a horizontal or vertical line would otherwise have a
      // box without height or width.
      const box = {
        x: Math.min(x1, x2),
        y: Math.min(y1, y2),
        w: Math.max(1, Math.abs(x2 - x1)),
        h: Math.max(1, Math.abs(y2 - y1)),
      };
      // The ends relative to the box. An arrow from 700,340 to 400,340 gets a box at x 400, runs
      // from 300 to 0 in it, and its head is turned by 180 degrees.
      const [fromX, fromY, toX, toY] = [x1 - box.x, y1 - box.y, x2 - box.x, y2 - box.y];
      const turn = (Math.atan2(toY - fromY, toX - fromX) * 180) / Math.PI;
      const size = widthPx * 3;
      const stroke = { stroke: colorText(color), strokeWidth: widthPx, strokeLinecap: "round" };
      put(
        box,
        "shape",
        { opacity: 0.85 },
        <svg width={box.w} height={box.h} aria-hidden="true">
          <line
            x1={fromX}
            y1={fromY}
            x2={toX}
            y2={toY}
            {...stroke}
            strokeDasharray={dashed ? `${widthPx * 4} ${widthPx * 3}` : undefined}
          />
          {head && (
            <polygon
              points={`0,0 ${-size},${size / 2} ${-size},${-size / 2}`}
              fill={colorText(color)}
              transform={`translate(${toX} ${toY}) rotate(${turn})`}
            />
          )}
        </svg>,
      );
    },
    table({ x, y, w, h, rows, isTurned, colWidths, sizePx, headerFill, headerInk, ink, rule }) {
      // The first row is the header, with its own fill, ink and bold text. Column widths are
      // fractions of the table's width. A cell whose text shows no direction follows the table's.
      const rowOf = (row, at) => {
        const look = { background: at ? undefined : colorText(headerFill), borderBottom: `1px solid ${colorText(rule)}` };
        return (
          <tr key={at} style={look}>
            {row.map((cell, column) => (
              <td key={column} style={{ width: colWidths[column] * w }}>
                <Text
                  paragraphs={[
                    {
                      lineHeight: 1.35,
                      isTurned: isRightToLeft(cell) ?? isTurned,
                      runs: [{ text: cell, sizePx, bold: !at, color: at ? ink : headerInk }],
                    },
                  ]}
                  font={font}
                />
              </td>
            ))}
          </tr>
        );
      };
      put(
        { x, y, w, h },
        "shape",
        {},
        <table style={{ width: w, height: h }}>
          <tbody>{rows.map(rowOf)}</tbody>
        </table>,
      );
    },
  };
}
