/** A system whose shortcuts are made with Command. */
export const isApple = () => /Mac|iPhone|iPad/.test(navigator.platform);

/** How a shortcut is written on this system: "Mod+Shift+K" is "⌘⇧K" on Apple's and "Ctrl+Shift+K" elsewhere. */
export const keyLabel = (keys: string) =>
  isApple() ? keys.replace("Mod+", "⌘").replace("Shift+", "⇧") : keys.replace("Mod+", "Ctrl+");
