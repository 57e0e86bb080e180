/** Reduces the size of requests to the model: each message includes only the tool groups and instructions that it or its task needs. */
import { BUILD_KIND_WORDS } from "./build-kinds.ts";
import type { Instructions } from "./instructions.ts";
import { type TaskRoute, taskRoute } from "./task-route.ts";

export type GroupName = "browser" | "build" | "remote";

const words = (list: string) => new RegExp(`\\b(?:${list.replace(/\s*\n\s*/g, "")})\\b`, "i");
const SYSTEMS = "windows|macos|mac os|mac|linux|desktop";
// In a sentence, these words usually mean the computer or a window, not something to build.
const EVERYDAY = ["windows", "mac", "macos", "linux", "desktop", "rn"];
const KINDS = BUILD_KIND_WORDS.filter((word) => !EVERYDAY.includes(word)).map((word) => word.replaceAll("-", "[ _-]?"));

type Group = {
  name: GroupName;
  /** Prefixes of the ids of its tools. */
  prefixes: string[];
  /** Tools of the group that every message includes. */
  always: string[];
  /** A message that matches one of these needs the group; null means that every message does. Each expression runs in linear time. */
  askedBy: RegExp[] | null;
};

/** The order of the instructions and tool switches in a message. */
const GROUPS: readonly Group[] = [
  { name: "browser", prefixes: ["velmo_browser_"], always: ["velmo_browser_github_page"], askedBy: null },
  {
    name: "build",
    prefixes: ["velmo_build_", "velmo_toolchains_", "velmo_screenshots_"],
    always: [],
    askedBy: [
      words(`${KINDS.join("|")}|ios|iphone|app ?store|play ?store|google play|samsung|emulator|simulator|device|toolchain|sdk|jdk|xcode|
        installable|release|signing|keystore|screenshot|dmg|msi|appimage|desktop widget|desktop-style app`),
      /velmo_(?:build|toolchains|screenshots)_/i,
      /\b(?:install (?:it|this|that|the app|my app) on|(?:re)?build (?:it|this|that|the app|my app) (?:again|anew|once more))\b/i,
      new RegExp(
        `\\b(?:build|package|compile|export|ship)\\b[^.,;:!?\\r\\n]{0,40}\\bfor\\s(?:my\\s|the\\s)?(?:${SYSTEMS})\\b`,
        "i",
      ),
      new RegExp(`\\b(?:${SYSTEMS})[\\s-]+(?:apps?|application|programs?|exe|installer|build|binary|executable)\\b`, "i"),
    ],
  },
  {
    name: "remote",
    prefixes: ["velmo_remote_"],
    always: [],
    askedBy: [
      words(`ssh|sftp|servers?|host|vps|production|staging|remote|wordpress|wp-config|public_html|cpanel|hostinger|nginx|
        apache|deploy|private key`),
      /\broot@\w|\w\.pem\b|velmo_remote_/i,
      // A user at an IPv4 address. The lookbehind starts at the "@", so each character is read only once.
      /@(?<=\b[a-z][\w-]*@)\d{1,3}(?:\.\d{1,3}){3}\b/i,
    ],
  },
];

const DIRECT_EDIT =
  "This is a scoped one- or two-file task. Use grep/read on the named target files directly, then make the smallest safe change. Do not delegate to or spawn explorer subagents unless direct inspection is blocked. Default verification is pnpm lint or the modified test file only.";
const ON_DEMAND =
  "Some tools and manuals are loaded only when a request needs them: building installable apps, and servers over SSH. If you need one that is not available now, say what you need and the user will ask for it.";

type Part = { type?: unknown; text?: unknown; synthetic?: unknown } | null;
type PromptBody = { parts?: unknown; system?: unknown; tools?: unknown };
type Needs = {
  /** Groups that the task used before. They stay included. */
  before?: ReadonlySet<string>;
  /** Whether a server is saved: "my website" may then mean one on that server. */
  hasServers?: boolean;
  /** Whether the engine has tools with this prefix. Instructions for missing tools would mislead the agent. */
  isLent?: (prefix: string) => boolean;
};

/** Returns the text that the person wrote in a message, without text that the application added. */
export function textOf({ parts }: PromptBody): string {
  return (Array.isArray(parts) ? (parts as Part[]) : [])
    .filter((part) => part?.type === "text" && !part.synthetic)
    .flatMap((part) => (typeof part?.text === "string" ? part.text : []))
    .join("\n");
}

/** Returns the tool groups that a message needs. */
export function chooseGroups({ text, before = new Set(), hasServers = false }: Needs & { text: string }): Set<string> {
  const chosen = new Set(before);
  for (const { name, askedBy } of GROUPS) if (!askedBy || askedBy.some((rule) => rule.test(text))) chosen.add(name);
  if (hasServers) chosen.add("remote");
  return chosen;
}

/** Returns an on or off switch for every group. Without a switch, the engine would keep the one of an earlier message. */
export function toolsOff({ chosen }: { chosen: ReadonlySet<string> }): Record<string, boolean> {
  return Object.fromEntries(
    GROUPS.flatMap(({ name, prefixes, always }) => [
      ...prefixes.map((prefix) => [`${prefix}*`, chosen.has(name)] as const),
      ...always.map((tool) => [tool, true] as const),
    ]),
  );
}

export type ScopedPrompt = { body: unknown; chosen: ReadonlySet<string>; route?: TaskRoute };

/** Returns the message with the tool switches and instructions that it needs, and the chosen groups. Everything else stays unchanged. */
export function scopePrompt(body: unknown, { instructions, ...needs }: Needs & { instructions: Instructions }): ScopedPrompt {
  if (typeof body !== "object" || body === null || Array.isArray(body)) return { body, chosen: needs.before ?? new Set() };
  const prompt: PromptBody = body;
  const text = textOf(prompt);
  const chosen = chooseGroups({ text, ...needs });
  const route = taskRoute(text);
  const { isLent = () => true } = needs;
  const grouped = new Set<string>(GROUPS.map(({ name }) => name));
  // Instructions that belong to no tool group are included in every message, as their tools are.
  const others = Object.keys(instructions.groups).filter((name) => !grouped.has(name));
  // Instructions are included only if the tools of the same name exist, whatever else is in the group.
  const chapter = (name: string) => isLent(`velmo_${name}_`) && instructions.groups[name];
  const system = [
    prompt.system,
    route.kind === "direct" && DIRECT_EDIT,
    ...GROUPS.map(({ name }) => chosen.has(name) && chapter(name)),
    ...others.map(chapter),
    GROUPS.some(({ name }) => !chosen.has(name)) && ON_DEMAND,
  ]
    .filter(Boolean)
    .join("\n\n");
  const tools = { ...toolsOff({ chosen }), ...(prompt.tools as object | undefined) };
  return { body: { ...prompt, tools, ...(system && { system }) }, chosen, route };
}
