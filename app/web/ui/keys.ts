/** Whether shortcuts use the Command key. */
export const isApple = () => /Mac|iPhone|iPad/.test(navigator.platform);

/** Formats a shortcut for this operating system: "Mod+Shift+K" becomes "⌘⇧K" on Apple devices and "Ctrl+Shift+K" elsewhere. */
export const keyLabel = (keys: string) =>
  isApple() ? keys.replace("Mod+", "⌘").replace("Shift+", "⇧") : keys.replace("Mod+", "Ctrl+");
