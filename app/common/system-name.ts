const NAMES: Readonly<Record<string, string>> = { win32: "Windows", darwin: "macOS" };

/** Returns the name of an operating system for people. `platform` is Node's name for it. */
export const systemName = (platform: string) => NAMES[platform] ?? "Linux";
