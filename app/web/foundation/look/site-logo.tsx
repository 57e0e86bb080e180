import { type ReactNode, useEffect, useState } from "react";
import { VelmoMark } from "../../ui/index.ts";
import { useServerConfig } from "../server-config.tsx";

export const DEFAULT_BRAND_ICON_URL = "/brand/velmo-icon.svg";

/**
 * The deployment's logo, or the product's icon if there is none. `srcOverride` shows another image; null shows the product's icon. If the
 * image fails to load, the children are shown.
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
  // Retry after the URL or the configuration changed.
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

/** Sets the favicon to the deployment's logo. Returns a cleanup function that must run before the next call. */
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
      // Keep the product's icon.
    });
  return () => {
    request.abort();
    if (picture) URL.revokeObjectURL(picture);
  };
}
