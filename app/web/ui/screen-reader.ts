declare global {
  interface Document {
    /** Not available in all browsers. */
    ariaNotify?: (text: string) => void;
  }
}

/** Makes screen readers announce a change that is only visible on screen, after their current output. */
export const announce = (text: string): void => document.ariaNotify?.(text);
