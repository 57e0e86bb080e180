import type { OutputEntry, OutputKind } from "../../../server-api/index.ts";
import { defineList } from "../foundation/list.ts";
import { OUTPUT_FORMAT_ICON_NAMES } from "../foundation/output-format-icons.ts";

export const DEFAULT_OUTPUT_FORMAT: OutputKind = { id: "app", noun: "App", plural: "Apps", icon: "appWindow" };

/** The output's kind; "app" if the server sends none, or one with an unknown icon. */
export const resolveOutputFormat = (output?: OutputKind): OutputKind =>
  output && (OUTPUT_FORMAT_ICON_NAMES as readonly string[]).includes(output.icon) ? output : DEFAULT_OUTPUT_FORMAT;

const typeOf = ({ plural }: OutputKind) => plural;
/**
 * The names of all kinds: apps first, then this deployment's formats, then kinds of existing outputs. Kinds with the same name are merged.
 */
export const outputTypes = (formats: readonly { output: OutputKind }[], entries: readonly OutputEntry[]): string[] => [
  ...new Set([DEFAULT_OUTPUT_FORMAT, ...[...formats, ...entries].map(({ output }) => resolveOutputFormat(output))].map(typeOf)),
];

/** Another person's output can be changed only with the role "build". */
export const canChangeOutput = ({ owner, role }: OutputEntry) => !owner || role === "build";

export const libraryList = defineList({
  words: ({ title, workspaceTitle, output, owner }: OutputEntry) => {
    const { noun, plural } = resolveOutputFormat(output);
    return [title, workspaceTitle, noun, plural, owner?.name];
  },
  filters: {
    type: ({ output }) => typeOf(resolveOutputFormat(output)),
    owner: ({ owner }) => (owner ? "shared" : "mine"),
  },
});
