import { win32 } from "node:path";

/** Timeout for commands that aren't an installation, build or test. */
export const DEFAULT_COMMAND_TIMEOUT_MS = 120_000;
const INSTALL_TIMEOUT_MS = 600_000;
const BUILD_TIMEOUT_MS = 2_400_000;
const LARGE_TEST_TIMEOUT_MS = 600_000;

/** Full paths of Windows system programs. A search in PATH could find a malicious program with the same name. */
export const SYSTEM32 = win32.join(process.env.SystemRoot || process.env.windir || "C:\\Windows", "System32");
export const TASKKILL = win32.join(SYSTEM32, "taskkill.exe");
export const POWERSHELL = win32.join(SYSTEM32, "WindowsPowerShell", "v1.0", "powershell.exe");

/** Windows PowerShell fails to find its modules if it inherits PSModulePath from a newer PowerShell. */
export const envForWindowsTools = (): NodeJS.ProcessEnv => ({ ...process.env, PSModulePath: undefined });

/** Returns the timeout of a command in ms: `explicit` if valid, otherwise one for its kind. */
export function commandTimeout(command: string, explicit?: number): number {
  if (explicit !== undefined && Number.isFinite(explicit) && explicit > 0) return explicit;
  if (/\binstall\b|\b(npm|pnpm|yarn|bun)(\.cmd)?\s+(ci|i|add)\b/i.test(command)) return INSTALL_TIMEOUT_MS;
  if (/\b(build|gradle|expo prebuild)\b/i.test(command)) return BUILD_TIMEOUT_MS;
  if (/\b(test|vitest|jest|playwright)\b/i.test(command)) return LARGE_TEST_TIMEOUT_MS;
  return DEFAULT_COMMAND_TIMEOUT_MS;
}
