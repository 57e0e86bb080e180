import { screen } from "electron";

type Place = { x?: number; y?: number; width: number; height: number };

/** Returns the saved position, or nothing if it is no longer on a screen. */
export function usablePosition({ x, y, width, height }: Place): { x: number; y: number } | Record<string, never> {
  if (typeof x !== "number" || typeof y !== "number") return {};
  const seen = screen.getAllDisplays().some(({ workArea: area }) => {
    const across = Math.min(x + width, area.x + area.width) - Math.max(x, area.x);
    const down = Math.min(y + height, area.y + area.height) - Math.max(y, area.y);
    // At least this part of the title bar must be visible, so that the window can be moved.
    return across >= 100 && down >= 40;
  });
  return seen ? { x, y } : {};
}
