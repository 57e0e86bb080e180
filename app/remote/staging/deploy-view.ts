/** Builds the card that asks the person to confirm a deploy: changed lines, warnings and other files. */
import type { Agreed, Fact, QuestionView } from "../../bridge/records.ts";
import type { StagedChanges } from "./staging.ts";
import type { Staged } from "./staging-store.ts";

const MAX_LISTED = 200;
/** Replaces line breaks and tabs in a file name by spaces. */
export const inLine = (path: string) => path.replace(/\s/g, " ");

/** Marker for files that were live before, until their deploy was undone. */
export const takenMark = ({ taken }: Pick<StagedChanges, "taken">, name: string) =>
  taken.includes(name) ? " (taken back before)" : "";

type About = {
  place: Pick<Staged, "liveDir" | "siteUrl">;
  /** Unified diffs by file name, for text files. */
  lines: ReadonlyMap<string, string>;
  /** Warnings to show first. */
  warnings: readonly string[];
};

export function deployView(changes: StagedChanges, { place, lines, warnings }: About): QuestionView {
  const { files, deleted, stats } = changes;
  const labelOf = (name: string) => `${inLine(name)}${takenMark(changes, name)}`;
  const shown = files.flatMap((name) => (lines.get(name) ? [{ name: labelOf(name), patch: lines.get(name)! }] : []));
  const others: Fact[] = [
    ...deleted.map((name): Fact => [labelOf(name), "Deleted"]),
    ...files
      .filter((name) => !lines.get(name))
      .map((name): Fact => {
        const stat = stats[name];
        if (!stat) return [labelOf(name), "Changed"];
        if ("permissions" in stat) return [labelOf(name), `Who may use it: ${stat.permissions}`];
        return [labelOf(name), "new" in stat ? "New" : "Changed"];
      }),
  ];
  const more: Fact[] = others.length > MAX_LISTED ? [["And more", `${others.length - MAX_LISTED} files`]] : [];
  const agreed: Agreed[] = [
    ...(warnings.length ? [{ kind: "words" as const, text: warnings.join("\n\n") }] : []),
    ...(shown.length ? [{ kind: "changes" as const, files: shown }] : []),
    ...(others.length ? [{ kind: "facts" as const, facts: [...others.slice(0, MAX_LISTED), ...more] }] : []),
  ];
  const site = place.siteUrl && URL.canParse(place.siteUrl) ? new URL(place.siteUrl).hostname : null;
  return {
    about: "deploy",
    where: `Visitors${site ? ` of ${site}` : ""} see them at once`,
    agreed,
    wayBack: { undo: "“Undo deploy” puts the old files back." },
    details: [["Folder", place.liveDir]],
  };
}
