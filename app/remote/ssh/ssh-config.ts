/** The person's own `~/.ssh/config`: the servers that they gave a short name to. Read only, and afresh each time. */
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join } from "node:path";
import { matchesPattern } from "../../common/command-pattern.ts";
import { namesIn } from "../../common/file-stats.ts";
import { sshDir } from "./ssh-home.ts";

/** The words of a `Host` line, and what is set beneath it. */
export type ConfigBlock = { patterns: string[]; options: [keyword: string, value: string][] };
export type ResolvedConfig = {
  /** Whether the config speaks of this name, and not only of every name. */
  named: boolean;
  hostName: string | null;
  user: string | null;
  port: number | null;
  identityFiles: string[];
  /** The host or command that the connection would pass through, which the shell cannot do. */
  jump: string | null;
};

const KEPT = new Set(["hostname", "user", "port", "identityfile", "proxyjump", "proxycommand"]);
const DEEPEST_INCLUDE = 4;

/** Whether a name matches a pattern with `*` and `?`, in any case. */
export const globMatch = (pattern: string, name: string): boolean => matchesPattern(name.toLowerCase(), pattern.toLowerCase());

/** The keyword, in lower case, and the value of a line; null for what says nothing. */
export function configLine(line: string): [keyword: string, value: string] | null {
  const found = /^([A-Za-z]+)(?:\s*=\s*|\s+(?!=))(\S.*)$/.exec(line.trim());
  if (!found) return null;
  const [, keyword = "", value = ""] = found;
  const quoted = /^"([^"]*)"$/.exec(value);
  return [keyword.toLowerCase(), quoted?.[1] ?? value.replace(/\s#.*$/, "").trimEnd()];
}

function includedFiles(value: string, home: string): string[] {
  return value.split(/\s+/).flatMap((word) => {
    const path = word.startsWith("~") ? join(home, word.slice(1)) : isAbsolute(word) ? word : join(sshDir(home), word);
    if (!basename(path).includes("*")) return [path];
    const names = namesIn(dirname(path)).filter((name) => globMatch(basename(path), name));
    return names.sort().map((name) => join(dirname(path), name));
  });
}

/** The blocks of a config file, included files in their place; none when it cannot be read. */
export function readSshConfig({ home = homedir(), file = join(sshDir(home), "config") } = {}, depth = 0): ConfigBlock[] {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    return [];
  }
  // What stands before the first `Host` line holds for every name.
  let block: ConfigBlock = { patterns: ["*"], options: [] };
  const blocks = [block];
  let skipping = false;
  const begin = (patterns: string[]) => {
    block = { patterns, options: [] };
    blocks.push(block);
  };
  for (const line of text.split("\n")) {
    const [keyword, value] = configLine(line) ?? ["", ""];
    if (keyword === "host") {
      begin(value.split(/\s+/));
      skipping = false;
    } else if (keyword === "match") {
      skipping = true;
    } else if (skipping) {
      // What a `Match` line decides is never worked out, so nothing beneath it counts.
    } else if (keyword === "include" && depth < DEEPEST_INCLUDE) {
      const { patterns } = block;
      for (const path of includedFiles(value, home)) {
        const [first, ...others] = readSshConfig({ home, file: path }, depth + 1);
        if (first) blocks.push(...(first.options.length ? [first] : []), ...others);
      }
      // What follows belongs to the block that the Include stands in, not to the last one it brought.
      if (blocks.at(-1) !== block) begin(patterns);
    } else if (KEPT.has(keyword)) {
      block.options.push([keyword, value]);
    }
  }
  return blocks;
}

/** A value with OpenSSH's `%` tokens and a leading `~` filled in. */
export function expandTokens(value: string, { home, host, user }: { home: string; host: string; user: string | null }): string {
  const tokens: Record<string, string> = { "%": "%", d: home, h: host, u: user ?? "", r: user ?? "" };
  return value.replace(/%([%dhur])/g, (_token, name: string) => tokens[name] ?? "").replace(/^~(?=$|[/\\])/, () => home);
}

/** What the config says about the name that a person types after `ssh`. `user` stands in where it names none. */
export function resolveSshConfig(
  blocks: ConfigBlock[],
  alias: string,
  { home = homedir(), user = null }: { home?: string; user?: string | null } = {},
): ResolvedConfig {
  const matching = (patterns: string[]) => patterns.filter((pattern) => !pattern.startsWith("!") && globMatch(pattern, alias));
  const applying = blocks.filter(
    ({ patterns }) =>
      matching(patterns).length && !patterns.some((pattern) => pattern.startsWith("!") && globMatch(pattern.slice(1), alias)),
  );
  const options = applying.flatMap((block) => block.options);
  const first = (keyword: string) => options.find(([name]) => name === keyword)?.[1] ?? null;
  const ownUser = first("user");
  const filled = (value: string, host: string) => expandTokens(value, { home, host, user: ownUser ?? user });
  const named = first("hostname");
  const hostName = named && filled(named, alias);
  const port = first("port");
  const through = [first("proxyjump"), first("proxycommand")].find((value) => value && value.toLowerCase() !== "none");
  return {
    named: applying.some(({ patterns }) => matching(patterns).some((pattern) => /[^*?]/.test(pattern))),
    hostName,
    user: ownUser,
    port: port && /^\d{1,5}$/.test(port) ? Number(port) : null,
    identityFiles: options.filter(([name]) => name === "identityfile").map(([, value]) => filled(value, hostName ?? alias)),
    jump: through ?? null,
  };
}
