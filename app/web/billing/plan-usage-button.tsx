/*
 * Draws a small ring for the fullest usage window and opens a popover with the details of each
 * window. Figures come from the shared billing data and are reloaded when an agent's turn ends and
 * when the popover opens. A separate clock value drives window calculation and reset texts, and
 * ticks only while the popover is open.
 */
import { Link } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import { formatTokenCount } from "../../common/amounts.ts";
import { IconButton, Popover, Progress } from "../ui/index.ts";
import { useBillingData } from "./billing-data.ts";
import { planName } from "./plan.ts";
import { endedTeamNotice, formatResetTime, isTeamPaying, usagePercent, usageTone, usageWindows } from "./usage-windows.ts";

const RADIUS = 6.5;
/**
 * The circumference, about 40.84, which turns a percentage into a dash length: 50% becomes about
 * 20.42. The gap in the dash pattern is a full circumference, so the dash cannot repeat on the
 * ring.
 */
const AROUND = 2 * Math.PI * RADIUS;

/**
 * The drawing is turned by -90 degrees because a circle's stroke starts at the right, and the ring
 * should fill from the top.
 */
function UsageRing({ percent }: { percent: number }) {
  const circle = { cx: 9, cy: 9, r: RADIUS, fill: "none", strokeWidth: 2.25 };
  return (
    <svg viewBox="0 0 18 18" className="size-4.5 -rotate-90" aria-hidden="true">
      <circle {...circle} className="stroke-line-strong" />
      <circle
        {...circle}
        strokeLinecap="round"
        // At least 4 %, so that an empty ring still shows a dot.
        strokeDasharray={`${(AROUND * Math.max(4, percent)) / 100} ${AROUND}`}
        className="transition-[stroke-dasharray] duration-300 data-[tone=bad]:stroke-bad data-[tone=live]:stroke-live data-[tone=warn]:stroke-warn"
        data-tone={usageTone(percent)}
      />
    </svg>
  );
}

type ButtonProps = {
  isAgentActive?: boolean;
  /** Tokens used by this chat so far. A change reveals a turn that began and ended between two renders. */
  spent?: number;
};

/** A ring beside the message composer that shows the share of used AI tokens. Renders nothing without limits. */
export function PlanUsageButton({ isAgentActive = false, spent = 0 }: ButtonProps) {
  const { usage, status, reload } = useBillingData();
  const [open, setOpen] = useState(false);
  const [now, setNow] = useState(() => new Date());
  // Remembers the props of the previous run in a ref, as they are needed for comparison only and
  // must not cause a render.
  const known = useRef({ isAgentActive, spent });
  useEffect(() => {
    const before = known.current;
    known.current = { isAgentActive, spent };
    // Reloads once the agent is idle, if it was active before or if `spent` has changed. Growth of
    // `spent` during a turn is only recorded, so a long turn causes one reload at its end. The
    // first run compares the props with themselves and does nothing.
    if (!isAgentActive && (before.isAgentActive || before.spent !== spent)) void reload();
  }, [isAgentActive, spent, reload]);
  // Sets the clock at each opening, closing and change of usage, so a closed popover needs no
  // timer. While open, it moves on every 30 seconds to keep the reset texts current.
  useEffect(() => {
    setNow(new Date());
    if (!open) return;
    const timer = setInterval(() => setNow(new Date()), 30_000);
    return () => clearInterval(timer);
  }, [open, usage]);

  const windows = usageWindows(usage, status, now);
  // Has to stay below the hooks, which must run in the same order on each render. It also keeps
  // `Math.max` from running on an empty list, where it gives -Infinity.
  if (!windows.length) return null;
  // The fullest window counts, since any one of them can stop the agent: at 90% of the day and
  // 100% of the month the ring shows 100%.
  const percent = Math.max(...windows.map(usagePercent));
  // While a team pays, the person's own top-up isn't used.
  const topup = usage && isTeamPaying(usage) ? 0 : (status?.topupCredits ?? usage?.topupRemaining ?? 0);
  return (
    <Popover
      label="Plan usage limits"
      side="top"
      align="end"
      className="w-85 max-w-[calc(100vw-24px)] p-4"
      open={open}
      onOpenChange={(next) => {
        setOpen(next);
        // Usage may have grown on another device since the last load, so opening fetches it again
        // while the known figures are already on show.
        if (next) void reload();
      }}
      trigger={
        <IconButton label="Plan usage limits" aria-label={`Plan usage: ${percent}% used`}>
          <UsageRing percent={percent} />
        </IconButton>
      }
    >
      <header className="flex items-baseline gap-1">
        <h2 className="font-semibold">Plan usage limits</h2>
        {status && <span className="text-ink-soft">· {planName(status.plan)}</span>}
        <Link to="/profile" hash="billing" className="ml-auto text-link hover:underline" onClick={() => setOpen(false)}>
          See all
        </Link>
      </header>
      {usage?.endedTeam && <p className="mt-2 text-small text-warn">{endedTeamNotice(usage)}</p>}
      {windows.map((window) => (
        <section key={window.key} className="mt-3.5">
          <p className="flex items-baseline gap-3">
            <span className="font-medium">{window.label}</span>
            <span className="ml-auto text-small text-ink-soft">{formatResetTime(window.resetsAt, now)}</span>
            <span className="font-semibold tabular-nums">{usagePercent(window)}%</span>
          </p>
          <Progress
            className="my-2"
            label={window.label}
            value={usagePercent(window) / 100}
            tone={usageTone(usagePercent(window))}
          />
          <p className="text-small text-ink-soft">
            {formatTokenCount(window.used)} of {formatTokenCount(window.limit)} tokens
          </p>
        </section>
      ))}
      {topup > 0 && (
        <p className="mt-4 border-t border-line pt-3 text-small text-ink-soft">
          {formatTokenCount(topup)} top-up tokens left, used once the monthly grant runs out.
        </p>
      )}
    </Popover>
  );
}
