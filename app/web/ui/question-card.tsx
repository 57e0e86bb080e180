import { type ReactNode, useId, useLayoutEffect, useRef, useState } from "react";
import type { QuestionView } from "../../bridge/records.ts";
import { ApprovalDetails, Facts, Visible } from "./approval-details.tsx";
import { Button } from "./button.tsx";
import { Checkbox } from "./choices.tsx";
import {
  AppWindow,
  ArrowDown,
  ChevronRight,
  CircleHelp,
  Download,
  FilePen,
  FileText,
  Globe,
  Hammer,
  type Icon,
  Mail,
  MousePointerClick,
  Play,
  Server,
  SquareTerminal,
  TriangleAlert,
  Undo2,
  Upload,
} from "./icons.ts";
import { useMisclickGuard } from "./use-misclick-guard.ts";

const SIGNS: Readonly<Record<NonNullable<QuestionView["about"]>, Icon>> = {
  command: SquareTerminal,
  project: Play,
  file: FileText,
  server: Server,
  "server file": FilePen,
  deploy: Upload,
  site: Globe,
  press: MousePointerClick,
  mail: Mail,
  app: AppWindow,
  tools: Download,
  build: Hammer,
};

type AnswerButton = {
  label: string;
  /** Tooltip, if the label is too short to be clear. */
  hint?: string;
  /** "yes" is the only primary button. "no" always has the same position. */
  says: "yes" | "no" | "more";
  disabled?: boolean;
  onPress: () => void;
};
const ORDER = ["no", "more", "yes"];

type Props = QuestionView & {
  title: string;
  /** Names the task or app for which the question is asked, if it isn't the one on screen. */
  forWhat?: ReactNode;
  /** Link target for the text of `where`. Must be a safe web URL. */
  whereUrl?: string | undefined;
  /** What a permanent approval covers, and until when it is valid. */
  covers?: string | undefined;
  /** A permanent approval isn't available. */
  eachTime?: boolean;
  /** What the person still has to fill in or decide. */
  progress?: string | null;
  tick?: { label: string; checked: boolean; onChange: (checked: boolean) => void } | null;
  buttons: readonly AnswerButton[];
  /** The answer is being sent. */
  answering?: boolean;
  /** Form fields for the answer. */
  children?: ReactNode;
};

/**
 * Asks the person to approve an action. Shows everything that they approve, and enables approval only after they have scrolled to the end.
 * Never takes the focus, and ignores clicks right after the layout has changed. In a scrolling list, the card is never higher than the
 * visible part of the list, if that list has `container-type: size`.
 */
export function QuestionCard({
  title,
  forWhat,
  about,
  where,
  whereUrl,
  agreed = [],
  wayBack,
  details = [],
  covers,
  eachTime,
  progress,
  tick,
  buttons,
  answering = false,
  children,
}: Props) {
  const id = useId();
  const [opened, setOpened] = useState(false);
  const whole = useRef<HTMLDivElement>(null);
  const bar = useRef<HTMLDivElement>(null);
  const shown = JSON.stringify([title, where, agreed, wayBack, covers]);
  const { middle, below, unread, readOn } = useReading(shown);
  const guard = useMisclickGuard(whole, bar, `${unread} ${shown}`);
  const Sign = about ? SIGNS[about] : CircleHelp;
  // Without a checkbox, the scope of a permanent approval is part of what the person must read.
  const coversApart = !tick && covers;
  const inOrder = buttons.toSorted((a, b) => ORDER.indexOf(a.says) - ORDER.indexOf(b.says));

  return (
    <section
      aria-labelledby={id}
      className="@container ui-card min-w-0 animate-[ui-fade_var(--calm)] border-[color-mix(in_oklab,var(--warn)_55%,transparent)]"
    >
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset doesn't give its parts less room than they want */}
      <div
        ref={whole}
        role="group"
        aria-disabled
        // If there isn't enough space, the whole card scrolls, so that no part of it overflows.
        className="flex max-h-[max(16rem,calc(100cqh-5rem))] flex-col gap-3 overflow-y-auto p-4 @max-[460px]:max-h-[max(22rem,calc(100cqh-5rem))] @max-[360px]:gap-2 @max-[360px]:p-3"
        {...guard}
      >
        {/* Screen readers announce the question when it appears and when its text changes. */}
        <div role="alert" className="flex flex-none items-center gap-3">
          <span className="grid size-8 flex-none place-content-center rounded-control bg-warn-tint text-warn @max-[360px]:hidden">
            <Sign />
          </span>
          <div className="min-w-0 whitespace-pre-wrap wrap-anywhere">
            <h3 id={id} className="text-read leading-5">
              <Visible text={title} />
            </h3>
            {forWhat && <p className="text-small text-ink-soft">{forWhat}</p>}
            {where && (
              <p className="text-small text-ink-soft">
                {whereUrl ? (
                  <a href={whereUrl} target="_blank" rel="noopener noreferrer" className="underline underline-offset-3">
                    <Visible text={where} />
                  </a>
                ) : (
                  <Visible text={where} />
                )}
              </p>
            )}
          </div>
        </div>
        {(agreed.length > 0 || children || coversApart) && (
          <div
            className={`flex min-h-[calc-size(max-content,min(size,4rem))] flex-[0_1_auto] flex-col overflow-hidden ${children ? "-mx-1" : "rounded-control bg-sunken"}`}
          >
            <div
              ref={middle}
              className={`min-h-0 scroll-p-2 scroll-smooth overflow-auto -outline-offset-2 ${children ? "" : "max-h-[416px] *:not-first:border-t *:not-first:border-line"}`}
            >
              {agreed.map((part, at) => (
                <ApprovalDetails key={at} part={part} />
              ))}
              {children && <div className="grid gap-3 p-1">{children}</div>}
              {coversApart && <p className="px-3 py-2 text-small text-ink-soft">{coversApart}</p>}
            </div>
            {below > 0 && !children && (
              <p className="flex-none border-t border-line px-3 py-1 text-small text-ink-soft">
                {below === 1 ? "1 more line" : `${below} more lines`}
              </p>
            )}
          </div>
        )}
        {(wayBack || details.length > 0) && (
          <div className="flex flex-none items-start gap-2 text-small">
            {wayBack && <WayBack {...wayBack} />}
            {details.length > 0 && (
              <button
                type="button"
                aria-expanded={opened}
                className="ml-auto flex flex-none items-center gap-1 rounded-[4px] text-ink-soft hover:text-ink"
                onClick={() => setOpened(!opened)}
              >
                Details
                <ChevronRight className={`size-3! transition-transform ${opened ? "rotate-90" : ""}`} />
              </button>
            )}
          </div>
        )}
        {opened && details.length > 0 && (
          <div className="min-h-5 flex-[0_4_auto] overflow-auto text-small">
            <Facts facts={details} />
          </div>
        )}
        <footer className="flex flex-none flex-wrap items-center justify-end gap-x-3 gap-y-2.5">
          {tick && (
            <Checkbox
              className="flex-[1_1_12rem]"
              label={tick.label}
              description={covers}
              checked={tick.checked}
              disabled={answering}
              onCheckedChange={tick.onChange}
            />
          )}
          {progress && (
            <p role="status" className="flex-[1_1_6rem] text-small text-ink-soft">
              {progress}
            </p>
          )}
          {eachTime && <p className="hidden flex-1 text-small text-ink-soft @min-[460px]:block">Velmo asks this every time.</p>}
          <div ref={bar} className="flex max-w-full flex-wrap justify-end gap-2">
            {inOrder.map(({ label, hint, says, disabled, onPress }, at) => {
              const waits = unread && says !== "no";
              return (
                <Button
                  key={at}
                  title={hint}
                  variant={says === "yes" ? "primary" : "secondary"}
                  className={`h-auto min-h-8 max-w-full whitespace-normal ${says === "yes" ? "min-w-[130px]" : ""}`}
                  disabled={answering || (waits ? says === "more" : disabled)}
                  onClick={waits ? readOn : onPress}
                >
                  {waits && says === "yes" ? (
                    <>
                      Read on <ArrowDown />
                    </>
                  ) : (
                    label
                  )}
                </Button>
              );
            })}
          </div>
        </footer>
      </div>
    </section>
  );
}

function WayBack(way: NonNullable<QuestionView["wayBack"]>) {
  const isGone = "gone" in way;
  const Sign = isGone ? TriangleAlert : Undo2;
  return (
    <p className="flex min-w-0 gap-2 wrap-anywhere text-ink-soft">
      <Sign className={`mt-px size-3.5! ${isGone ? "text-bad" : ""}`} />
      <span>
        {isGone && <strong className="font-medium text-bad">Can’t be undone. </strong>}
        <Visible text={isGone ? way.gone : way.undo} />
      </span>
    </p>
  );
}

const LINE = 20;

/** Tracks how many lines are below the visible part, and whether the person has seen the end. */
function useReading(shown: string) {
  const middle = useRef<HTMLDivElement>(null);
  const [below, setBelow] = useState(0);
  const [readWhole, setReadWhole] = useState<string | null>(null);
  useLayoutEffect(() => {
    const element = middle.current;
    if (!element) return;
    const look = () => {
      const { scrollHeight, clientHeight, scrollTop } = element;
      const rest = scrollHeight - clientHeight - scrollTop;
      const isThere = clientHeight > 0 && [...element.querySelectorAll("img")].every((picture) => picture.complete);
      setBelow(rest > 2 ? Math.ceil(rest / LINE) : 0);
      if (rest <= 2 && isThere) setReadWhole(shown);
    };
    const sizes = new ResizeObserver(look);
    for (const part of [element, ...element.children]) sizes.observe(part);
    element.addEventListener("scroll", look, { passive: true });
    look();
    return () => {
      sizes.disconnect();
      element.removeEventListener("scroll", look);
    };
  }, [shown]);
  return {
    middle,
    below,
    unread: below > 0 && readWhole !== shown,
    readOn: () => middle.current?.scrollBy({ top: Math.max(LINE, middle.current.clientHeight - 2 * LINE) }),
  };
}
