/*
 * Renders a task's commands as one scrolling log, each with a prompt line, its output and a
 * footer. useTaskActivity supplies the entries in order and the output pieces, which are looked up
 * by entry id. For each command the pieces go through outputBlocks, which cuts them at line ends,
 * then through readTerminalText, which splits each text into styled runs, and last through
 * textStyleProps, which turns a style into classes or an inline color. The texts must be read in
 * the order they were printed, because each one starts with the style that the one before it in
 * the same stream ended with.
 */
import { memo } from "react";
import type { CommandEntry, OutputPiece } from "../../../../bridge/records.ts";
import { AutoScrollArea } from "../../../chat/auto-scroll.tsx";
import { commandFooter } from "./activity-labels.ts";
import { outputBlocks } from "./output-blocks.ts";
import { readTerminalText, type TextStyle } from "./terminal-text.ts";
import { isCommand, useTaskActivity } from "./use-task-activity.ts";

export type AgentOutputViewProps = { sessionId: string; focusedId: string | null };

/** Read-only output of all commands of the agent. */
export function AgentOutputView({ sessionId, focusedId }: AgentOutputViewProps) {
  const { entries, output, available, ready } = useTaskActivity(sessionId);
  const commands = entries.filter(isCommand);

  // This check has to come before `ready`: without a bridge no state ever arrives, so `ready`
  // stays false and the view would remain blank instead of showing the message.
  if (!available) return <p className="p-4 text-ink-soft">Agent output is part of the Velmo desktop app.</p>;
  if (!ready) return null;
  if (!commands.length) {
    return (
      <p className="p-4 text-ink-soft">
        No commands yet. The commands Velmo runs for this task, local and on your servers, print here live. This view is
        read-only; your own shell is the other view.
      </p>
    );
  }
  return (
    <AutoScrollArea
      current={commands.some(({ id }) => id === focusedId) ? focusedId : null}
      className="h-full font-mono text-small"
      label="Agent output"
      role="log"
    >
      {commands.map((entry) => (
        <section
          key={entry.id}
          aria-current={entry.id === focusedId || undefined}
          className="border-b border-line px-4 py-3 aria-[current]:shadow-[inset_0_0_0_1px_var(--live)]"
        >
          <CommandOutput entry={entry} output={output[entry.id]} />
        </section>
      ))}
    </AutoScrollArea>
  );
}

/** Colors continue from block to block, separately for each stream. */
function styledBlocks(output: readonly OutputPiece[]) {
  // Holds the style at the end of the last text of each stream, and starts empty on each call, so
  // the whole output has to be passed in. If stderr turns red, then stdout prints and stderr goes
  // on, the later stderr text is still red and the stdout text is not.
  const styles: Partial<Record<OutputPiece["stream"], TextStyle>> = {};
  return outputBlocks(output).map(({ texts, lines }) => ({
    lines,
    texts: texts.map(({ stream, text }) => {
      const { runs, style } = readTerminalText(text, styles[stream]);
      styles[stream] = style;
      return { stream, runs };
    }),
  }));
}

/** The ANSI colors black, red, green, yellow, blue, magenta, cyan and white, as theme colors. */
const PALETTE = ["", "text-bad", "text-good", "text-warn", "text-link", "text-accent-text", "text-live", "text-ink"];
/**
 * A number picks a theme class and a string becomes an inline color. For example, color 1 with
 * bold gives "text-bad font-semibold", and color 0 gives no class, so the text inherits its color.
 */
function textStyleProps({ color, bold, faint, underlined }: TextStyle) {
  const named = typeof color === "number" ? PALETTE[color] : "";
  const className = [named, bold && "font-semibold text-ink", faint && "opacity-70", underlined && "underline"].filter(Boolean);
  // Bold text without a named color gets `text-ink`, which would compete with the color class.
  // With both present, the filter has removed neither, so the bold entry is at index 1 and can be
  // replaced there.
  if (named && bold) className[1] = "font-semibold";
  return { className: className.join(" ") || undefined, style: typeof color === "string" ? { color } : undefined };
}

/**
 * A new state from the hook renders the whole view again. The memo limits the costly parsing to
 * commands whose `entry` or `output` reference changed.
 */
const CommandOutput = memo(function CommandOutput({
  entry,
  output = [],
}: {
  entry: CommandEntry;
  output?: readonly OutputPiece[];
}) {
  // The 18 in the reserved block height has to match the line height of the `pre`: a block of 50
  // lines reserves 900px until the browser has measured it. A mismatch would make the scroll
  // length jump.
  return (
    <>
      <p className="font-medium wrap-anywhere whitespace-pre-wrap">
        <span className="text-ink-faint select-none">{entry.host ? `${entry.host} $ ` : "$ "}</span>
        {entry.command}
      </p>
      {output.length > 0 && (
        <pre className="mt-1 leading-[18px] wrap-anywhere whitespace-pre-wrap text-ink-soft">
          {styledBlocks(output).map(({ texts, lines }, at, { length }) => (
            <div
              key={at}
              // Skips the layout of blocks off screen. The last blocks are always laid out, because the view scrolls to the end.
              style={at < length - 2 ? { contentVisibility: "auto", containIntrinsicBlockSize: `auto ${lines * 18}px` } : {}}
            >
              {texts.map(({ stream, runs }, index) => (
                <span key={index} className={stream === "stderr" ? "text-warn" : undefined}>
                  {runs.map(({ text, style }, place) => (
                    <span key={place} {...textStyleProps(style)}>
                      {text}
                    </span>
                  ))}
                </span>
              ))}
            </div>
          ))}
        </pre>
      )}
      <footer className={`mt-1.5 font-sans ${entry.status === "failed" ? "text-bad" : "text-ink-faint"}`}>
        {commandFooter(entry)}
      </footer>
    </>
  );
});
