/** How the person is told what they would lose. */
import { clean } from "./agent/page-content.ts";
import { asQuoted } from "./agent/risk.ts";
import type { Written } from "./typed-words.ts";

const SHOWN = 5;
export const PAGE_ASKS = "The page says that what was entered there may not be saved.";

const short = (said: string) => {
  const line = asQuoted(clean(said));
  return line.length > 60 ? `${line.slice(0, 60)}…` : line;
};
/** A line may hold a secret. */
const describe = ({ label, words, isLetter }: Written) =>
  `• ${short(label) || "a field without a name"}${isLetter ? `: “${short(words)}”` : ""}`;

export const describeLost = (lost: readonly Written[]) =>
  `What you wrote there may be lost:\n${lost.slice(0, SHOWN).map(describe).join("\n")}${lost.length > SHOWN ? "\n…" : ""}`;
