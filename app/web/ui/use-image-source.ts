import { useState } from "react";

/** Returns the attributes for an image with this URL. Null without a URL, or if the image couldn't be loaded. */
export function useImageSource(url: string | null | undefined) {
  const [broken, setBroken] = useState<string | null>(null);
  return url && url !== broken ? { src: url, onError: () => setBroken(url) } : null;
}
