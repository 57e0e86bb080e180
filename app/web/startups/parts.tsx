/** Shared components of the startup programme's pages. */
import { Link } from "@tanstack/react-router";
import type { ComponentProps, ReactNode } from "react";
import type { StartupStatus } from "../../../server-api/index.ts";
import type { StartupDashboardTab } from "../foundation/search-params.ts";
import { ArrowRight, ArrowUpRight, Button, type ButtonProps, Card, Check, Pill, Progress, type Tone } from "../ui/index.ts";

/**
 * Attributes a caller may set on a link. Target address, target and rel are excluded because the
 * link components below set them themselves.
 */
type LinkLook = Omit<ComponentProps<"a">, "href" | "target" | "rel">;

/** A link to a page outside the studio. */
export const OutsideLink = ({ href, ...props }: LinkLook & { href: string }) => (
  <a {...props} href={href} target="_blank" rel="noreferrer" />
);

/** A link to a dashboard tab. `onNavigate` runs first. */
export function StartupsTabLink({
  tab,
  onNavigate,
  ...props
}: LinkLook & { tab: StartupDashboardTab; onNavigate?: () => void; "data-state"?: string }) {
  // The overview is the default tab, so its address carries no tab parameter; "api", for instance,
  // gives { tab: "api" }. Together with the exact match below, this keeps the overview link from
  // counting as active on the other tabs.
  const search = tab === "overview" ? {} : { tab };
  // The fixed props follow the spread and therefore win. An onClick passed by a caller would be
  // replaced, so use onNavigate instead.
  return (
    <Link {...props} to="/startups/dashboard" search={search} activeOptions={{ exact: true }} resetScroll onClick={onNavigate} />
  );
}

/**
 * Small line above a page title, with room for a tag after the text. The minimum height keeps the
 * line equally tall with and without a tag.
 */
export const Eyebrow = ({ tag, children }: { tag?: ReactNode; children: ReactNode }) => (
  <p className="flex min-h-6 flex-wrap items-center gap-x-2.5 text-base text-ink-soft">
    {children}
    {tag}
  </p>
);

/**
 * The page's h1, so use it once per page. The size reaches the styles as data-size, and the
 * attribute is absent if no size is given.
 */
export const PageTitle = ({ children, size }: { children: ReactNode; size?: "form" }) => (
  <h1 className="startups-title mt-2.5" data-size={size}>
    {children}
  </h1>
);

/**
 * Introductory paragraph below the title. It may contain text typed by founders, such as a company
 * name or e-mail address, so long words are allowed to break.
 */
export const Lede = ({ children }: { children: ReactNode }) => (
  <p className="mt-7 max-w-[460px] wrap-anywhere text-[16px] leading-6 text-ink-soft">{children}</p>
);

/** Heading of the page on which administrators decide about applications. */
export const DeskHead = ({ children, action }: { children: ReactNode; action?: ReactNode }) => (
  <header className="flex items-start justify-between gap-6">
    <div>
      <h1 className="startups-heading">Registrations</h1>
      <p className="mt-1.5 max-w-[560px] text-ink-soft">{children}</p>
    </div>
    {action}
  </header>
);

/** A section with a serif heading and an optional link. */
export function PageSection({ title, link, children }: { title: string; link?: ReactNode; children: ReactNode }) {
  return (
    <section className="mt-20">
      <div className="mb-6 flex flex-wrap items-end justify-between gap-x-6 gap-y-1">
        <h2 className="startups-heading">{title}</h2>
        {link}
      </div>
      {children}
    </section>
  );
}

/**
 * Card that groups related content, with an optional heading row.
 */
export function Sheet({
  title,
  tag,
  children,
  className = "",
}: {
  title?: string;
  /**
   * Shown only together with a title, since it sits in the heading row. Callers may pass null or
   * false from a condition, which renders nothing.
   */
  tag?: ReactNode;
  children: ReactNode;
  className?: string;
}) {
  return (
    <Card className={`startups-card ${className}`}>
      {title && (
        <div className="mb-1.5 flex flex-wrap items-center justify-between gap-2">
          <h3 className="text-[20px] leading-7">{title}</h3>
          {tag}
        </div>
      )}
      {children}
    </Card>
  );
}

export const Actions = ({ children }: { children: ReactNode }) => <div className="mt-8 flex flex-wrap gap-2.5">{children}</div>;
/** A link styled as a large button. */
export const ActionLink = (props: ButtonProps) => <Button asChild size="large" {...props} className="text-[15px]" />;

/**
 * Colours shared by the founders' and the administrators' badge. The Record type makes the
 * compiler demand an entry for each status, here and in the two word tables.
 */
const TONES: Record<StartupStatus, Tone> = { approved: "good", pending: "warn", rejected: "bad" };
/**
 * Wording for founders. Administrators see the plainer words in DECISIONS, so a rejected
 * application reads "Not accepted" here and "Rejected" there.
 */
const STATUS_WORDS: Record<StartupStatus, string> = {
  pending: "Pending review",
  approved: "Approved",
  rejected: "Not accepted",
};
/**
 * The founders' wording as plain text, for places where a coloured badge doesn't fit.
 */
export const statusLabel = (status: StartupStatus) => STATUS_WORDS[status];
export const StatusBadge = ({ status }: { status: StartupStatus }) => <Pill tone={TONES[status]}>{STATUS_WORDS[status]}</Pill>;

const DECISIONS: Record<StartupStatus, string> = { pending: "Pending", approved: "Accepted", rejected: "Rejected" };
/** Status of an application for administrators. */
export const RegistrationBadge = ({ status }: { status: StartupStatus }) => <Pill tone={TONES[status]}>{DECISIONS[status]}</Pill>;

export const StartupsCheckGlyph = () => <Check strokeWidth={2.2} />;

/**
 * "now" and "waiting" both mark the current step: the first is the founder's to do, as with
 * "Build", the second is in someone else's hands, as with "In review".
 */
export type Step = { title: string; about?: string; state: "done" | "now" | "waiting" | "later" };
/** The steps of a process and their states. */
export function Steps({ label, steps }: { label: string; steps: Step[] }) {
  // Finished steps show a tick and the others their position, counted from 1: with the first of
  // three done, the list reads tick, 2, 3. Titles serve as keys and must differ within a list.
  // aria-current tells screen readers which step is current, as the styling alone would not.
  return (
    <ol aria-label={label} className="startups-steps">
      {steps.map(({ title, about, state }, index) => (
        <li key={title} aria-current={state === "now" || state === "waiting" ? "step" : undefined}>
          <span className="startups-step" data-state={state}>
            {state === "done" ? <StartupsCheckGlyph /> : index + 1}
          </span>
          <span className={state === "later" ? "text-ink-soft" : undefined}>
            <strong className="block leading-5">{title}</strong>
            {about && <span className="block text-base text-ink-soft">{about}</span>}
          </span>
        </li>
      ))}
    </ol>
  );
}

/**
 * Small numbered marker. It shares its base style with the markers in Steps but sets no state.
 */
export const StepNumber = ({ number }: { number: number }) => (
  <span className="startups-step" data-size="small">
    {number}
  </span>
);

/** Content of a numbered list item. */
export const NumberedItem = ({ number, title, about }: { number: number; title: ReactNode; about: ReactNode }) => (
  <>
    <StepNumber number={number} />
    <span>
      <strong className="block">{title}</strong>
      <span className="text-base text-ink-soft">{about}</span>
    </span>
  </>
);

/**
 * Numbers follow from the order of the items, starting at 1. The title must be a string, and
 * unique in the list, because it is also the key; the description may be any content.
 */
export const NumberedList = ({ items }: { items: readonly (readonly [string, ReactNode])[] }) => (
  <ol>
    {items.map(([title, about], index) => (
      <li key={title} className="flex gap-4 border-t border-line py-4">
        <NumberedItem number={index + 1} title={title} about={about} />
      </li>
    ))}
  </ol>
);

/**
 * One figure: its name, the value in bold and an optional note below. The name is also the key, so
 * it must be unique among the facts shown together.
 */
export type Fact = { name: string; value: ReactNode; about?: ReactNode };
/** Key figures in columns. */
export function Facts({ facts, columns = 2 }: { facts: Fact[]; columns?: 2 | 4 }) {
  // Four columns apply only where the container is at least 700px wide; below that, two are used.
  // The class names are written out in full because Tailwind finds classes by scanning the source
  // text.
  return (
    <dl className={`grid gap-x-8 ${columns === 4 ? "grid-cols-2 @min-[700px]:grid-cols-4" : "grid-cols-2"}`}>
      {facts.map(({ name, value, about }) => (
        <div key={name} className="border-t border-line py-4">
          <dt className="text-base text-ink-soft">{name}</dt>
          <dd className="wrap-anywhere">
            <strong className="block">{value}</strong>
            {about && <span className="block text-base text-ink-soft">{about}</span>}
          </dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * One row for Rows. Its value may be undefined, null or an empty string, which drops the row
 * together with its action, so callers can pass optional data without checking it first. A value
 * of 0 is kept.
 */
export type Line = { name: string; value: ReactNode; action?: ReactNode };
/** A list of names and values. Rows without a value are omitted. */
export const Rows = ({ rows }: { rows: Line[] }) => (
  <dl className="startups-rows">
    {rows
      .filter(({ value }) => value !== undefined && value !== null && value !== "")
      .map(({ name, value, action }) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
          {action && <dd>{action}</dd>}
        </div>
      ))}
  </dl>
);

/** A progress bar; empty without `used`. */
export const UsageMeter = ({ label, used = 0, total = 1 }: { label: string; used?: number; total?: number }) => (
  <Progress value={used / total} label={label} className="h-1.5!" />
);

/** A link in a list of next steps: title, description, and an arrow that shows whether it opens an external page. */
export const NextLine = ({ title, about, outside = false }: { title: string; about: ReactNode; outside?: boolean }) => (
  <>
    <span className="min-w-0 flex-1">
      <strong className="block">{title}</strong>
      <span className="block text-base text-ink-soft">{about}</span>
    </span>
    {outside ? <ArrowUpRight className="text-ink-soft" /> : <ArrowRight className="text-ink-soft" />}
  </>
);

/**
 * Short pointer to the support tab. It is an aside with its own label, so screen readers can
 * announce it as a separate region.
 */
export function StartupsHelpStrip() {
  return (
    <aside aria-label="Help">
      <strong>Need a hand?</strong>
      <p className="max-w-[300px] text-ink-soft">Questions about the program or the API? Write to the Velmo team.</p>
      <StartupsTabLink tab="support" className="startups-link mt-3 inline-block">
        Contact support
      </StartupsTabLink>
    </aside>
  );
}
