import { win32 } from "node:path";

/** How long a command may take that is no install, build or test. */
export const DEFAULT_COMMAND_TIMEOUT_MS = 120_000;
const INSTALL_TIMEOUT_MS = 600_000;
const BUILD_TIMEOUT_MS = 2_400_000;
const LARGE_TEST_TIMEOUT_MS = 600_000;

/** Windows' own tools are run from here by their full paths, never found through PATH. */
export const SYSTEM32 = win32.join(process.env.SystemRoot || process.env.windir || "C:\\Windows", "System32");
export const TASKKILL = win32.join(SYSTEM32, "taskkill.exe");
export const POWERSHELL = win32.join(SYSTEM32, "WindowsPowerShell", "v1.0", "powershell.exe");

/** Started from a newer PowerShell, this one would look for its commands among the other's, and have none. */
export const envForWindowsTools = (): NodeJS.ProcessEnv => ({ ...process.env, PSModulePath: undefined });

/** The time limit of a command line in ms: the one given, else that of its class. */
export function commandTimeout(command: string, explicit?: number): number {
  if (explicit !== undefined && Number.isFinite(explicit) && explicit > 0) return explicit;
  if (/\binstall\b|\b(npm|pnpm|yarn|bun)(\.cmd)?\s+(ci|i|add)\b/i.test(command)) return INSTALL_TIMEOUT_MS;
  if (/\b(build|gradle|expo prebuild)\b/i.test(command)) return BUILD_TIMEOUT_MS;
  if (/\b(test|vitest|jest|playwright)\b/i.test(command)) return LARGE_TEST_TIMEOUT_MS;
  return DEFAULT_COMMAND_TIMEOUT_MS;
}
