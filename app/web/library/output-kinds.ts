import type { OutputEntry, OutputKind } from "../../../server-api/index.ts";
import { defineList } from "../foundation/list.ts";
import { OUTPUT_FORMAT_ICON_NAMES } from "../foundation/output-format-icons.ts";

export const DEFAULT_OUTPUT_FORMAT: OutputKind = { id: "app", noun: "App", plural: "Apps", icon: "appWindow" };

/** What kind of thing an output is; an app where the server names none that the studio knows. */
export const resolveOutputFormat = (output?: OutputKind): OutputKind =>
  output && (OUTPUT_FORMAT_ICON_NAMES as readonly string[]).includes(output.icon) ? output : DEFAULT_OUTPUT_FORMAT;

const typeOf = ({ plural }: OutputKind) => plural;
/** The kinds that there are, by their names: apps, what the deployment offers, then whatever else was made. What has one name is one kind. */
export const outputTypes = (formats: readonly { output: OutputKind }[], entries: readonly OutputEntry[]): string[] => [
  ...new Set([DEFAULT_OUTPUT_FORMAT, ...[...formats, ...entries].map(({ output }) => resolveOutputFormat(output))].map(typeOf)),
];

/** Others' outputs may be changed by those who build with them. */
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
