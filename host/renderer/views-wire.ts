/** Where a laid-over page stands in the window's own page, in that page's CSS pixels. */
export type ViewPlace = { id: number; x: number; y: number; width: number; height: number; radius: number };

/** What a person did on a laid-over page; a place is a share of its width and height. */
export type ViewInput =
  | { kind: "ready"; density: number }
  | { kind: "focus"; id: number; on: boolean }
  /** What an input method puts together, and what it or a symbol table enters in the end. */
  | { kind: "text"; id: number; text: string; unfinished: boolean }
  | {
      kind: "mouse";
      id: number;
      type: "mouseMoved" | "mousePressed" | "mouseReleased" | "mouseWheel";
      x: number;
      y: number;
      /** Where that is on the screen. */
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
