const AVATAR_COLORS = [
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
];

/** The same colour for a person everywhere, chosen by the FNV-1a hash of their id. */
export function avatarColor(userId: string): string {
  let hash = 2166136261;
  for (let index = 0; index < userId.length; index++) hash = Math.imul(hash ^ userId.charCodeAt(index), 16777619);
  return AVATAR_COLORS[(hash >>> 0) % AVATAR_COLORS.length]!;
}

/** The initials of the first two words; empty for an empty name. */
export const avatarInitials = (name: string): string =>
  name
    .split(" ")
    .map((part) => [...part][0] ?? "")
    .filter(Boolean)
    .slice(0, 2)
    .join("")
    .toUpperCase();
