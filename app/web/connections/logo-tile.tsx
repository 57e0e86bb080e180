import type { ReactNode } from "react";

/** A sign on a coloured tile: a service's logo, or the first letter of its name. */
export function LogoTile({
  url,
  color,
  name,
  size = 36,
  state,
  sign,
}: {
  url?: string;
  color?: string;
  /** What the letter is taken from. */
  name?: string;
  size?: number;
  /** A dot on the corner: the account works, or has to be signed in to again. */
  state?: "good" | "bad";
  /** Stands there when there is neither a picture nor a name. */
  sign?: ReactNode;
}) {
  const [letter] = name?.trim().toUpperCase() ?? "";
  return (
    <span
      aria-hidden="true"
      className={`relative grid flex-none place-content-center rounded-[26%] font-medium ${color ? "text-white" : "bg-tint text-ink-soft"}`}
      style={{ width: size, height: size, fontSize: Math.round(size * 0.42), ...(color && { background: color }) }}
    >
      {url ? (
        <img src={url} alt="" className="size-full object-contain" style={{ padding: size * 0.2 }} />
      ) : (
        (letter ?? sign ?? "?")
      )}
      {state && (
        <span
          className={`absolute -right-0.5 -bottom-0.5 size-3 rounded-full border-2 border-surface ${state === "good" ? "bg-good" : "bg-bad"}`}
        />
      )}
    </span>
  );
}

/** What a connection can reach, on a light tile in both themes: its icons are made for one. */
export function ResourceTile({ url, name, size = 32 }: { url?: string; name: string; size?: number }) {
  if (!url) return <LogoTile name={name} size={size} />;
  return (
    <span
      aria-hidden="true"
      className="grid flex-none place-content-center rounded-control border border-line"
      style={{ width: size, height: size, background: "#f4f4f5" }}
    >
      <img src={url} alt="" style={{ width: size / 2, height: size / 2 }} className="object-contain" />
    </span>
  );
}
