/** Fired on the window by every search button; the frame around the page opens its palette. */
export const OPEN_COMMAND_PALETTE_EVENT = "brimlos:open-command-palette";
export const openCommandPalette = () => void window.dispatchEvent(new Event(OPEN_COMMAND_PALETTE_EVENT));
