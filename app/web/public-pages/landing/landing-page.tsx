/*
 * Renders the signed-out home page as one long scrolling document of sections. The content comes
 * mostly from the constant lists of product-facts.ts, which are mapped to cards, passages, plans
 * and questions, while the headlines and links are written here. Section gives most blocks their
 * common frame. The page keeps no state of its own: the log-in and sign-up buttons open the shared
 * auth modal. On mount the root element takes the focus without scrolling, and then the layout
 * effect scrolls to the element named by the URL's fragment, if there is one.
 */
import { Link } from "@tanstack/react-router";
import { type ReactNode, useLayoutEffect } from "react";
import { DOWNLOAD_LINKS } from "../../../common/download-links.ts";
import {
  BEHAVIOURS,
  CAPABILITIES,
  CONNECTORS,
  INPUTS,
  LANDING_PLANS,
  MODEL_CARDS,
  type Passage,
  PRODUCTS,
  QUESTIONS,
} from "../../../common/product-facts.ts";
import { useMaybeAuthModal } from "../../account/auth-modal.tsx";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { DOWNLOAD_LABELS } from "../../foundation/downloads.ts";
import { BrandMark } from "../../foundation/look/brand-mark.tsx";
import { SiteLogo } from "../../foundation/look/site-logo.tsx";
import { useSiteName } from "../../foundation/server-config.tsx";
import { ArrowRight, Button } from "../../ui/index.ts";
import { LegalContact } from "../legal-document.tsx";
import { BenchmarkRadar } from "./benchmark-radar.tsx";
import { CardHead, ModelCard, SpecList } from "./model-card.tsx";
import { ApprovalPicture, CodePicture, FilesPicture, StudioPicture } from "./pictures.tsx";
import "./landing.css";

/**
 * Unset or blank gives an empty string, which is falsy, so the blog link is left out of both the
 * header and the footer.
 */
const BLOG = (import.meta.env.VITE_BLOG_URL ?? "").trim();

// Starts to load the font before the first headline is rendered.
void document.fonts.load('1em "Newsreader Display"');

/** The page of `/` in a browser while signed out. */
export function LandingPage() {
  const siteName = useSiteName();
  // May be missing, hence the optional calls below: without a modal the buttons still render, but
  // clicking them does nothing.
  const modal = useMaybeAuthModal();
  const signUp = () => modal?.openAuth("signup");
  const logIn = () => modal?.openAuth("login");
  useDocumentTitle();
  // The page renders after the browser has handled the URL's fragment, so scroll there now.
  useLayoutEffect(() => document.getElementById(window.location.hash.slice(1))?.scrollIntoView(), []);

  // One element that is placed twice, in the hero and in the closing section. React mounts a
  // separate copy at each place, so it must not contain an id, which would then occur twice in the
  // page.
  const callsToAction = (
    <div className="landing-actions">
      <Button variant="primary" onClick={signUp}>
        Start free
      </Button>
      <Button asChild>
        <a href={DOWNLOAD_LINKS.mac}>{DOWNLOAD_LABELS.mac}</a>
      </Button>
      <Button asChild>
        <a href={DOWNLOAD_LINKS.windows}>{DOWNLOAD_LABELS.windows}</a>
      </Button>
    </div>
  );

  // The section ids are the targets of URL fragments, so renaming one breaks links to it. In the
  // product cards, id and specs are taken out first, because the rest is spread into CardHead as
  // its props. The id also picks the picture, and any product but the first kind gets the code
  // picture. Each plan button opens the same sign-up, without passing on which plan was clicked;
  // the free plan differs only in its variant and label.
  return (
    // Focused on load, so that keys such as Page Down scroll it immediately.
    <div className="landing" ref={focusQuietly} tabIndex={-1} data-scroll-restoration-id="landing">
      <a className="landing-skip" href="#main">
        Skip to content
      </a>
      <header className="landing-head">
        <Link to="/" aria-label={siteName} className="landing-brand">
          <SiteLogo size={22} />
          <BrandMark name={siteName} />
        </Link>
        <nav aria-label="Primary">
          <a href="/startups">Startups</a>
          {BLOG && <a href={BLOG}>Blog</a>}
          <a href={DOWNLOAD_LINKS.mac}>Download</a>
          <Button onClick={logIn}>Log in</Button>
        </nav>
      </header>

      <div id="main" tabIndex={-1}>
        <section className="landing-hero">
          <h1>
            <b>{siteName}</b> <span>Intelligence that finishes.</span>
          </h1>
          <div className="landing-lede">
            <p>
              Velmo is an intelligence company.
              <span>Two models: Velmo for general work, Velmo Tulm for security.</span>
            </p>
            {callsToAction}
          </div>
          <StudioPicture />
        </section>

        <Section title="The Velmo models" id="models" wide>
          <div className="landing-pair">
            {MODEL_CARDS.map((model) => (
              <ModelCard key={model.id} model={model} />
            ))}
          </div>
          <p className="landing-links">
            <Onward href="/models/">Published model cards</Onward>
          </p>
        </Section>

        <section id="benchmarks" className="landing-benchmarks">
          <div>
            <h2>Where we are aiming</h2>
            <p>Velmo’s figures are development targets, not measured results.</p>
          </div>
          <BenchmarkRadar />
        </section>

        <Section title="What the models do">
          <Passages items={CAPABILITIES} />
        </Section>
        <Section title="What you can give it">
          <Passages items={INPUTS} />
        </Section>

        <Section title="Where you meet it" id="products" wide>
          <div className="landing-pair">
            {PRODUCTS.map(({ id, specs, ...head }) => (
              <article key={id} className="landing-card">
                {id === "velmo" ? <FilesPicture /> : <CodePicture />}
                <CardHead {...head} />
                <SpecList specs={specs} />
              </article>
            ))}
          </div>
        </Section>

        <Section title="How it behaves" id="capabilities" aside={<ApprovalPicture />}>
          <Passages items={BEHAVIOURS} />
        </Section>

        <Section title="Already connected">
          <ul className="landing-names">
            {CONNECTORS.map((name) => (
              <li key={name}>{name}</li>
            ))}
          </ul>
        </Section>

        <Section title="Plans" id="pricing" wide>
          <ul className="landing-plans">
            {LANDING_PLANS.map(({ id, name, price, grant, blurb, featured }) => (
              <li key={id} data-featured={featured}>
                <h3>
                  {name} {featured && <span>Popular</span>}
                </h3>
                <strong>{price}</strong>
                <p>
                  {grant}
                  <span>{blurb}</span>
                </p>
                <Button variant={id === "free" ? "primary" : "secondary"} onClick={signUp}>
                  {id === "free" ? "Start free" : `Get ${name}`}
                </Button>
              </li>
            ))}
          </ul>
          <p className="landing-note">
            Buying for a company? Write to <LegalContact /> and we will set up your team.
          </p>
        </Section>

        <Section title="Velmo for Startups" id="startups">
          <p className="landing-invitation">
            Register your startup and build it on the Velmo models, with a dashboard of your own and help from the team.
          </p>
          <p className="landing-links">
            <Onward href="/startups">About the program</Onward>
            <Onward href="/startups/signin">Startup sign in</Onward>
          </p>
        </Section>

        <Section title="Common questions" id="faq">
          <dl className="landing-questions">
            {QUESTIONS.map(({ title, text }) => (
              <div key={title}>
                <dt>{title}</dt>
                <dd>{text}</dd>
              </div>
            ))}
          </dl>
        </Section>

        <section className="landing-closing">
          <h2>Start with a sentence</h2>
          <div className="landing-lede">
            <p>
              <span>Free to begin. Nothing to install unless you want to.</span>
            </p>
            {callsToAction}
          </div>
        </section>
      </div>

      <footer className="landing-foot">
        <nav aria-label="More pages">
          <a href="/models/">Models</a>
          <a href="/startups">Velmo for Startups</a>
          <a href="/about/">About</a>
          {BLOG && <a href={BLOG}>Blog</a>}
          <Link to="/privacy">Privacy Policy</Link>
          <Link to="/terms">Terms of Service</Link>
        </nav>
        <span>© Velmo</span>
      </footer>
    </div>
  );
}

/**
 * Defined outside the component so that its identity is stable. React calls an inline ref function
 * again after each render, which would pull the focus back to the page root whenever the page
 * renders. On unmount React can pass null, which the optional call ignores. Preventing the scroll
 * leaves the position to the fragment effect and to scroll restoration.
 */
const focusQuietly = (element: HTMLElement | null) => element?.focus({ preventScroll: true });

/** A title in the left column and its content in the right one, or below the title with `wide`. */
function Section({
  title,
  id,
  wide,
  aside,
  children,
}: {
  title: string;
  /**
   * Fragment target of the section. Without it React omits the attribute, and the section cannot
   * be linked to.
   */
  id?: string;
  /**
   * Changes only the class name. The markup is the same in both layouts, so the arrangement is up
   * to the stylesheet.
   */
  wide?: boolean;
  /**
   * Extra content below the title, in the same column, such as the approval picture.
   */
  aside?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section id={id} className={wide ? "landing-wide" : "landing-section"}>
      <div>
        <h2>{title}</h2>
        {aside}
      </div>
      <div>{children}</div>
    </section>
  );
}

/**
 * Renders titled paragraphs as a list. The title is also the React key, so two items of one list
 * must not share it.
 */
function Passages({ items }: { items: Passage[] }) {
  return (
    <ul className="landing-passages">
      {items.map(({ title, text }) => (
        <li key={title}>
          <h3>{title}</h3>
          <p>{text}</p>
        </li>
      ))}
    </ul>
  );
}

/**
 * A link with an arrow. It is a plain anchor and not a router Link, so following it makes the
 * browser load the page anew. Use it for addresses that the client router need not handle.
 */
function Onward({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a href={href} className="landing-onward">
      <span>{children}</span>
      <ArrowRight />
    </a>
  );
}
