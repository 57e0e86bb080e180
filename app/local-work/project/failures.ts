/*
 * Turns the raw output of a failed command into a category and a summary, and then into text for
 * the agent or a message for the person. classifyFailure strips terminal codes and tries the port
 * pattern, the database rules and the general rules in that order, and the first match decides.
 * Its result, joined with a stage and an excerpt, is the failure that failureReport and fixRequest
 * read. Both separate commands from the system tool table, which the person must install, from
 * those the agent may add to the project. The shared patterns have no global flag, so they keep no
 * position between calls.
 */
import type { DatabaseIssue, FailureClass, OutputCategory, RunFailure, RunnerState } from "../../bridge/runner-records.ts";
import { stripAnsi } from "../../common/redact.ts";

/**
 * missingTool spreads these fields into its result, so their names must stay the same as the ones
 * failureReport and fixRequest read.
 */
type SystemTool = { toolName: string; installUrl: string };

/**
 * One entry serves several commands, so a missing `npx` leads to the same page as a missing
 * `node`. The summary still names the command that was not found.
 */
const NODE: SystemTool = { toolName: "Node.js", installUrl: "https://nodejs.org/" };

/** Runtimes and package managers that are installed on the computer, not in a project. */
const SYSTEM_TOOLS: Readonly<Record<string, SystemTool>> = {
  node: NODE,
  npm: NODE,
  npx: NODE,
  corepack: NODE,
  pnpm: { toolName: "pnpm", installUrl: "https://pnpm.io/installation" },
  yarn: { toolName: "Yarn", installUrl: "https://yarnpkg.com/getting-started/install" },
  bun: { toolName: "Bun", installUrl: "https://bun.sh/" },
  deno: { toolName: "Deno", installUrl: "https://deno.com/" },
};

/** Instruction for the agent about missing commands. */
const SYSTEM_TOOL_RULE =
  "Do not install, replace, symlink or download language runtimes or package managers (node, npm, npx, pnpm, yarn, bun, deno, corepack), do not run `curl | bash`-style installers, and never write into ~/.local/bin, /usr/local/bin, /opt/homebrew or any other existing install.";

/**
 * A bare list of alternatives, so each pattern must wrap it in a group. The patterns also end with
 * a word boundary, which lets 5432 match but not 54321.
 */
const DB_PORTS = "5432|3306|27017|6379|1433|26257|5984|9042|11211";
/**
 * Used between word boundaries. An underscore counts as part of a word, so a longer name such as
 * MY_DATABASE_URL does not match.
 */
const DB_SETTINGS = "DATABASE_URL|DB_(?:URL|HOST|NAME|USER|FILE|PATH)|MONGO_URI|MONGODB_URI|POSTGRES_URL|MYSQL_URL";

/** A pattern, or two patterns of which the second must follow the first on the same line. */
type Sign = RegExp | { first: RegExp; later: RegExp };

const DATABASE_RULES: { issue: DatabaseIssue; signs: Sign[]; summary: string }[] = [
  {
    issue: "unreachable",
    signs: [
      { first: /ECONNREFUSED/i, later: new RegExp(`:(?:${DB_PORTS})\\b`) },
      /MongooseServerSelectionError|MongoServerSelectionError|SequelizeConnectionRefusedError|\bP1001\b/i,
      /Can't reach database server|could not connect to server|Is the server running on (?:that )?host/i,
      { first: /Connection refused/i, later: new RegExp(`\\b(?:${DB_PORTS})\\b`) },
    ],
    summary:
      "The app’s database could not be reached: no database server answers at the address in its settings. Start that database server, or point the app at one that is running (its connection setting, such as DATABASE_URL in .env). For a site on this computer, a SQLite file needs no server at all.",
  },
  {
    issue: "credentials",
    signs: [
      /password authentication failed|ER_ACCESS_DENIED_ERROR|Access denied for user|Authentication failed against database/i,
      /\bP1000\b|SASL: SCRAM|bad auth|AuthenticationFailed|\bno pg_hba\.conf entry\b/i,
    ],
    summary:
      "The database refused the user name or password in the app’s settings. Check them in .env (or wherever the app reads its connection setting); they are not shown here.",
  },
  {
    issue: "missing-setting",
    signs: [
      /Environment variable not found:\s*\w/i,
      {
        first: new RegExp(`\\b(?:${DB_SETTINGS})\\b`, "i"),
        later: /is not set|is missing|is undefined|is required|\bnot\s+(?:set|defined|found)/i,
      },
      /\b(?:missing|no) (?:database|db) (?:url|connection string|config)/i,
    ],
    summary:
      "The app’s database setting is not set. Put it in .env (and its name in .env.example), make sure the server loads .env (`node --env-file=.env` in the start script, or dotenv), and run again.",
  },
  {
    issue: "no-database",
    signs: [/database "?[^\s"]+"? does not exist|ER_BAD_DB_ERROR|Unknown database|\bP1003\b/i],
    summary:
      "The database named in the app’s settings does not exist on that server. Create it, or correct the name in the connection setting.",
  },
  {
    issue: "no-table",
    signs: [/relation "?[^\s"]+"? does not exist|no such table|ER_NO_SUCH_TABLE|Table '[^\s']+' doesn't exist|\bP2021\b/i],
    summary:
      "A table the app uses does not exist: its tables were never created. Create them when the app starts (CREATE TABLE IF NOT EXISTS, or the ORM’s migration in the start script) and run again.",
  },
  {
    issue: "sqlite-file",
    signs: [/SQLITE_CANTOPEN|unable to open database file|SQLITE_NOTADB|file is not a database/i],
    summary:
      "The SQLite database file could not be opened. Check the path in the app’s settings and that its folder exists (create it when the app starts).",
  },
];

// dash prints `sh: 1: vite: not found`; other shells print "command not found".
const DASH_NOT_FOUND = /^[^\s:]+: \d+: [^\s:'"]+: not found\s*$/im;
/**
 * Covers straight and typographic quotes, since env may print either, depending on the locale.
 */
const QUOTE = "['\"‘’]";
/**
 * Serves two purposes: in RULES it detects the failure, and in missingCommand its first group
 * gives the name. From "env: ‘node’: No such file or directory" it captures node. The quotes are
 * optional because some systems print the bare name.
 */
const ENV_NOT_FOUND = new RegExp(`env: ${QUOTE}?([^\\s:'"‘’]+)${QUOTE}?: No such file or directory`, "i");

/**
 * Specific causes come before the broad "build" signs, because words like TypeError accompany many
 * other failures. "TypeError: fetch failed" matches both network and build and must be reported as
 * network. The summary of the missing-tool entry is not used, since missingTool writes one that
 * names the command.
 */
const RULES: { category: Exclude<OutputCategory, "database" | "unknown">; signs: RegExp[]; summary: string }[] = [
  {
    category: "network",
    signs: [
      /\b(?:ENOTFOUND|EAI_AGAIN|getaddrinfo|ETIMEDOUT|ECONNRESET|ECONNREFUSED|ERR_SOCKET_TIMEOUT)\b/,
      /network error|network request failed/i,
      /socket hang up|request to https?:\/\/registry|fetch failed|ERR_PNPM_META_FETCH_FAIL|ERR_PNPM_FETCH/i,
      /Couldn't connect to server|Could not resolve host|unable to access/i,
    ],
    summary: "The network is unreachable (no internet, or the package registry did not answer).",
  },
  {
    category: "permission",
    signs: [/EACCES|EPERM|permission denied|operation not permitted|access is denied/i],
    summary: "Permission denied while reading or writing files.",
  },
  {
    category: "missing-tool",
    signs: [
      /is not recognized as an internal or external command|command not found|spawn \S+ ENOENT|'[^\s']+' is not recognized/i,
      ENV_NOT_FOUND,
      DASH_NOT_FOUND,
    ],
    summary: "",
  },
  {
    category: "missing-module",
    signs: [
      /Cannot find module|Module not found|Failed to resolve import|Could not resolve ["']|ERR_MODULE_NOT_FOUND|Cannot find package|No module named/i,
    ],
    summary: "A module or import could not be found.",
  },
  {
    category: "build",
    signs: [
      /SyntaxError|error TS\d|Transform failed|\[plugin:vite|Failed to compile|Unexpected token|Parse error|ReferenceError|TypeError/i,
    ],
    summary: "The code failed to build or threw an error.",
  },
];

/** Excludes servers that then choose another port. */
const TAKEN_PORT =
  /(?:EADDRINUSE|address already in use)\b.{0,100}?:(\d+)(?![\d:])|\bport\s+(\d+)\s+is\s+(?:already\s+)?in use(?!.{0,40}\b(?:trying|using)\b)/i;
/**
 * Broader than TAKEN_PORT, as it only sets the category. "Port 3000 is in use, trying another one"
 * is a port failure here, yet takenPort returns null for it, so callers can't count on a number.
 */
const PORT_TAKEN = /EADDRINUSE|address already in use|port\s+\d+\s+is\s+(?:already\s+)?in use|already running on port/i;

/**
 * A single pattern is tested against the whole text, a pair line by line, so that an error on one
 * line isn't combined with a port or setting named on another.
 */
function shows(text: string, sign: Sign): boolean {
  if (sign instanceof RegExp) return sign.test(text);
  return text.split("\n").some((line) => {
    const found = sign.first.exec(line);
    return found !== null && sign.later.test(line.slice(found.index + found[0].length));
  });
}

/** Returns the port that another program uses, as named in the output, or null. */
export function takenPort(output: string): string | null {
  const found = TAKEN_PORT.exec(stripAnsi(output));
  // Each alternative of the pattern has its own group: "address already in use :::3000" fills the
  // first, "port 3000 is already in use" the second.
  return found?.[1] ?? found?.[2] ?? null;
}

/** Classifies a failure by the command's output. The first matching rule counts. */
export function classifyFailure(output: unknown): FailureClass {
  // Colour codes can stand in the middle of a message, where they would break patterns that expect
  // plain words next to each other.
  const text = stripAnsi(output);
  // Comes first because a taken port is the more direct cause when the same output also contains
  // other errors, such as a missing module.
  if (PORT_TAKEN.test(text)) return { category: "port", summary: "The port is already in use." };
  // Before the network rules: a stopped database refuses connections just like an unreachable package registry.
  const database = databaseFailure(text);
  if (database) return database;
  // The order of the table decides, not the position in the text: a TypeError on the first line
  // loses to an EACCES further down.
  const rule = RULES.find(({ signs }) => signs.some((sign) => sign.test(text)));
  // The signs only tell that some command is missing, so its name is extracted in a second pass,
  // which may find none.
  if (rule?.category === "missing-tool") return missingTool(missingCommand(text));
  return rule ? { category: rule.category, summary: rule.summary } : { category: "unknown", summary: "The command failed." };
}

/**
 * Null means that no database rule matched and lets classifyFailure go on to the general rules.
 */
function databaseFailure(text: string): FailureClass | null {
  const rule = DATABASE_RULES.find(({ signs }) => signs.some((sign) => shows(text, sign)));
  return rule ? { category: "database", databaseIssue: rule.issue, summary: rule.summary } : null;
}

/** Returns the command that a "not found" error names, without path and extension. */
function missingCommand(text: string): string | null {
  // The second pattern must stay before the third. For "zsh: command not found: pnpm" the third
  // would capture "zsh", the word before "command not found", instead of pnpm. In "sh: 1: vite:
  // not found" only the third matches, and it captures vite.
  const patterns = [
    /spawn (\S+) ENOENT/i,
    /command not found: (\S+)/i,
    /(?:^|[\s:])([^\s:'"]+): (?:command )?not found/im,
    /'([^']+)' is not recognized/i,
    ENV_NOT_FOUND,
  ];
  for (const pattern of patterns) {
    const found = pattern.exec(text)?.[1];
    // Reduces a path to the key used in SYSTEM_TOOLS: "C:\tools\npm.cmd" becomes "npm.cmd" and
    // then "npm". If nothing is left, as after a path that ends in a slash, the command counts as
    // unnamed.
    if (found) return found.replace(/^.*[/\\]/, "").replace(/\.(?:cmd|exe|bat|ps1)$/i, "") || null;
  }
  return null;
}

/** Describes the failure for a command that isn't installed. `tool` is null if the output doesn't name the command. */
export function missingTool(tool: string | null): FailureClass {
  // The own-property check keeps a command called "constructor" from finding a member that plain
  // objects inherit. The lookup ignores case, but messages keep the printed spelling.
  const known = tool !== null && Object.hasOwn(SYSTEM_TOOLS, tool.toLowerCase()) ? SYSTEM_TOOLS[tool.toLowerCase()] : undefined;
  if (!tool || !known) {
    const summary = tool
      ? `The command \`${tool}\` is not installed or not on PATH.`
      : "A required command is not installed or not on PATH.";
    // `tool` is left out instead of set to null when the output names no command. With systemTool
    // false, fixRequest hands the failure to the agent, which may add the command as a dependency.
    return { category: "missing-tool", summary, ...(tool ? { tool } : {}), systemTool: false };
  }
  const page = known.installUrl.replace(/^https:\/\//, "").replace(/\/$/, "");
  const next = `Install ${known.toolName} from ${page}, then reopen Velmo and run the app again.`;
  return {
    category: "missing-tool",
    summary: `${known.toolName} is not installed on this computer, or Velmo cannot find it (\`${tool}\` was not found). ${next}`,
    tool,
    systemTool: true,
    ...known,
  };
}

/** Whether a package is missing inside node_modules, as after an interrupted install. */
export function brokenInstall(failure: RunFailure | undefined): boolean {
  // Other categories are refused even if their output mentions node_modules, because stack traces
  // often do.
  if (failure?.category !== "missing-module") return false;
  // The folder must be part of the missing name itself: the search stops at a quote or line break,
  // so "Cannot find module './server'" followed by a stack line from node_modules doesn't match.
  // Both kinds of slash are accepted for Windows paths.
  return /Cannot find (?:module|package) ['"]?[^'"\n]*node_modules[/\\]/i.test(failure.excerpt);
}

/** Returns a failure as lines of text for the agent. */
export function failureReport(failure: RunFailure | undefined | null): string[] {
  if (!failure) return [];
  const { stage, category, summary, tool, toolName, installUrl } = failure;
  const lines = [`failed at: ${stage} (${category}) - ${summary}`];
  // classifyFailure sets neither `advice` nor `retryable`, so a failure built from its result
  // alone gets neither of these two lines.
  if (failure.advice) lines.push(failure.advice);
  if (failure.retryable) lines.push("this is a network failure: retry when the connection is back; it is not a code bug");
  if (category === "database") {
    lines.push(
      'this is the app’s own database, not the internet: fix its set-up (see "Databases" in your instructions) and run again. Never print or echo its credentials. If the app needs a database server that is not running on this computer, ask the user for its connection settings, or use SQLite for a site that runs here.',
    );
  }
  if (category === "missing-tool") {
    // `toolchain` is checked before `systemTool`, so a failure with both gets the text about the
    // offer in the Preview and not the one about installing by hand.
    if (failure.toolchain) {
      lines.push(
        `It is not a code bug and you cannot fix it. Stop here and tell the user that the app needs ${toolName}: when they run it again in the Preview, Velmo asks whether to install it.`,
      );
    } else if (failure.systemTool) {
      lines.push(
        `\`${tool}\` is part of ${toolName}, which the user must install themselves; it is not a code bug and you cannot fix it. Stop here and tell the user to install ${toolName} from ${installUrl}, then reopen Velmo and run the app again.`,
      );
    } else {
      // Reached for commands outside the system tool table, such as vite, and for those the output
      // didn't name, where `tool` is undefined.
      lines.push(
        `If \`${tool ?? "the command"}\` is one of this project's dependencies, add it to package.json and run again with reinstall: true (the project's own package manager installs it into node_modules). Otherwise tell the user what to install.`,
      );
    }
    // Added in all three cases, since even a project dependency could tempt the agent to install a
    // package manager first.
    lines.push(SYSTEM_TOOL_RULE);
  }
  // The excerpt is passed on at full length, while fixRequest shortens it.
  return [...lines, "--- output ---", failure.excerpt];
}

/**
 * `ok` tells the two shapes apart. `userAction` is present only when the person has to act, so its
 * absence in a refusal means that there was no error at all.
 */
type FixRequest = { ok: true; text: string } | { ok: false; message: string; installUrl?: string; userAction?: true };

/** Returns what "Ask Velmo to fix it" sends to the agent, or the reason why the agent can't fix the failure. */
export function fixRequest({ error, command }: Pick<RunnerState, "error" | "command">): FixRequest {
  if (!error) return { ok: false, message: "There is no error to fix." };
  const { category, summary, installUrl } = error;
  // Comes before the check for missing tools, so a failure marked for the person never reaches the
  // agent, whatever its category.
  if (error.forPerson) return { ok: false, message: summary, userAction: true };
  // Only system tools stop here. A missing `vite` continues to the agent with its own instruction
  // below.
  if (category === "missing-tool" && error.systemTool) {
    return { ok: false, message: summary, ...(installUrl ? { installUrl } : {}), userAction: true };
  }
  const next =
    category === "missing-tool"
      ? `A command was not found. If it is one of this project's dependencies, add it to package.json and call velmo_preview_run with reinstall: true. If it is a system tool, stop and tell the user what to install instead. ${SYSTEM_TOOL_RULE}`
      : "Find the cause, fix it, then call velmo_preview_run to verify the app runs with no page errors.";
  // The lines are summary, optional advice, then the output between fences, cut to its first 3,500
  // characters, and last the instruction, so a long output can't push the instruction out.
  const text = [
    `The app failed when Velmo ran it locally (stage: ${error.stage}${command ? `, command: ${command}` : ""}).`,
    summary,
    ...(error.advice ? [error.advice] : []),
    "```",
    error.excerpt.slice(0, 3_500),
    "```",
    next,
  ].join("\n");
  return { ok: true, text };
}
