import { drawBlock } from "../../../../app/common/slides/blocks.ts";
import { drawBackground, groundOf } from "../../../../app/common/slides/slide.ts";
import { colorText, createBrush } from "./brush.jsx";

const probe = new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true });
const colors = new Map();
/** Returns a CSS colour, or null if it is transparent or invalid. */
export function colorOf(text) {
  if (!colors.has(text)) {
    probe.clearRect(0, 0, 1, 1);
    probe.fillStyle = "transparent";
    probe.fillStyle = text;
    probe.fillRect(0, 0, 1, 1);
    colors.set(text, probe.getImageData(0, 0, 1, 1).data[3] ? text : null);
  }
  return colors.get(text);
}

const pictures = new Map();
/** The image of a `data:` URL. Returns null until it is decoded, then calls `onRead`. */
function pictureAt(address, onRead) {
  if (!/^data:image\/(png|jpe?g|gif|webp);/i.test(address)) return null;
  if (!pictures.has(address)) {
    pictures.set(address, null);
    const image = new Image();
    image.onload = () => {
      pictures.set(address, { address, width: image.naturalWidth, height: image.naturalHeight });
      onRead();
    };
    image.src = address;
  }
  return pictures.get(address);
}

/** Draws each block. Returns the blocks in order, with their elements and the box that they cover. */
export function drawBlocks(blocks, theme, onRead) {
  return blocks.map((block) => {
    const brush = createBrush(theme.font);
    drawBlock(block, { brush, theme, colorOf, imageOf: (address) => pictureAt(address, onRead) });
    // A block that draws nothing yet still needs an area to click.
    const place = { x: Number(block.x) || 0, y: Number(block.y) || 0, w: Number(block.w) || 300, h: 40 };
    return { ...block, elements: brush.elements, area: brush.area() ?? place };
  });
}

/** A slide at full size, without controls. */
export function Drawing({ slide, drawn, theme, onRead }) {
  const brush = createBrush(theme.font);
  drawBackground(slide, { brush, theme, colorOf, imageOf: (address) => pictureAt(address, onRead) });
  const { colors, angle } = groundOf(slide, theme, colorOf);
  const shown = colors.map(colorText);
  const background = shown.length > 1 ? `linear-gradient(${angle}deg, ${shown.join(", ")})` : shown[0];
  return (
    <div className="slide" style={{ background }}>
      {brush.elements}
      {drawn.map(({ id, elements }) => (
        <div key={id}>{elements}</div>
      ))}
    </div>
  );
}
