const known = new Map<string, string | null>();
const MAX_KNOWN = 10_000;
let pencil: OffscreenCanvasRenderingContext2D | null = null;

/**
 * Any colour that CSS knows, as six hexadecimal digits; null for what shows nothing or is no colour. A part-transparent one looks
 * as it does on white paper.
 */
export function normalizeColor(color: string | null | undefined): string | null {
  const text = color?.trim().toLowerCase();
  if (!text) return null;
  const before = known.get(text);
  if (before !== undefined) return before;
  if (known.size >= MAX_KNOWN) known.clear();
  const drawn = draw(text);
  known.set(text, drawn);
  return drawn;
}

function draw(color: string): string | null {
  pencil ??= new OffscreenCanvas(1, 1).getContext("2d", { willReadFrequently: true })!;
  const paint = (style: string) => {
    // What is no colour leaves the one before.
    pencil!.fillStyle = "transparent";
    pencil!.fillStyle = style;
    pencil!.fillRect(0, 0, 1, 1);
    return pencil!.getImageData(0, 0, 1, 1).data;
  };
  pencil.clearRect(0, 0, 1, 1);
  if (color === "currentcolor" || !paint(color)[3]) return null;
  paint("white");
  return [...paint(color).slice(0, 3)]
    .map((part) => part.toString(16).padStart(2, "0"))
    .join("")
    .toUpperCase();
}
