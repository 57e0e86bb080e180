/** Cache of converted colours, by their CSS text. */
const known = new Map<string, string | null>();
const MAX_KNOWN = 10_000;
let pencil: OffscreenCanvasRenderingContext2D | null = null;

/**
 * Converts any CSS colour to six hexadecimal digits. Returns null for invalid and fully transparent colours. Semi-transparent colours are
 * blended with white.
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
    // A canvas ignores invalid colours and keeps the previous one, so reset it first.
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
