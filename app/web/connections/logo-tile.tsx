import type { ReactNode } from "react";
import { useImageSource } from "../ui/index.ts";

/** Tile with a logo, or with the first letter of the name. */
export function VendorLogoTile({
  url,
  color,
  name,
  size = 36,
  state,
  sign,
}: {
  url?: string;
  color?: string;
  /** Used for the letter. */
  name?: string;
  size?: number;
  /** Adds a coloured dot: the account works, or needs a new sign-in. */
  state?: "good" | "bad";
  /** Shown if there is neither a logo nor a name. */
  sign?: ReactNode;
}) {
  const logo = useImageSource(url);
  const [letter] = name?.trim().toUpperCase() ?? "";
  return (
    <span
      aria-hidden="true"
      className={`relative grid flex-none place-content-center rounded-[26%] font-medium ${color ? "text-white" : "bg-tint text-ink-soft"}`}
      style={{ width: size, height: size, fontSize: Math.round(size * 0.42), ...(color && { background: color }) }}
    >
      {logo ? (
        <img {...logo} alt="" className="size-full object-contain" style={{ padding: size * 0.2 }} />
      ) : letter ? (
        // As an attribute, the letter isn't part of the text of the button or link that contains it.
        <span data-letter={letter} className="before:content-[attr(data-letter)]" />
      ) : (
        (sign ?? "?")
      )}
      {state && (
        <span
          className={`absolute -right-0.5 -bottom-0.5 size-3 rounded-full border-2 border-surface ${state === "good" ? "bg-good" : "bg-bad"}`}
        />
      )}
    </span>
  );
}

/** Icon of a resource. The tile is light in both themes, because the icons are made for a light background. */
export function ResourceTile({ url, name, size = 32 }: { url?: string; name: string; size?: number }) {
  const logo = useImageSource(url);
  if (!logo) return <VendorLogoTile name={name} size={size} />;
  return (
    <span
      aria-hidden="true"
      className="grid flex-none place-content-center rounded-control border border-line"
      style={{ width: size, height: size, background: "#f4f4f5" }}
    >
      <img {...logo} alt="" style={{ width: size / 2, height: size / 2 }} className="object-contain" />
    </span>
  );
}
