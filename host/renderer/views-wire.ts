/** Position of an overlay page in the window's page, in CSS pixels. */
export type ViewPlace = { id: number; x: number; y: number; width: number; height: number; radius: number };

/** Input for an overlay page. Positions are fractions of its width and height. */
export type ViewInput =
  | { kind: "ready"; density: number }
  | { kind: "focus"; id: number; on: boolean }
  /** Text from an input method or an emoji picker. `unfinished` marks text that is still being composed. */
  | { kind: "text"; id: number; text: string; unfinished: boolean }
  | {
      kind: "mouse";
      id: number;
      type: "mouseMoved" | "mousePressed" | "mouseReleased" | "mouseWheel";
      x: number;
      y: number;
      /** Position on the screen. */
      screenX: number;
      screenY: number;
      button: number;
      buttons: number;
      clickCount: number;
      deltaX: number;
      deltaY: number;
      modifiers: number;
    }
  | {
      kind: "key";
      id: number;
      type: "keyDown" | "keyUp";
      key: string;
      code: string;
      keyCode: number;
      repeat: boolean;
      location: number;
      modifiers: number;
    };
