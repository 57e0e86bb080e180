/** Languages with syntax highlighting. Each is loaded when a file needs it. */
import { StreamLanguage, type StreamParser } from "@codemirror/language";
import type { Extension } from "@codemirror/state";

/**
 * Turns a stream parser of the legacy modes into a language that the editor accepts as an
 * extension.
 */
const parsed = (parser: StreamParser<unknown>) => StreamLanguage.define(parser);
/**
 * C, C++ and Java share this module. Repeated imports give the same instance.
 */
const clike = () => import("@codemirror/legacy-modes/mode/clike");
/**
 * Returns a loader instead of a promise, so that building the table below loads nothing.
 */
const script = (options: { jsx: boolean; typescript?: boolean }) => async () =>
  (await import("@codemirror/lang-javascript")).javascript(options);
const markup = async () => parsed((await import("@codemirror/legacy-modes/mode/xml")).xml);
const yaml = async () => parsed((await import("@codemirror/legacy-modes/mode/yaml")).yaml);
const shell = async () => parsed((await import("@codemirror/legacy-modes/mode/shell")).shell);
const graphql = async () => parsed((await import("./graphql.ts")).graphql);
const c = async () => parsed((await clike()).c);
const cpp = async () => parsed((await clike()).cpp);

/**
 * Keys are lower-case extensions without the dot. Plain `ts` leaves JSX off because `<T>value` is
 * a type assertion there.
 */
const LANGUAGES: Record<string, () => Promise<Extension>> = {
  ts: script({ jsx: false, typescript: true }),
  tsx: script({ jsx: true, typescript: true }),
  js: script({ jsx: true }),
  jsx: script({ jsx: true }),
  json: async () => (await import("@codemirror/lang-json")).json(),
  html: async () => (await import("@codemirror/lang-html")).html(),
  css: async () => (await import("@codemirror/lang-css")).css(),
  md: async () => (await import("@codemirror/lang-markdown")).markdown(),
  py: async () => (await import("@codemirror/lang-python")).python(),
  rs: async () => parsed((await import("@codemirror/legacy-modes/mode/rust")).rust),
  go: async () => parsed((await import("@codemirror/legacy-modes/mode/go")).go),
  java: async () => parsed((await clike()).java),
  sh: shell,
  bash: shell,
  yaml,
  yml: yaml,
  toml: async () => parsed((await import("@codemirror/legacy-modes/mode/toml")).toml),
  xml: markup,
  svg: markup,
  sql: async () => parsed((await import("@codemirror/legacy-modes/mode/sql")).standardSQL),
  graphql,
  gql: graphql,
  c,
  h: c,
  cpp,
  cxx: cpp,
  cc: cpp,
  hpp: cpp,
};

/** Returns null for plain text. */
export function languageForFileName(name: string): Promise<Extension> | null {
  // "Main.TS" gives "ts" and "a.tar.gz" gives "gz". Without a dot, `lastIndexOf` returns -1 and
  // the whole name is looked up: "makefile" finds nothing.
  const extension = name.slice(name.lastIndexOf(".") + 1).toLowerCase();
  // Checks own keys only, because a name such as "x.constructor" would otherwise find a member of
  // `Object.prototype`.
  return Object.hasOwn(LANGUAGES, extension) ? LANGUAGES[extension]!() : null;
}
