/** Window event, fired by search buttons. The studio's shell then opens the command palette. */
export const OPEN_COMMAND_PALETTE_EVENT = "brimlos:open-command-palette";
export const openCommandPalette = () => void window.dispatchEvent(new Event(OPEN_COMMAND_PALETTE_EVENT));
