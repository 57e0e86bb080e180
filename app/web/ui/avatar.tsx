import { useState } from "react";

/** A person or an agent: their picture, or the first letter of the name until there is one. */
export function Avatar({
  name,
  src,
  size = 26,
  background,
  className = "",
}: {
  name: string;
  src?: string | null;
  size?: number;
  /** A colour or gradient of their own behind the letter. */
  background?: string;
  className?: string;
}) {
  const [broken, setBroken] = useState<string | null>(null);
  const letter = [...name.trim()][0]?.toUpperCase() ?? "?";
  return (
    <span
      className={`ui-avatar ${className}`}
      style={{ width: size, height: size, fontSize: size * 0.44, ...(background ? { background, color: "#fff" } : {}) }}
      aria-hidden="true"
    >
      {src && src !== broken ? <img src={src} alt="" onError={() => setBroken(src)} /> : letter}
    </span>
  );
}
