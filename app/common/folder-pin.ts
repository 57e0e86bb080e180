/**
 * Security check for folders that a page or the agent names: they must be inside a folder that the person has chosen, and outside system
 * folders.
 */
import { realpath as resolveLinks } from "node:fs/promises";

type System = { platform?: NodeJS.Platform; env?: NodeJS.ProcessEnv };

const UNIX_SYSTEM = [
  "/System",
  "/bin",
  "/sbin",
  "/usr",
  "/etc",
  "/var",
  "/private/etc",
  "/private/var",
  "/dev",
  "/proc",
  "/sys",
  "/boot",
  "/Library",
  "/Applications",
];
/** Home folders of Linux systems with a read-only root, where `/home` is a link to this folder. */
const HOMES_IN_VAR = "/var/home";
const WINDOWS_SYSTEM = [
  "Windows",
  "Program Files",
  "Program Files (x86)",
  "ProgramData",
  "System Volume Information",
  "$Recycle.Bin",
  "Recovery",
  "Boot",
];

/** Normalizes a path for comparison: no trailing slash, and on Windows one kind of slash and lower case. */
function normalise(dir: string, platform: NodeJS.Platform): string {
  return platform === "win32"
    ? dir
        .replaceAll("/", "\\")
        .replace(/(?<!\\)\\+$/, "")
        .toLowerCase()
    : dir.replace(/(?<!\/)\/+$/, "") || "/";
}

function isInside(dir: string, parent: string, platform: NodeJS.Platform): boolean {
  return dir === parent || dir.startsWith(parent + (platform === "win32" ? "\\" : "/"));
}

/** Whether a folder belongs to the operating system. Tasks can't run there. */
export function isSystemFolder(dir: unknown, { platform = process.platform, env = process.env }: System = {}): boolean {
  if (typeof dir !== "string" || !dir) return true;
  const folder = normalise(dir, platform);
  if (platform !== "win32") {
    if (isInside(folder, HOMES_IN_VAR, platform)) return false;
    return folder === "/" || UNIX_SYSTEM.some((root) => isInside(folder, root, platform));
  }
  if (!folder || /^\\*$|^[a-z]:$|^\\\\[^\\]+\\[^\\]+$/.test(folder)) return true;
  const drive = env.SystemDrive || "C:";
  const roots = [
    env.SystemRoot || env.windir,
    env.ProgramFiles,
    env["ProgramFiles(x86)"],
    env.ProgramW6432,
    env.ProgramData,
    ...WINDOWS_SYSTEM.map((name) => `${drive}\\${name}`),
  ];
  return roots.some((root) => root && isInside(folder, normalise(root, platform), platform));
}

/**
 * Returns the real path of the folder if it's inside an allowed folder, otherwise null. Symbolic links are resolved first, to prevent path
 * traversal.
 */
export async function pinFolder(
  dir: unknown,
  allowed: readonly unknown[],
  { realpath = resolveLinks as (path: string) => Promise<string>, platform = process.platform, env = process.env } = {},
): Promise<string | null> {
  const real = async (path: unknown) => {
    if (typeof path !== "string" || !path || path.includes("\0")) return null;
    const found = await realpath(path).catch(() => null);
    return found && !isSystemFolder(found, { platform, env }) ? found : null;
  };
  const folder = await real(dir);
  if (!folder) return null;
  for (const candidate of allowed) {
    const parent = await real(candidate);
    if (parent && isInside(normalise(folder, platform), normalise(parent, platform), platform)) return folder;
  }
  return null;
}
