import { useImageSource } from "./use-image-source.ts";

/** Avatar of a person or agent: the image, or the first letter of the name if there is none. */
export function Avatar({
  name,
  src,
  size = 26,
  background,
  letters = [...name.trim()][0]?.toUpperCase() ?? "?",
}: {
  name: string;
  /** Replaces the first letter of the name. */
  letters?: string;
  src?: string | null;
  size?: number;
  /** Colour or gradient behind the letter. */
  background?: string;
}) {
  const image = useImageSource(src);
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
      {image ? (
        <img {...image} alt="" />
      ) : (
        // As an attribute, the letters aren't part of the text of the button or link that contains them.
        <span data-letters={letters} className="before:content-[attr(data-letters)]" />
      )}
    </span>
  );
}
