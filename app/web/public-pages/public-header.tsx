/*
 * Draws a top bar with the logo and site name as a link home, and places whatever the calling page
 * passes as children at the other end.
 */
import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { useTrafficLightInset } from "../foundation/desktop.ts";
import { BrandMark } from "../foundation/look/brand-mark.tsx";
import { SiteLogo } from "../foundation/look/site-logo.tsx";
import { useSiteName } from "../foundation/server-config.tsx";

/** The header of pages that are visible without an account: brand and navigation. `plain` is for pages of text. */
export function PublicHeader({ children, plain = false }: { children: ReactNode; plain?: boolean }) {
  const siteName = useSiteName();
  // When set, the left padding grows from pl-6 to pl-20, which keeps the brand clear of the window
  // buttons that lie over the page.
  const inset = useTrafficLightInset();
  return (
    <header
      className={`window-drag flex h-14 flex-none items-center justify-between gap-6 ${
        plain ? "mx-auto w-full max-w-292" : "border-b border-line"
      } pr-6 ${inset ? "pl-20" : "pl-6"}`}
    >
      <Link to="/" className="flex min-w-0 items-center gap-2 rounded-control font-medium">
        <SiteLogo size={20} />
        <BrandMark name={siteName} />
      </Link>
      {children}
    </header>
  );
}
