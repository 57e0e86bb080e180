import { type ReactNode, useEffect, useState } from "react";
import { VelmoMark } from "../../ui/index.ts";
import { useServerConfig } from "../server-config.tsx";

export const DEFAULT_BRAND_ICON_URL = "/brand/velmo-icon.svg";

/**
 * The deployment's logo, or the product's mark while there is none. `srcOverride` shows another picture, null the mark;
 * the children stand in for a logo that doesn't load.
 */
export function SiteLogo({
  size,
  className = "",
  srcOverride,
  children,
}: {
  size: number;
  className?: string;
  srcOverride?: string | null;
  children?: ReactNode;
}) {
  const config = useServerConfig();
  const url = srcOverride === undefined ? config?.siteLogo?.url : srcOverride;
  const [broken, setBroken] = useState(false);
  // A new address or configuration deserves another try.
  useEffect(() => setBroken(false), [url, config]);
  if (!url) return <VelmoMark size={size} className={className} />;
  if (broken) return children;
  return (
    <img
      src={url}
      alt=""
      width={size}
      height={size}
      className={`flex-none object-contain ${className}`}
      onError={() => setBroken(true)}
    />
  );
}

/** Points the window's icon at the deployment's logo. Undo it before the next call. */
export function applySiteFavicon(logoUrl?: string | null): () => void {
  const link = document.querySelector<HTMLLinkElement>('link[rel~="icon"]');
  if (!link) return () => {};
  Object.assign(link, { href: DEFAULT_BRAND_ICON_URL, type: "image/svg+xml" });
  if (!logoUrl) return () => {};
  const request = new AbortController();
  let picture = "";
  fetch(logoUrl, { cache: "no-cache", signal: request.signal })
    .then((response) => (response.ok ? response.blob() : null))
    .then((blob) => {
      if (!blob || request.signal.aborted) return;
      picture = URL.createObjectURL(blob);
      Object.assign(link, { href: picture, type: "image/png" });
    })
    .catch(() => {
      // The product's own icon stays.
    });
  return () => {
    request.abort();
    if (picture) URL.revokeObjectURL(picture);
  };
}
