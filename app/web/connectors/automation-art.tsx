/** Illustrations of automations as two small cards: the trigger, and what Velmo does. */
import type { ReactNode } from "react";
import {
  ArrowDown,
  ArrowLeft,
  ArrowRight,
  ChevronDown,
  ChevronsDown,
  Eye,
  FileText,
  GitBranch,
  Shapes,
  Table2,
} from "../ui/index.ts";

const Small = ({ children }: { children: ReactNode }) => (
  <span className="block w-full max-w-64 rounded-control border border-line bg-surface p-3 text-small">{children}</span>
);
/**
 * `className` is added to the base classes, so the border stays; in `Step` it replaces the
 * default.
 */
const Chip = ({ children, className = "" }: { children: ReactNode; className?: string }) => (
  <span className={`inline-flex max-w-full items-center gap-1.5 rounded-control border border-line px-2 py-1 ${className}`}>
    {children}
  </span>
);
/**
 * Returns a fragment, so the parent element determines how the two cards and the arrow between
 * them are laid out.
 */
const Cards = ({ first, second }: { first: ReactNode; second: ReactNode }) => (
  <>
    <Small>{first}</Small>
    <ChevronsDown className="text-ink-faint" />
    <Small>
      <img src="/brand/velmo-icon.svg" alt="" className="mb-2 size-5" />
      {second}
    </Small>
  </>
);
/**
 * No space is rendered between title and text, so the texts bring their own separator, a dash.
 * Anything beyond two lines is cut off.
 */
const Said = ({ title, children }: { title: string; children: ReactNode }) => (
  <span className="mb-2 line-clamp-2">
    <strong className="font-semibold">{title}</strong>
    <span className="text-ink-soft">{children}</span>
  </span>
);

/** The dates of the current week, starting on Monday. */
function weekOf(today: Date): Date[] {
  // `getDay` counts from Sunday as 0; adding 6 modulo 7 gives the days since Monday, so Monday
  // becomes 0 and Sunday 6. On Wednesday the 1st this is (3 + 6) % 7 = 2, and `monday` becomes -1.
  const monday = today.getDate() - ((today.getDay() + 6) % 7);
  // `Date` carries days outside the month over: 0 is the last day of the previous month and -1 the
  // day before it. Building each date from calendar parts, instead of adding 24 hours, keeps the
  // days right when the clocks change.
  return Array.from({ length: 7 }, (_, day) => new Date(today.getFullYear(), today.getMonth(), monday + day));
}

/**
 * `undefined` selects the default locale of the browser, so month and weekday names can be in
 * another language than the texts around them.
 */
const nameOf = (day: Date, options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(undefined, options).format(day);

/**
 * Comparing only the day of the month is enough to mark today, because seven consecutive days
 * can't contain the same number twice. The keys are timestamps, since narrow weekday names can
 * repeat. The date is read on each render, so the mark does not move at midnight by itself.
 */
function Week({ weekday }: { weekday: "short" | "narrow" }) {
  const today = new Date();
  return (
    <span className="grid grid-cols-7 justify-items-center">
      {weekOf(today).map((day) => (
        <span key={day.getTime()} className="grid justify-items-center gap-1">
          <span className="text-[10px] text-ink-faint">{nameOf(day, { weekday })}</span>
          <span
            className={`grid size-5 place-content-center rounded-full tabular-nums ${day.getDate() === today.getDate() ? "bg-accent text-on-accent" : ""}`}
          >
            {day.getDate()}
          </span>
        </span>
      ))}
    </span>
  );
}

/** The trigger card alone, for list rows. */
const Brief = ({ children, className = "" }: { children: ReactNode; className?: string }) => (
  <span
    className={`grid h-14 w-39 content-center gap-1 rounded-control border border-line bg-surface px-2.5 text-[11px] leading-4 [&_svg]:size-3 ${className}`}
  >
    {children}
  </span>
);
const Line = ({ children, className = "" }: { children: ReactNode; className?: string }) => (
  <span className={`flex items-center gap-1.5 ${className}`}>{children}</span>
);
/**
 * Uses one-letter style weekday names because seven columns have to fit into the narrow card.
 */
export const ScheduleBrief = () => (
  <Brief className="px-1.5">
    <Week weekday="narrow" />
  </Brief>
);
/**
 * The icons need no size class here, as `Brief` sets the size of all SVGs inside it.
 */
export const TriggerBrief = () => (
  <Brief>
    <Line className="font-semibold">
      <GitBranch /> New issue opened
    </Line>
    <span className="text-ink-soft">#214 · Login fails</span>
  </Brief>
);
export const ConditionBrief = () => (
  <Brief>
    <Line className="text-warn">
      <Eye /> A price changes
    </Line>
    <Line className="text-good">
      <Table2 /> Update the card
    </Line>
  </Brief>
);

/**
 * The month name comes from today, while the row below it can begin or end in a neighbouring
 * month.
 */
export function ScheduleArt() {
  return (
    <Cards
      first={
        <>
          <span className="mb-2 flex items-center gap-1 font-medium">
            {nameOf(new Date(), { month: "long" })} <ChevronDown className="size-3" />
          </span>
          <Week weekday="short" />
        </>
      }
      second={
        <>
          <Said title="Scheduled time reached">—Velmo has started collecting this week’s numbers…</Said>
          <Chip>
            <FileText className="size-3.5 text-live" /> Weekly_report.md
          </Chip>
        </>
      }
    />
  );
}

/**
 * The issue title sits in its own truncating element, so a long one is shortened inside the chip
 * instead of widening the card.
 */
export const TriggerArt = () => (
  <Cards
    first={
      <>
        <span className="mb-2 flex items-center gap-1.5 font-medium">
          <GitBranch className="size-3.5" /> New issue opened <span className="text-bad">•</span>
        </span>
        <Chip>
          <span className="truncate">#214 · Login fails on Safari</span>
        </Chip>
      </>
    }
    second={
      <>
        <Said title="Issue detected">—Velmo is reproducing it and drafting a triage note…</Said>
        <Chip>
          <FileText className="size-3.5 text-warn" /> Triage comment draft
        </Chip>
      </>
    }
  />
);

/**
 * The steps form a loop in a grid of three columns: right along the first row, down at the third
 * column, then left along the last row. Because the grid fills each row from the left, "Update
 * card" comes before "Compare plans" in the markup although it is the final step. Keep this order
 * when changing steps, or the arrows point the wrong way.
 */
export const ConditionArt = () => (
  <Cards
    first={
      <>
        <Chip className="mb-2">
          <Shapes className="size-3.5" /> Customized condition
        </Chip>
        <span className="block text-ink-soft">
          When competitor pricing changes, compare it with ours and update the battlecard.
        </span>
      </>
    }
    second={
      <span className="grid grid-cols-[1fr_14px_1fr] items-center gap-1 text-[11px]">
        <Step>Monitor pricing</Step>
        <ArrowRight className="size-3.5 text-ink-faint" />
        <Step className="bg-warn-tint text-warn">Detect change</Step>
        <span className="col-start-3 justify-self-center">
          <ArrowDown className="size-3.5 text-ink-faint" />
        </span>
        <Step className="bg-good-tint text-good">Update card</Step>
        <ArrowLeft className="size-3.5 text-ink-faint" />
        <Step>Compare plans</Step>
      </span>
    }
  />
);
/**
 * Passing `className` drops the default border, so the tinted steps have none. The constant is
 * defined after `ConditionArt`, which works because it is read only when that component renders.
 */
const Step = ({ children, className = "border border-line" }: { children: ReactNode; className?: string }) => (
  <span className={`rounded-control px-1.5 py-1 text-center ${className}`}>{children}</span>
);
