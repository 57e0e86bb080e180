import { execFileSync } from "node:child_process";
import { app } from "./app.ts";

type Area = { x: number; y: number; width: number; height: number };
let areas: Area[] | null = null;

/** Returns the displays from the X server. Without a screen, returns one of 1920 × 1080. */
function readAreas(): Area[] {
  const usual = [{ x: 0, y: 0, width: 1920, height: 1080 }];
  if (!app.hasScreen) return usual;
  try {
    const listed = execFileSync("xrandr", ["--listactivemonitors"], {
      encoding: "utf8",
      timeout: 2_000,
      stdio: ["ignore", "pipe", "ignore"],
    });
    const found = [...listed.matchAll(/ (\d+)\/\d+x(\d+)\/\d+\+(\d+)\+(\d+)/g)].map(([, width, height, x, y]) => ({
      x: Number(x),
      y: Number(y),
      width: Number(width),
      height: Number(height),
    }));
    return found.length ? found : usual;
  } catch {
    return usual;
  }
}

const displays = () => {
  areas ??= readAreas();
  return areas.map((area, index) => ({
    id: index + 1,
    bounds: area,
    workArea: area,
    size: area,
  }));
};

export const screen = { getAllDisplays: displays, getPrimaryDisplay: () => displays()[0]! };
