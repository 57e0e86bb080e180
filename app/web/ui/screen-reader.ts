declare global {
  interface Document {
    /** Some browsers don't have it yet. */
    ariaNotify?: (text: string) => void;
  }
}

/** Has a screen reader say what others see happen, once it has said what it is at. */
export const announce = (text: string): void => document.ariaNotify?.(text);
