import { useState } from "react";

/** A person or an agent: their picture, or the first letter of the name until there is one. */
export function Avatar({
  name,
  src,
  size = 26,
  background,
  letters = [...name.trim()][0]?.toUpperCase() ?? "?",
}: {
  name: string;
  /** In place of the name's first letter. */
  letters?: string;
  src?: string | null;
  size?: number;
  /** A colour or gradient of their own behind the letter. */
  background?: string;
}) {
  const [broken, setBroken] = useState<string | null>(null);
  return (
    <span
      className="ui-avatar"
      style={{
        width: size,
        height: size,
        fontSize: size * (letters.length > 1 ? 0.34 : 0.44),
        ...(background ? { background, color: "#fff" } : {}),
      }}
      aria-hidden="true"
    >
      {src && src !== broken ? <img src={src} alt="" onError={() => setBroken(src)} /> : letters}
    </span>
  );
}
