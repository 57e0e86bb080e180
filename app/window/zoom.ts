/** The studio's zoom factor. It is the same for every window, changed only by the person, and stored for the next start. */
import { existsSync } from "node:fs";
import { JsonFile } from "../common/json-file.ts";

export const ZOOM_MIN = 0.5;
export const ZOOM_MAX = 1.5;
export const ZOOM_DEFAULT = 1;
export const ZOOM_STEPS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5] as const;
/** Factors with a smaller difference count as equal. */
const TOLERANCE = 0.001;

export type ZoomAction = "in" | "out" | "reset";
export type KeyPress = {
  type: string;
  key: string;
  code: string;
  control: boolean;
  meta: boolean;
  alt: boolean;
  shift: boolean;
};

export const clampZoom = (factor: unknown) =>
  typeof factor === "number" && Number.isFinite(factor) && factor > 0
    ? Math.min(ZOOM_MAX, Math.max(ZOOM_MIN, factor))
    : ZOOM_DEFAULT;

/** Returns the stored factor, or the default if it is outside the limits. */
export function storedZoom(kept: unknown): number {
  if (typeof kept !== "number" || !(kept >= ZOOM_MIN - TOLERANCE && kept <= ZOOM_MAX + TOLERANCE)) return ZOOM_DEFAULT;
  return clampZoom(Math.round(kept * 100) / 100);
}

export function nextZoom(current: number, action: ZoomAction): number {
  if (action === "reset") return ZOOM_DEFAULT;
  const from = clampZoom(current);
  if (action === "in") return ZOOM_STEPS.find((step) => step > from + TOLERANCE) ?? ZOOM_MAX;
  return ZOOM_STEPS.findLast((step) => step < from - TOLERANCE) ?? ZOOM_MIN;
}

/** Returns the zoom action of a key press, or null. */
export function zoomShortcut(press: KeyPress, platform: NodeJS.Platform): ZoomAction | null {
  const { type, key, code, control, meta, alt, shift } = press;
  if (type !== "keyDown" && type !== "rawKeyDown") return null;
  const held = platform === "darwin" ? meta && !control : control && !meta;
  // AltGr is reported as Ctrl with Alt.
  if (!held || alt) return null;
  if (code === "NumpadAdd" || code === "Equal" || key === "+" || key === "=") return "in";
  if (code === "NumpadSubtract" || key === "-" || (code === "Minus" && !shift)) return "out";
  if (code === "Numpad0" || ((code === "Digit0" || key === "0") && !shift)) return "reset";
  return null;
}

/** Stores the factor in a file. An invalid file is repaired when it is loaded. */
export function createZoomStore(path: string) {
  const file = new JsonFile<{ zoomFactor?: unknown }>(path, {
    what: "the studio's zoom",
    understand: (stored) => stored ?? {},
    disposable: true,
  });
  const save = (zoomFactor: number) => void file.save({ zoomFactor });
  function load(): number {
    const kept = file.load()?.zoomFactor;
    const factor = storedZoom(kept);
    if (factor !== kept && existsSync(path)) save(factor);
    return factor;
  }
  return { load, save };
}

type Outlets = { apply?: (factor: number) => void; save?: (factor: number) => void };

export function createZoomController(initial: number = ZOOM_DEFAULT, { apply, save }: Outlets = {}) {
  let factor = storedZoom(initial);
  function act(action: ZoomAction): number {
    const next = nextZoom(factor, action);
    if (next !== factor) {
      factor = next;
      save?.(factor);
    }
    apply?.(factor);
    return factor;
  }
  return {
    current: () => factor,
    zoomIn: () => act("in"),
    zoomOut: () => act("out"),
    reset: () => act("reset"),
    /** Runs the zoom action of a key press. Returns false if it is no zoom shortcut. */
    handleInput(press: KeyPress, platform: NodeJS.Platform): boolean {
      const action = zoomShortcut(press, platform);
      if (action) act(action);
      return action !== null;
    },
  };
}
export type ZoomController = ReturnType<typeof createZoomController>;
