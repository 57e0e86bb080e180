/** What the person agrees to with a deploy, as its card shows it: the changed lines, and whatever else they have to know. */
import type { Agreed, Fact, QuestionView } from "../../bridge/records.ts";
import type { StagedChanges } from "./staging.ts";
import type { Staged } from "./staging-store.ts";

const MAX_LISTED = 200;
/** A name on one line, whatever it holds. */
export const inLine = (path: string) => path.replace(/\s/g, " ");

/** Stands beside a name that was live until the person took it back. */
export const takenMark = ({ taken }: Pick<StagedChanges, "taken">, name: string) =>
  taken.includes(name) ? " (taken back before)" : "";

type About = {
  place: Pick<Staged, "liveDir" | "siteUrl">;
  /** The changed lines of each file that has any to show. */
  lines: ReadonlyMap<string, string>;
  /** What the person should know first. */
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
