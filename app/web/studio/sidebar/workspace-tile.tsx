import { nameHue, Star } from "../../ui/index.ts";

/** Returns the initials of the title's first two words. */
export function workspaceInitials(title: string): string {
  const words = (title || "Untitled").trim().split(/\s+/).filter(Boolean);
  if (!words.length) return "UB";
  return words
    .slice(0, 2)
    .map((word) => [...word][0]!.toUpperCase())
    .join("");
}

/** Tile with a workspace's initials, in a colour derived from its title. Favourites have a star. */
export function WorkspaceTile({ title, favorite, size = 30 }: { title: string; favorite: boolean; size?: number }) {
  return (
    <span
      className="relative grid flex-none place-content-center rounded-control font-semibold"
      style={{
        width: size,
        height: size,
        fontSize: size * 0.37,
        background: `light-dark(oklch(92% 0.04 ${nameHue(title)}), oklch(34% 0.05 ${nameHue(title)}))`,
        color: `light-dark(oklch(42% 0.1 ${nameHue(title)}), oklch(86% 0.07 ${nameHue(title)}))`,
      }}
      aria-hidden="true"
    >
      {workspaceInitials(title)}
      {favorite && <Star className="absolute -right-1.5 -bottom-1.5 size-3.5 fill-ink text-ink" />}
    </span>
  );
}
