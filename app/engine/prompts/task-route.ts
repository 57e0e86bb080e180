/** Classifies requests to the agent: a small edit, or work that needs an investigation first. */

const NOT_A_FILE =
  /^(?:(?:next|node|nuxt|vue|react|express|nest|deno|svelte|solid|ember|backbone|angular|alpine|preact|three|d3|chart|p5|socket\.io|electron|gatsby|remix|astro|pixi|phaser|koa|meteor|redwood|blitz|qwik|lit|mithril|htmx)\.js|e\.g|i\.e)$/i;
// Requests may contain megabytes of pasted text, so each of these expressions runs in linear time.
const WEB_ADDRESS = /\b[a-z][\w+.-]{0,40}:\/\/\S+/gi;
const PATH_LIKE = /(?:\b[a-z]:)?[\w./\\-]+/gi;
const UP_TO_EXTENSION = /^.+\.[a-z][\w.-]*/i;

const NEW_THING = [
  /\b(?:build|create|make|scaffold|generate|bootstrap|set\s*up|spin\s*up|start|init|initiali[sz]e|develop|code|write)\s+(?:(?:me|us)\s+)?(?:a|an|new|my|our|the\s+new)\b.{0,80}?\b(?:(?:app|application|site|website|web\s?app|project|dashboard|landing page|game|platform|clone|portfolio|store|shop|backend|frontend|api|server|extension|monorepo)s?|saas)\b/i,
  /\bscaffold(?:ing)?\b/i,
  /\bfrom scratch\b/i,
  /\bboilerplate\b/i,
  /\bfull[ -]?stack\b/i,
  /\bnew (?:app|application|project|site|website)\b/i,
  /\bmulti(?:ple)?[-\s]+(?:component|page|screen|file)s?\b/i,
];
const BROAD =
  /\b(?:audit|architecture|architectural|entire|whole repo|codebase|all files|every file|multi-directory|investigate|research)\b/i;
const SYMBOL = /\b(?:function|class|method|symbol|error|stack trace|TypeError|ReferenceError|ENOENT|SQLITE_[a-z_]+)\b/i;
const SMALL = /\b(?:one|single|small|specific|rename|change)\b/i;

export type TaskRoute = { kind: "direct" | "investigate"; paths: string[] };

/** Returns `direct` for a small edit of one or two named files, otherwise `investigate`. */
export function taskRoute(request: unknown): TaskRoute {
  const text = String(request ?? "");
  const words = (text.replace(WEB_ADDRESS, " ").match(PATH_LIKE) ?? []).flatMap((word) => UP_TO_EXTENSION.exec(word) ?? []);
  const paths = [...new Set(words.map((word) => word.replace(/\.+$/, "")).filter((word) => !NOT_A_FILE.test(word)))];
  const broad = BROAD.test(text) || NEW_THING.some((rule) => rule.test(text));
  const scoped = !broad && (paths.length ? paths.length <= 2 : SYMBOL.test(text) && SMALL.test(text));
  return { kind: scoped ? "direct" : "investigate", paths };
}
