/*
 * Shows one chat for reading. The page component takes workspace and chat from the URL and mounts
 * a PlainChat for that pair, whose effect opens the workspace and follows the chat; each update
 * replaces the whole chat state. Entry then picks a rendering by message type, Said draws what the
 * person wrote along with its attachments, and useFollowEnd scrolls to the end after an update.
 */
import { useParams, useSearch } from "@tanstack/react-router";
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import type { ChatAttachment, ChatMessage } from "../../../server-api/index.ts";
import { MarkdownMessage, MarkdownText, markdownContent } from "../chat/markdown/markdown-text.tsx";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { friendlyErrorMessage, isConnectionError } from "../foundation/errors.ts";
import { openWorkspace } from "../foundation/open-workspace.ts";
import { useAuthenticatedApi } from "../foundation/session-context.tsx";
import { EmptyState, FileText, Notice, Spinner, TriangleAlert } from "../ui/index.ts";
import { type FollowedChat, followChat } from "./follow-chat.ts";

/** A cloud workspace, for now as one chat to read: what was asked, and the answer as it comes. */
export function PlainChatPage() {
  const { id } = useParams({ from: "/workspace/$id" });
  const { chat = 0 } = useSearch({ from: "/workspace/$id" });
  // The key gives each pair of workspace and chat its own component, so messages or a failure of
  // the previous chat are not shown while the next one opens.
  return <PlainChat key={`${id}/${chat}`} workspaceId={id} chatId={chat} />;
}

function PlainChat({ workspaceId, chatId }: { workspaceId: string; chatId: number }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const [chat, setChat] = useState<FollowedChat | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  useDocumentTitle(chat?.title || "Workspace");
  useEffect(() => {
    const workspace = openWorkspace(authenticatedApi, workspaceId);
    const unfollow = followChat(
      workspace,
      chatId,
      (next) => {
        // A failure hides the whole chat, so an update that arrives after one has to clear it to
        // bring the messages back.
        setFailure(null);
        setChat(next);
      },
      (error) => {
        console.error("Failed to open the chat:", error);
        // A new connection opens it again.
        if (!isConnectionError(error)) setFailure(friendlyErrorMessage(error, "This chat could not be opened."));
      },
    );
    // The chat is unfollowed before the workspace it was opened on is disposed.
    return () => {
      unfollow();
      workspace[Symbol.dispose]();
    };
  }, [authenticatedApi, workspaceId, chatId]);

  const end = useRef<HTMLDivElement>(null);
  useFollowEnd(end, chat);
  if (failure) return <EmptyState className="h-full" icon={<TriangleAlert />} title={failure} />;
  return (
    <div className="flex h-full flex-col">
      <header
        className="window-drag flex h-12 flex-none items-center border-b border-line pr-6"
        style={{ paddingLeft: "calc(24px + var(--studio-header-inset, 0px))" }}
      >
        <h1 className="truncate font-semibold">{chat?.title}</h1>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-6">
        <div className="mx-auto grid max-w-[720px] gap-5 py-6">
          {chat?.messages.map((message) => (
            <Entry key={message.sequence} message={message} />
          ))}
          {chat?.writing && <MarkdownMessage text={chat.writing} />}
          {(!chat || chat.working) && (
            <p role="status" className="flex items-center gap-2 text-ink-soft">
              <Spinner />
              {chat ? "Velmo is answering" : "Opening the chat"}
            </p>
          )}
          <div ref={end} />
        </div>
      </div>
      <div className="px-6 pb-6">
        <Notice className="mx-auto max-w-[720px]" title="This chat can only be read for now">
          Writing back, and the files and apps of a cloud workspace, aren’t available yet. They arrive with the next Velmo update.
        </Notice>
      </div>
    </div>
  );
}

/** Keeps the newest words in sight, unless the person has scrolled up to read. */
function useFollowEnd(end: React.RefObject<HTMLDivElement | null>, shown: unknown) {
  // Starts as true, so the chat opens at its end even before the observer has reported.
  const atEnd = useRef(true);
  useEffect(() => {
    const element = end.current;
    if (!element) return;
    // Watches the empty element after the last message. The observer reports later than the layout
    // effect below runs, so when new text pushes that element out of sight, the effect still finds
    // the old value and scrolls. Only scrolling up by the person leaves false behind for the next
    // update.
    const watcher = new IntersectionObserver(([entry]) => {
      atEnd.current = entry?.isIntersecting ?? true;
    });
    watcher.observe(element);
    return () => watcher.disconnect();
  }, [end]);
  // Runs before the browser paints, so new text doesn't appear at the old scroll position first.
  useLayoutEffect(() => {
    if (shown && atEnd.current) end.current?.scrollIntoView({ block: "end" });
  }, [end, shown]);
}

/**
 * Message types without a case here show nothing.
 */
function Entry({ message }: { message: ChatMessage }) {
  if (message.type === "error") return <Notice tone="bad">{message.message}</Notice>;
  // Trimming removes the space that empty arguments leave: a skill "plan" without arguments reads
  // "/plan".
  if (message.type === "slashCommand") return <Said text={`/${message.skillName} ${message.request.args}`.trim()} />;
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
 * Empty text draws no bubble, so a message that has only attachments shows just those.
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

/**
 * Draws an image as a picture if its content is present. Other files, and images without content,
 * become a label with the file name.
 */
function AttachedFile({ file: { name, mimeType, content } }: { file: ChatAttachment }) {
  // Each call of createObjectURL keeps its blob in memory until the URL is revoked, so the URL is
  // made once per content and type, not on each render.
  const picture = useMemo(
    () =>
      content && mimeType.startsWith("image/") ? URL.createObjectURL(new Blob([content as BlobPart], { type: mimeType })) : null,
    [content, mimeType],
  );
  // Frees the blob when the picture changes or the component goes.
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
