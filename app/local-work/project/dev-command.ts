import type { PackageManager, PortKind, ProjectCommand } from "../../bridge/runner-records.ts";

/** Only these script names and arguments are put on a command line: other characters could inject a command. */
const SAFE_SCRIPT = /^[A-Za-z0-9_:.-]+$/;
const SAFE_ARGUMENT = /^[A-Za-z0-9_.:/=-]+$/;

const PHONE_SCRIPTS = ["web", "dev", "start"];
const WEB_SCRIPTS = ["dev", "start", "serve", "preview"];

type DevScript = { name: string; text: string };

/** Returns the script that starts the project's dev server, by its usual names. */
export function chooseDevScript(scripts: Record<string, unknown>, mobile: boolean): DevScript | null {
  for (const name of mobile ? PHONE_SCRIPTS : WEB_SCRIPTS) {
    const text = Object.hasOwn(scripts, name) ? scripts[name] : undefined;
    if (typeof text === "string" && SAFE_SCRIPT.test(name)) return { name, text };
  }
  return null;
}

/** A command that runs a program of the project itself, not one of its packages. */
const OWN_PROGRAM =
  /(?<![\w.-])(?:(?:node|nodemon|tsx|ts-node(?:-dev)?)\s(?![^&|;]*node_modules)|(?:bun|deno|python3?)\s[^&|;]*\.(?:[cm]?[jt]sx?|py)\b)/;

/** Whether the project is started by a server program of its own, whose responses can't be published as files. */
export const isServer = (scripts: Record<string, unknown>) =>
  Object.entries(scripts).some(
    ([name, text]) => /^(?:dev|start|serve|server)\b/.test(name) && typeof text === "string" && OWN_PROGRAM.test(text),
  );

const PORT_KINDS: [tool: RegExp, kind: PortKind][] = [
  [/\b(?:vite|react-router)\b/, "vite"],
  [/\bnext\b/, "next"],
  [/\b(?:expo|astro|ng)\b/, "port"],
  // Eleventy accepts this flag only once.
  [/\beleventy\b(?!.*\s--port\b)(?=.*\s--serve\b)/, "port"],
  [/\bwebpack\s+serve\b.*\s--open\b/, "webpack"],
];

/** A script that starts several programs in parallel. Each needs its own port, so the script gets none: one port for all would conflict. */
const SEVERAL =
  /(?<![\w-])(?:concurrently|npm-run-all|run-[ps]|turbo|nx|lerna|wireit|stmux)\b|\s--(?:parallel|recursive|workspaces)\b|\bpnpm\s+-r\b|(?<!&)&(?![&\d])/;

/**
 * Returns how the dev server gets its port. Null: from the `PORT` variable. Flags go to a script's last command, and many tools exit if
 * they don't know a flag.
 */
export function portKindFor(script: string): PortKind {
  if (SEVERAL.test(script)) return null;
  const last = script.split(/&&|[;|]/).at(-1)!;
  return PORT_KINDS.find(([tool]) => tool.test(last))?.[1] ?? null;
}

function portArgs(kind: PortKind, port: number): string[] {
  switch (kind) {
    case "vite":
      return ["--port", String(port), "--strictPort", "--host", "127.0.0.1"];
    case "next":
      return ["-p", String(port)];
    case "port":
      return ["--port", String(port)];
    case "webpack":
      // The port comes from an environment variable. Without this flag, each run opens the person's browser.
      return ["--no-open"];
    default:
      return [];
  }
}

const RELOADS_ON_EDIT = new RegExp(
  [
    /\bvite(?![\w-])(?!\s+(?:build|preview)\b)/,
    /\b(?:next|nuxt|nuxi|astro|remix|react-router|vinxi|svelte-kit|solid-start|vitepress|rsbuild|wrangler)\s+dev\b/,
    /\b(?:react-scripts|react-app-rewired|craco|docusaurus)\s+start\b/,
    /\bwebpack-dev-server\b|\bwebpack\s+serve\b|\bparcel(?!\s+build\b)/,
    /\b(?:ng|vue-cli-service)\s+serve\b|\bgatsby\s+develop\b|\bexpo\s+start\b|\btsx\s+watch\b/,
    /\b(?:nodemon|ts-node-dev|live-server|browser-sync)\b|\beleventy\b[^&|;]*--serve\b/,
    /\s--(?:watch|hot)\b/,
  ]
    .map(({ source }) => source)
    .join("|"),
);

/** Whether the running server shows edits without a restart. */
export const reloadsOnEdit = (script: string) => RELOADS_ON_EDIT.test(script);

/** Returns the arguments that run a script with this package manager. Throws on names and arguments that could inject a shell command. */
export function runScriptArgs(manager: PackageManager, script: string, extra: (string | number)[] = []): string[] {
  if (!SAFE_SCRIPT.test(script)) throw new Error(`Refusing to run a script named ${JSON.stringify(script)}.`);
  const added = extra.map(String);
  for (const argument of added) {
    if (!SAFE_ARGUMENT.test(argument)) throw new Error(`Refusing an unsafe argument ${JSON.stringify(argument)}.`);
  }
  return manager === "npm" && added.length ? ["run", script, "--", ...added] : ["run", script, ...added];
}

/** Returns the command that starts the project's dev server, or null if the project defines none. */
export function devCommand(manager: PackageManager, script: DevScript | null, framework: string): ProjectCommand | null {
  if (script) {
    return {
      bin: manager,
      args: runScriptArgs(manager, script.name),
      script: script.name,
      portKind: portKindFor(script.text),
      ...(SEVERAL.test(script.text) ? { several: true } : {}),
      reloadsOnEdit: reloadsOnEdit(script.text),
    };
  }
  if (framework !== "expo") return null;
  return { bin: "npx", args: ["expo", "start", "--web"], script: null, portKind: "port", reloadsOnEdit: true };
}

/** Returns the arguments with the flags that set the port. npm passes flags to the script only after a separate `--`. */
export function withPort({ bin, args, portKind }: ProjectCommand, port: number): string[] {
  const flags = portArgs(portKind, port);
  return flags.length && bin === "npm" ? [...args, "--", ...flags] : [...args, ...flags];
}
