/** Rows for the agent's tool calls and reasoning. Each group is one line that can be expanded. */
import type { ReactNode } from "react";
import type { AgentToolCall } from "../../../server-api/index.ts";
import { MarkdownText, markdownContent } from "../chat/markdown/markdown-text.tsx";
import { safeHttpUrl } from "../chat/markdown/safe-http-url.ts";
import { Brain, ChevronRight, type Icon, Search, Spinner } from "../ui/index.ts";
import type { ChatStreamState } from "./chat-store.ts";
import { useOpenStep } from "./expanded-steps.ts";
import {
  agentToolIcon,
  describeAgentToolCall,
  type Observation,
  type OutputOf,
  streamingToolCallLabel,
  type ToolCallGroup,
} from "./tool-call-labels.ts";

/**
 * ToolCallGroupRow and RunningTools both take their names from here, so a call has the same step
 * name while it runs and after it has finished, as long as its id is the same.
 */
const namesOf = (calls: readonly { toolCallId: string }[]) => calls.map(({ toolCallId }) => `step-${toolCallId}`);

/** Expandable row with an icon and a label. */
export function StepRow({
  names,
  Sign,
  label,
  details = [],
  running = false,
  defaultOpen = false,
  children,
}: {
  /** Names of the steps in this row. With them, the row stays expanded after a remount. */
  names?: readonly string[];
  /**
   * Capitalized because JSX treats a lowercase tag as an HTML element, not as a component held in
   * a variable.
   */
  Sign: Icon;
  label: string;
  /**
   * Shown as a second line under the label, but only if there are at least two.
   */
  details?: readonly string[];
  running?: boolean;
  defaultOpen?: boolean;
  children: ReactNode;
}) {
  // The hook's value says whether the row differs from its default, not whether it is open.
  const [changed, toggle] = useOpenStep(names);
  // Combines the two: a row that is open by default and was toggled is closed, and one that is
  // closed by default and was toggled is open.
  const open = changed !== defaultOpen;
  // The children are rendered only while the row is open, so collapsed rows don't pay for their
  // content. The spinner takes the place of the icon while the step runs.
  return (
    <div className={`min-w-0 ${running ? "text-ink" : "text-ink-soft"}`}>
      <button
        type="button"
        aria-expanded={open}
        className="flex max-w-full items-start gap-2.5 rounded-control text-left hover:text-ink"
        onClick={toggle}
      >
        <span className="grid h-5 w-4 flex-none place-content-center">
          {running ? <Spinner className="size-3.5! text-live" /> : <Sign className="size-3.75" />}
        </span>
        <span className="min-w-0">
          <span className="flex items-center gap-1">
            <span className="min-w-0 truncate">{label}</span>
            <ChevronRight className={`size-3.5 flex-none transition-transform duration-100 ${open ? "rotate-90" : ""}`} />
          </span>
          {details.length > 1 && (
            <span className="block truncate font-mono text-small text-ink-faint">{details.join(" · ")}</span>
          )}
        </span>
      </button>
      {open && <div className="mt-1.5 ml-[7px] border-l border-line pl-[17px]">{children}</div>}
    </div>
  );
}

/**
 * Shows preformatted text that wraps, even within long words, and scrolls once it exceeds the
 * maximum height, so that long output doesn't stretch the transcript.
 */
function Block({ label, text }: { label?: string; text: string }) {
  return (
    <div className="min-w-0">
      {label && <p className="mb-1 text-small text-ink-faint">{label}</p>}
      <pre className="max-h-60 overflow-auto rounded-control bg-sunken p-2.5 text-small whitespace-pre-wrap [overflow-wrap:anywhere]">
        {text}
      </pre>
    </div>
  );
}

/**
 * For executeCode it shows the code and any text output. Other tools show only their input as
 * JSON, and an error is placed above either.
 */
function ToolCallDetail({ call: { toolName, input, output, error } }: { call: AgentToolCall }) {
  // The input is untyped, so String guards against a code value that isn't text, and a missing one
  // becomes an empty block.
  const code = toolName === "executeCode" ? String(input.code ?? "") : JSON.stringify(input, null, 2);
  return (
    <div className="grid min-w-0 gap-2">
      {error && <pre className="whitespace-pre-wrap text-bad [overflow-wrap:anywhere]">{error}</pre>}
      <Block label={toolName === "executeCode" ? "Code" : undefined} text={code} />
      {toolName === "executeCode" && typeof output === "string" && output && <Block label="Output" text={output} />}
    </div>
  );
}

function ObservationDetail({ entry: { actionLog } }: { entry: Observation }) {
  const { description, resourceTitle, resourceUrl } = actionLog;
  // The title becomes a link only if safeHttpUrl returns an address. Otherwise it is plain text,
  // so a URL that is refused never reaches href.
  const address = resourceUrl && safeHttpUrl(resourceUrl);
  return (
    <div className="grid gap-1">
      <p>{description.title}</p>
      {resourceTitle &&
        (address ? (
          <a href={address} target="_blank" rel="noopener noreferrer" className="underline underline-offset-3">
            {resourceTitle}
          </a>
        ) : (
          <p>{resourceTitle}</p>
        ))}
      {description.description && (
        <div className={markdownContent}>
          <MarkdownText text={description.description} />
        </div>
      )}
    </div>
  );
}

/**
 * Shows a finished group. With a single step, expanding the row leads straight to its detail; with
 * more, it opens a list in which each step is a row of its own. The outer row is named after each
 * of its steps, while the inner rows have no names.
 */
export function ToolCallGroupRow({ group, outputOf }: { group: ToolCallGroup; outputOf?: OutputOf }) {
  const { calls, observations } = group;
  const [call] = calls;
  const [observation] = observations;
  // Counts calls and observations together, so one call plus one observation already makes a list.
  const single = calls.length + observations.length === 1;
  return (
    <StepRow
      names={[...namesOf(calls), ...observations.map(({ sequence }) => `read-${sequence}`)]}
      Sign={group.icon}
      label={group.label}
      details={group.detailLines}
    >
      {single && call && <ToolCallDetail call={call} />}
      {single && observation && <ObservationDetail entry={observation} />}
      {!single && (
        <ul className="grid grid-cols-1 gap-1.5">
          {calls.map((item) => {
            // Described again for each call, because group.label sums up the whole group. Here a
            // failed call gets its own failure wording.
            const { verb, target } = describeAgentToolCall(item, outputOf);
            return (
              <li key={item.toolCallId}>
                <StepRow Sign={agentToolIcon(item.toolName, outputOf?.(item))} label={[verb, target].filter(Boolean).join(" ")}>
                  <ToolCallDetail call={item} />
                </StepRow>
              </li>
            );
          })}
          {observations.map((item) => (
            <li key={item.sequence}>
              <StepRow
                Sign={Search}
                label={`Read ${item.actionLog.description.title || item.actionLog.resourceTitle || "resource"}`}
              >
                <ObservationDetail entry={item} />
              </StepRow>
            </li>
          ))}
        </ul>
      )}
    </StepRow>
  );
}

/** Turns single line breaks into markdown hard breaks, except in code blocks. */
const keepLines = (text: string) =>
  text
    .split(/(```[\s\S]*?(?:```|$))/)
    .map((part, index) => (index % 2 ? part : part.replace(/([^\n])\n(?!\n)/g, "$1  \n")))
    .join("");

/**
 * Shows the agent's reasoning, both while it streams and once it is finished. keepLines also works
 * on half-streamed text: its pattern accepts a code fence that isn't closed yet, so the lines of
 * that code stay unchanged. The capturing group in split puts the code parts at the odd indexes.
 */
export function ThinkingRow({
  reasoning,
  streaming = false,
  seconds,
  defaultOpen,
}: {
  reasoning: string;
  streaming?: boolean;
  /**
   * Null or undefined means that the duration is unknown, and the label is then just "Thought".
   */
  seconds?: number | null;
  defaultOpen: boolean;
}) {
  // Starts with a space so that it can be appended directly: 0.4 gives " for <1s" and 2.6 gives "
  // for 3s". The loose comparison covers both null and undefined.
  const time = seconds == null ? "" : ` for ${seconds < 1 ? "<1" : Math.round(seconds)}s`;
  return (
    <StepRow Sign={Brain} label={streaming ? "Thinking" : `Thought${time}`} running={streaming} defaultOpen={defaultOpen}>
      <div className={markdownContent}>
        <MarkdownText text={keepLines(reasoning)} />
      </div>
    </StepRow>
  );
}

/** Row for the tool calls that are running now. */
export function RunningTools({ stream }: { stream: ChatStreamState }) {
  const { toolCalls } = stream;
  const [first] = toolCalls;
  // Without a running call there is no row, and the code below can rely on first.
  if (!first) return null;
  const { label, details } = streamingToolCallLabel(toolCalls);
  // Only calls with code or output have something to show when expanded. The others still count in
  // the label, and the row's icon comes from the first call.
  const told = toolCalls.filter(({ code, output }) => code || output);
  return (
    <StepRow
      names={namesOf(toolCalls)}
      Sign={agentToolIcon(first.toolName, first.outputFormat)}
      label={label}
      details={details}
      running
    >
      <div className="grid gap-2">
        {told.map(({ toolCallId, code, output }) => (
          <div key={toolCallId} className="grid gap-2">
            {code && <Block label="Code" text={code} />}
            {output && <Block label="Output" text={output} />}
          </div>
        ))}
      </div>
    </StepRow>
  );
}
