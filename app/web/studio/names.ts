/** What a name gives where there is no room for it: its initials and a colour of its own. */

const initials = (words: string[]) =>
  words
    .map((word) => [...word][0] ?? "")
    .join("")
    .toUpperCase();

/** Of a person: the first letters of the first two words. */
export const nameInitials = (name: string) => initials(name.split(" ").filter(Boolean).slice(0, 2));

/** Of a workspace: "U" without a title, "UG" for one made of blanks. */
export const workspaceInitials = (title?: string | null) =>
  initials((title || "Untitled").trim().split(/\s+/).filter(Boolean).slice(0, 2)) || "UG";

const NAME_COLORS = [
  "hsl(12 68% 47%)",
  "hsl(26 72% 40%)",
  "hsl(38 68% 36%)",
  "hsl(48 55% 34%)",
  "hsl(352 56% 50%)",
  "hsl(336 46% 50%)",
  "hsl(318 38% 50%)",
  "hsl(4 60% 50%)",
  "hsl(212 55% 48%)",
  "hsl(194 52% 38%)",
] as const;

/** The same colour for the same name, on every computer. */
export function nameColor(name: string): string {
  let hash = 2_166_136_261;
  for (let at = 0; at < name.length; at++) hash = Math.imul(hash ^ name.charCodeAt(at), 16_777_619);
  return NAME_COLORS[(hash >>> 0) % NAME_COLORS.length]!;
}
