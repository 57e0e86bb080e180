/*
 * Draws the pictures that stand for a template: a wide preview and a small tile. Both take their
 * colours from the template's id through `blueprintGradient`, so a template looks the same
 * wherever it appears without storing a colour.
 */
import { useImageSource } from "../ui/index.ts";

/** Selected by the first character of the template's id. */
const GRADIENTS = [
  ["#4a154b", "#7c3085"],
  ["#0052cc", "#2684ff"],
  ["#5865f2", "#7983f5"],
  ["#34a853", "#4285f4"],
  ["#24292e", "#555555"],
  ["#e01e5a", "#ecb22e"],
  ["#ea580c", "#dc2626"],
  ["#059669", "#0d9488"],
] as const;

/**
 * An id that starts with "a" has the character code 97, and 97 % 8 = 1 selects the second
 * gradient. An empty id has no character to select by, so it gives undefined and the element stays
 * without a background.
 */
export function blueprintGradient(id: string, angle = "135deg"): string | undefined {
  if (!id) return undefined;
  const [from, to] = GRADIENTS[id.charCodeAt(0) % GRADIENTS.length]!;
  return `linear-gradient(${angle}, ${from}, ${to})`;
}

/**
 * The horizontal start and width of each bar in a table row of the sketch, in units of its 640 by
 * 360 view box.
 */
const COLUMNS = [
  [84, 64],
  [196, 108],
  [360, 76],
  [486, 52],
] as const;

/** A placeholder drawing of a page in the template's colour. */
function Sketch({ id }: { id: string }) {
  // The position serves as the React key, so two bars in one list must not share it. The opacity
  // is scaled by 0.3: the heading's 0.8 becomes 0.24. Rows start at y = 166 and are 28 apart, each
  // fainter by 0.11 before scaling, so the fifth is at 278 with 0.56.
  const bar = (x: number, y: number, width: number, height: number, opacity: number) => (
    <rect key={`${x} ${y}`} x={x} y={y} width={width} height={height} rx={height / 2} opacity={opacity * 0.3} />
  );
  return (
    <span className="absolute inset-0 bg-surface" aria-hidden="true">
      <span className="absolute inset-0 opacity-12" style={{ background: blueprintGradient(id, "to bottom right") }} />
      <svg viewBox="0 0 640 360" aria-hidden="true" className="absolute inset-0 size-full fill-ink">
        <rect x={52} y={54} width={536} height={252} rx={18} className="fill-surface stroke-line" />
        {bar(84, 86, 132, 12, 0.8)}
        {bar(84, 116, 312, 10, 0.45)}
        <rect x={84} y={142} width={472} height={1} opacity={0.12} />
        {[0, 1, 2, 3, 4].flatMap((row) => COLUMNS.map(([x, width]) => bar(x, 166 + 28 * row, width, 7, 1 - 0.11 * row)))}
      </svg>
    </span>
  );
}

/** The template's screenshot, or a placeholder drawing if it has none or it fails to load. */
export function BlueprintPreviewImage({ id, title, screenshotUrl }: { id: string; title: string; screenshotUrl?: string }) {
  const screenshot = useImageSource(screenshotUrl);
  return (
    <span className="relative block aspect-video w-full overflow-hidden">
      {screenshot ? (
        <img {...screenshot} alt={`Screenshot of ${title}`} loading="lazy" className="size-full object-cover" />
      ) : (
        <Sketch id={id} />
      )}
    </span>
  );
}

/** The template's icon on its gradient. */
export function BlueprintTile({ id }: { id: string }) {
  return (
    <span
      aria-hidden="true"
      className="grid size-7.5 flex-none place-content-center rounded-control"
      style={{ background: blueprintGradient(id) }}
    >
      <svg
        viewBox="0 0 40 40"
        aria-hidden="true"
        width={18}
        height={18}
        fill="none"
        stroke="#fff"
        strokeWidth={4}
        strokeLinecap="round"
      >
        <path d="M12 11.5 20 28l8-16.5" strokeLinejoin="round" />
      </svg>
    </span>
  );
}
