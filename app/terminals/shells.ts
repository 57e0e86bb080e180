/** Chooses the shell for a terminal and its environment: the person's own, without the application's variables. */
import { basename, isAbsolute } from "node:path";
import { isFile } from "../common/file-stats.ts";

export type ShellChoice = { program: string; args: string[]; title: string };

/** Variables of this application, its engine and its host. */
const OWN_VARIABLES = /^(?:velmo_|opencode_|electron_|NoDefaultCurrentDirectoryInExePath$)/i;

/** The data folders of the application's engine. The person's own tools must not use them. */
export type EngineFolders = { configHome: string; dataHome: string };

export function terminalEnv(env: NodeJS.ProcessEnv, { configHome, dataHome }: EngineFolders): Record<string, string> {
  const kept = Object.entries(env).filter((entry): entry is [string, string] => {
    const [name, value] = entry;
    if (value === undefined || OWN_VARIABLES.test(name)) return false;
    return !(name === "XDG_CONFIG_HOME" && value === configHome) && !(name === "XDG_DATA_HOME" && value === dataHome);
  });
  return { ...Object.fromEntries(kept), TERM: "xterm-256color", COLORTERM: "truecolor" };
}

/** Returns the shells to try, in order of preference. */
export function shellChoices(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): ShellChoice[] {
  if (platform === "win32") {
    const prompts = env.ComSpec ? [env.ComSpec, "cmd.exe"] : ["cmd.exe"];
    return [
      { program: "powershell.exe", args: ["-NoLogo"], title: "PowerShell" },
      ...prompts.map((program) => ({ program, args: [], title: "Command Prompt" })),
    ];
  }
  return [env.SHELL, "/bin/bash", "/bin/sh"]
    .filter((program): program is string => program !== undefined && isAbsolute(program) && isFile(program))
    .map((program) => ({ program, args: [], title: basename(program) }));
}
