/** Parses the person's `~/.ssh/config`. The file is never written, and read again each time. */
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join } from "node:path";
import { matchesPattern } from "../../common/command-pattern.ts";
import { namesIn } from "../../common/file-stats.ts";
import { sshDir } from "./ssh-home.ts";

/** The patterns of a `Host` line, and the options below it. */
export type ConfigBlock = { patterns: string[]; options: [keyword: string, value: string][] };
export type ResolvedConfig = {
  /** Whether a `Host` line names this alias, not only a pattern such as `*`. */
  named: boolean;
  hostName: string | null;
  user: string | null;
  port: number | null;
  identityFiles: string[];
  /** Jump host or proxy command of the connection, which Velmo doesn't support. */
  jump: string | null;
};

const KEPT = new Set(["hostname", "user", "port", "identityfile", "proxyjump", "proxycommand"]);
const DEEPEST_INCLUDE = 4;

/** Whether a name matches a pattern with `*` and `?`, ignoring case. */
export const globMatch = (pattern: string, name: string): boolean => matchesPattern(name.toLowerCase(), pattern.toLowerCase());

/** Returns the lower-case keyword and the value of a line, or null for other lines. */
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

/** Returns the blocks of a config file, with included files in place. Empty if the file can't be read. */
export function readSshConfig({ home = homedir(), file = join(sshDir(home), "config") } = {}, depth = 0): ConfigBlock[] {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch {
    return [];
  }
  // Options before the first `Host` line apply to all hosts.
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
      // `Match` conditions aren't evaluated, so their options are skipped.
    } else if (keyword === "include" && depth < DEEPEST_INCLUDE) {
      const { patterns } = block;
      for (const path of includedFiles(value, home)) {
        const [first, ...others] = readSshConfig({ home, file: path }, depth + 1);
        if (first) blocks.push(...(first.options.length ? [first] : []), ...others);
      }
      // Options after an `Include` belong to the surrounding block, not to the last included one.
      if (blocks.at(-1) !== block) begin(patterns);
    } else if (KEPT.has(keyword)) {
      block.options.push([keyword, value]);
    }
  }
  return blocks;
}

/** Expands OpenSSH's `%` tokens and a leading `~`. */
export function expandTokens(value: string, { home, host, user }: { home: string; host: string; user: string | null }): string {
  const tokens: Record<string, string> = { "%": "%", d: home, h: host, u: user ?? "", r: user ?? "" };
  return value.replace(/%([%dhur])/g, (_token, name: string) => tokens[name] ?? "").replace(/^~(?=$|[/\\])/, () => home);
}

/** Returns the options for a host alias, as `ssh` would use them. `user`: the default user name. */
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
