/*
 * Follows one chat and renders its messages, the answer being written and a status line.
 * `followChat` delivers whole snapshots, errors and streamed code; snapshots go into state and
 * their reports to the parent, while code goes straight to the parent. Each snapshot also drives
 * `useFollowEnd`, which scrolls down if the end was in view. `Entry` then picks the form of each
 * message, and `Said` draws what the person wrote, with any attachments.
 */
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { ChatAttachment, ChatMessage, OutputKind } from "../../../server-api/index.ts";
import { MarkdownMessage, MarkdownText, markdownContent } from "../chat/markdown/markdown-text.tsx";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { EmptyState, FileText, Notice, Spinner, TriangleAlert } from "../ui/index.ts";
import type { ChatReports } from "./chat-reports.ts";
import type { ConsoleLogs } from "./console-logs.ts";
import { type FollowedChat, followChat } from "./follow-chat.ts";

export type ChatColumnProps = {
  overseer: WorkspaceStub;
  /** Null shows the list of chats. */
  chatId: number | null;
  /** A message to begin at. */
  focusSequence: number | null;
  /** An app stands at its right. */
  beside: boolean;
  /** What the apps logged, to send along. */
  logs: ConsoleLogs;
  onReport: (reports: ChatReports) => void;
  onNavigate: (chatId: number | null, options?: { replace?: boolean }) => void;
  onOpenApp: (appId: number) => void;
  /** An app that isn't on screen is about to be tried out. */
  onCheckApp: (appId: number) => void;
  /** All the code that a running call of the agent has so far; null when it is over. */
  onStreamingCode: (code: string | null) => void;
  /** A call may have changed what an app shows. */
  onPreviewStale: () => void;
  outputOf: (appId: number) => OutputKind | undefined;
};

/** The workspace's chat, for now one to read: what was asked, and the answer as it comes. */
export function ChatColumn({ overseer, chatId: shown, beside, ...on }: ChatColumnProps) {
  const chatId = shown ?? 0;
  const [chat, setChat] = useState<FollowedChat | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  // Holds the callbacks of the latest render. The subscription below reads them through this ref,
  // so new function identities from the parent don't end it and open the chat again.
  const latest = useRef(on);
  latest.current = on;
  useEffect(
    () =>
      followChat(overseer, chatId, {
        show(next) {
          // A snapshot proves that the chat can be read, so an earlier failure gives way to it.
          setFailure(null);
          setChat(next);
          latest.current.onReport(next.reports);
        },
        fail(error) {
          console.error("Failed to open the chat:", error);
          // A new connection opens it again.
          if (!isConnectionError(error)) setFailure(friendlyErrorMessage(error, "This chat could not be opened."));
        },
        code(code) {
          latest.current.onStreamingCode(code);
          // Null marks the end of a call. Only then can its effect on an app be complete, so the
          // preview isn't reported stale for each piece of code.
          if (code === null) latest.current.onPreviewStale();
        },
      }),
    [overseer, chatId],
  );

  const end = useRef<HTMLDivElement>(null);
  useFollowEnd(end, chat);
  // Stays below all hooks, because React needs the same hooks to run in each render.
  if (failure) return <EmptyState className="h-full" icon={<TriangleAlert />} title={failure} />;
  return (
    <section aria-label="Chat" className="flex h-full flex-col">
      <header className="flex h-12 flex-none items-center px-5">
        <h2 className={`mx-auto w-full truncate font-medium ${beside ? "" : "max-w-3xl"}`}>{chat?.title}</h2>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-5">
        <div className="mx-auto grid max-w-3xl gap-5 py-6">
          {chat?.messages.map((message) => (
            <Entry key={message.sequence} message={message} />
          ))}
          {chat?.writing && <MarkdownMessage text={chat.writing} />}
          {(!chat || chat.reports.agentActive) && (
            <p role="status" className="flex items-center gap-2 text-ink-soft">
              <Spinner />
              {chat ? "Velmo is answering" : "Opening the chat"}
            </p>
          )}
          <div ref={end} />
        </div>
      </div>
      <div className="px-5 pb-3">
        <Notice className="mx-auto max-w-3xl" title="This chat can only be read for now">
          Writing back isn’t available yet. It arrives with the next Velmo update.
        </Notice>
      </div>
    </section>
  );
}

/** Keeps the newest words in sight, unless the person has scrolled up to read. */
function useFollowEnd(end: React.RefObject<HTMLDivElement | null>, shown: unknown) {
  // Starts as true so that the first snapshot scrolls to the newest message.
  const atEnd = useRef(true);
  useEffect(() => {
    const element = end.current;
    if (!element) return;
    // Watches the empty marker after the last message: while it is visible, the reader counts as
    // being at the end.
    const watcher = new IntersectionObserver(([entry]) => {
      atEnd.current = entry?.isIntersecting ?? true;
    });
    watcher.observe(element);
    return () => watcher.disconnect();
  }, [end]);
  // Runs before the browser paints and before the observer reports the marker pushed down by the
  // new content. `atEnd` therefore still tells where the reader was before this update.
  useLayoutEffect(() => {
    if (shown && atEnd.current) end.current?.scrollIntoView({ block: "end" });
  }, [end, shown]);
}

function Entry({ message }: { message: ChatMessage }) {
  if (message.type === "error") return <Notice tone="bad">{message.message}</Notice>;
  // The trim removes the space left by empty arguments: skill `plan` with no arguments gives
  // "/plan", with "two days" it gives "/plan two days".
  if (message.type === "slashCommand") return <Said text={`/${message.skillName} ${message.request.args}`.trim()} />;
  // Other kinds of entries aren't shown. After this line the type is narrowed, so author and
  // attachments can be read.
  if (message.type !== "message") return null;
  // Written for the agent by the command above it.
  if (message.generatedBySlashCommandSequence !== undefined) return null;
  if (message.author.type === "agent") return <MarkdownMessage text={message.message} />;
  return <Said text={message.message} {...message} />;
}

type SaidProps = { text: string } & Partial<
  Pick<Extract<ChatMessage, { type: "message" }>, "capsules" | "formats" | "attachments">
>;
/**
 * Either part may be missing: without text there is no bubble, and without attachments no list. A
 * slash command passes text alone.
 */
function Said({ text, capsules, formats, attachments = [] }: SaidProps) {
  return (
    <div className="grid max-w-[84%] justify-items-end gap-2 justify-self-end">
      {attachments.length > 0 && (
        <ul className="flex flex-wrap justify-end gap-2">
          {attachments.map((file) => (
            <li key={file.id}>
              <AttachedFile file={file} />
            </li>
          ))}
        </ul>
      )}
      {text && (
        <div className={`${markdownContent} rounded-2xl rounded-br-[4px] bg-tint px-[15px] py-[11px]`}>
          <MarkdownText text={text} capsules={capsules} formats={formats} breaks />
        </div>
      )}
    </div>
  );
}

function AttachedFile({ file: { name, mimeType, content } }: { file: ChatAttachment }) {
  // Images with loaded content get an object URL. It is memoized because each call would create
  // another URL, and a new snapshot of the chat would make the picture load again. Other files,
  // and images without content, show their name.
  const picture = useMemo(
    () =>
      content && mimeType.startsWith("image/") ? URL.createObjectURL(new Blob([content as BlobPart], { type: mimeType })) : null,
    [content, mimeType],
  );
  // The browser keeps the blob alive until its URL is revoked, so this happens when the picture
  // changes or the entry unmounts.
  useEffect(() => () => void (picture && URL.revokeObjectURL(picture)), [picture]);
  if (picture)
    return <img src={picture} alt={name} className="max-h-60 max-w-full rounded-card border border-line object-contain" />;
  return (
    <span className="flex max-w-full min-w-0 items-center gap-1.5 rounded-control border border-line px-2 py-1 text-small">
      <FileText className="size-3.5 text-ink-soft" />
      <span className="truncate">{name}</span>
    </span>
  );
}
