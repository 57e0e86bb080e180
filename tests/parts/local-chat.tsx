/** The chat of a local task, without the page around it. */
import { useState } from "react";
import { createRoot } from "react-dom/client";
import { CodeHighlightProvider } from "../../app/web/chat/markdown/code-highlight.tsx";
import { MarkdownMessage } from "../../app/web/chat/markdown/markdown-text.tsx";
import { getLocalBridge } from "../../app/web/engine/engine-client.ts";
import { startLocalTask } from "../../app/web/engine/start-local-task.ts";
import { buildTaskTimeline, type TimelineBlock } from "../../app/web/task/timeline.ts";
import { type LocalTaskHandle, useLocalTask } from "../../app/web/task/use-local-task.ts";
import { TerminalPane } from "../../app/web/terminal/terminal-pane.tsx";
import { localTerminalSource, type TerminalSource } from "../../app/web/terminal/terminal-source.ts";
import { UiProvider } from "../../app/web/ui/index.ts";

/** The functions for the test, as the global `part`. */
export type Part = {
  show: (view: View) => void;
  start: typeof startLocalTask;
  /** The open task with its controls. */
  task: LocalTaskHandle | null;
};
type View = { task?: string; text?: string; terminal?: { folder: string; id: string } };

/**
 * `show` does nothing until Shown has rendered, and `task` is null until a Chat has rendered. A
 * test must wait for the first render before it calls `show`.
 */
const part: Part = { show: () => {}, start: startLocalTask, task: null };
Object.assign(globalThis, { part });

function Shown() {
  const [view, setView] = useState<View & { source?: TerminalSource }>({});
  // Each call replaces the whole view: show({ text: "Hi" }) after show({ task: "a" }) removes the
  // chat. The terminal source is created here and kept in the state, so that a new render doesn't
  // create another one.
  part.show = ({ terminal, ...rest }) =>
    setView({
      ...rest,
      ...(terminal && { source: localTerminalSource(getLocalBridge()!.terminal, terminal.folder, terminal.id) }),
    });
  return (
    <main className="ui-scroll h-full p-8">
      {view.task && <Chat key={view.task} id={view.task} />}
      {view.text !== undefined && <MarkdownMessage text={view.text} />}
      {view.source && (
        <div style={{ height: 400 }}>
          <TerminalPane source={view.source} connecting="Starting the shell…" />
        </div>
      )}
    </main>
  );
}

/**
 * Shown uses the task's id as the key, so another task mounts a new Chat instead of reusing the
 * state of the previous one.
 */
function Chat({ id }: { id: string }) {
  const task = useLocalTask(id);
  // Assigned on each render, so the test reads the handle of the latest render rather than a stale
  // one.
  part.task = task;
  const { phase, chat } = task;
  // Any phase other than "loading" and "ready" must carry a message, which is shown in place of
  // the chat.
  if (phase.kind !== "ready") return <p role="status">{phase.kind === "loading" ? "Loading" : phase.message}</p>;
  // The status and the error are data attributes, so a test can read them from the page. A missing
  // error becomes an empty string. The timeline is also told whether the chat is idle.
  return (
    <section aria-label="Chat" data-status={chat.status} data-error={chat.error ?? ""}>
      {buildTaskTimeline(chat.messages, chat.status === "idle").map(({ key, blocks }) => (
        <div key={key}>
          {blocks.map((block) => (
            <Block key={block.id} block={block} />
          ))}
        </div>
      ))}
    </section>
  );
}

function Block({ block }: { block: TimelineBlock }) {
  switch (block.kind) {
    case "text":
      return <MarkdownMessage text={block.text} look="task" />;
    case "tools":
      return <p data-kind="tools">{block.summary}</p>;
    case "user":
      return <p data-kind="user">{block.text}</p>;
    case "error":
      return <p role="alert">{block.message}</p>;
    // Block kinds without a case above render nothing, so a test can't find them on the page.
    default:
      return null;
  }
}

const place = document.createElement("div");
place.style.cssText = "position: fixed; inset: 0; z-index: 500; background: var(--ground)";
document.body.append(place);
createRoot(place).render(
  <UiProvider>
    <CodeHighlightProvider>
      <Shown />
    </CodeHighlightProvider>
  </UiProvider>,
);
