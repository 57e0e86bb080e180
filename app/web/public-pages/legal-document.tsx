import { Link } from "@tanstack/react-router";
import type { ReactNode } from "react";
import { getSiteOrigin, sitePage } from "../foundation/downloads.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { PublicHeader } from "./public-header.tsx";

export const LEGAL_EFFECTIVE_DATE = "August 21, 2026";
/** Empty if the deployment sets no contact address. */
export const LEGAL_CONTACT_EMAIL = (import.meta.env.VITE_CONTACT_EMAIL ?? "").trim();

const headerLink = "rounded-control hover:text-ink";

/** The page layout of legal documents, for signed-in and signed-out visitors. */
export function LegalDocument({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex h-full flex-col">
      <PublicHeader>
        <nav aria-label="Site" className="flex flex-none gap-5 text-ink-soft">
          <a href={sitePage("/about/")} className={headerLink}>
            About
          </a>
          <a href={sitePage("/models/")} className={headerLink}>
            Models
          </a>
          <Link to="/privacy" className={headerLink} activeProps={{ className: "text-ink" }}>
            Privacy
          </Link>
          <Link to="/terms" className={headerLink} activeProps={{ className: "text-ink" }}>
            Terms
          </Link>
        </nav>
      </PublicHeader>
      {/* Focused on load, so that keys such as Page Down scroll it immediately. */}
      <div
        ref={focusQuietly}
        tabIndex={-1}
        data-scroll-restoration-id={title}
        className="min-h-0 flex-1 overflow-auto outline-none"
      >
        <article className="mx-auto max-w-[42rem] px-6 pt-12 pb-20">
          <p className="text-small font-medium tracking-[0.08em] text-ink-faint uppercase">Legal</p>
          <h1 className="mt-2 font-serif text-[34px] leading-tight font-medium tracking-[-0.02em] text-balance">{title}</h1>
          <p className="mt-2 text-ink-soft">Effective date: {LEGAL_EFFECTIVE_DATE}</p>
          <div className="prose mt-8">
            {children}
            <hr />
            <p>
              Questions? <LegalContact />
            </p>
          </div>
        </article>
      </div>
    </div>
  );
}

const focusQuietly = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

/** A section; its title includes its number. */
export function LegalSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

/** A link to the contact address, or to the support page if there is none. */
export function LegalContact() {
  const siteName = useSiteName();
  if (!LEGAL_CONTACT_EMAIL) return <a href={sitePage("/support/")}>{siteName} support</a>;
  return <a href={`mailto:${LEGAL_CONTACT_EMAIL}`}>{LEGAL_CONTACT_EMAIL}</a>;
}

/** A link to an external page, opened in a new tab. */
export function OutsideLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a href={href} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}

/** The host name of the product's public website, as shown in documents. */
export const siteHost = () => new URL(getSiteOrigin()).host;
