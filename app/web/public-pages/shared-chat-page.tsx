/*
 * Shows one shared conversation, found by the token in the address, to people who may have no
 * account. SharedChatPage runs the query and picks between the chat, an explanation, an error and
 * a spinner; Chat lays out the heading and the list, and Words draws a single message. While the
 * page is mounted it also changes the document's robots tag, and it puts the old state back when
 * it goes.
 */
import { Link, useParams } from "@tanstack/react-router";
import { type ReactNode, useEffect } from "react";
import type { SharedChat, SharedMessage } from "../../../server-api/index.ts";
import { personTextRange } from "../../common/kind-instructions.ts";
import { CodeHighlightProvider } from "../chat/markdown/code-highlight.tsx";
import { MarkdownMessage } from "../chat/markdown/markdown-text.tsx";
import { longDate } from "../foundation/dates.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { useSiteName } from "../foundation/server-config.tsx";
import { ConnectionLostPill, useConnectionLost, useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { RootStub } from "../foundation/session/rpc-session.ts";
import { Button, Notice, Paperclip, Spinner } from "../ui/index.ts";
import { PublicHeader } from "./public-header.tsx";

/**
 * Null is a real answer here, meaning that there is no chat to show for the token. The page tells
 * it apart from undefined, which stands for no answer yet.
 */
const sharedChat = defineQuery((root: RootStub, token: string): PromiseLike<SharedChat | null> => root.getSharedChat(token), {
  what: "a shared chat",
  freshFor: 0,
  everybodys: true,
});

/** The page of `/share/$token`: a read-only chat for everyone with the link. */
export function SharedChatPage() {
  const { token } = useParams({ from: "/share/$token" });
  // The value has three states, and the order of the checks below matters. A chat that is present
  // wins even if failed is set as well, null gives the “isn't available” text, and undefined leads
  // to the error or, without a failure, to the spinner. Testing just for a falsy value would show
  // a missing chat while loading.
  const { value: chat, failed } = useQuery(sharedChat, useRpcStub(), token);
  const siteName = useSiteName();
  const connectionLost = useConnectionLost();
  // Uses || and not ??, so an empty title falls back to “Shared chat” just as a chat that hasn't
  // loaded does. The heading in Chat follows the same rule.
  useDocumentTitle(chat?.title || "Shared chat");
  useHiddenFromSearch();
  return (
    <div className="flex h-full flex-col overflow-y-auto">
      {connectionLost && <ConnectionLostPill />}
      <PublicHeader plain>
        <Button variant="primary" asChild>
          <Link to="/">Try {siteName}</Link>
        </Button>
      </PublicHeader>
      <div className="mx-auto w-full max-w-204 flex-1 px-6 pt-12 pb-24 sm:pt-16">
        {chat ? (
          <CodeHighlightProvider>
            <Chat chat={chat} />
          </CodeHighlightProvider>
        ) : chat === null ? (
          <Nothing title="This shared chat isn’t available">
            The link may have been turned off, or it isn’t complete. Ask the person who shared it for a new link.
          </Nothing>
        ) : failed ? (
          <Nothing title="Couldn’t load this chat">Check your connection and refresh the page.</Nothing>
        ) : (
          <div role="status" aria-label="Loading" className="grid h-full place-items-center">
            <Spinner className="size-7" />
          </div>
        )}
      </div>
    </div>
  );
}

/** Sets `noindex` for search engines while the page is mounted. */
function useHiddenFromSearch() {
  useEffect(() => {
    const present = document.querySelector<HTMLMetaElement>('meta[name="robots"]');
    // An existing tag is reused, so the document doesn't end up with two robots tags that
    // contradict each other.
    const robots = present ?? document.createElement("meta");
    // Has to be read before the content is overwritten below, or the cleanup would restore
    // “noindex” for the pages visited next.
    const before = robots.content;
    robots.name = "robots";
    robots.content = "noindex, nofollow";
    if (!present) document.head.append(robots);
    return () => {
      // Undoes exactly what was done: a tag that held “index” gets “index” back, and a tag created
      // here is taken out again.
      if (present) present.content = before;
      else robots.remove();
    };
  }, []);
}

const TITLE = "font-serif text-[34px] font-normal leading-[1.1] tracking-[-0.02em] text-balance sm:text-[44px]";

const Nothing = ({ title, children }: { title: string; children: ReactNode }) => (
  <>
    <h1 className={TITLE}>{title}</h1>
    <p className="mt-5 max-w-130 text-read text-ink-soft">{children}</p>
  </>
);

/**
 * Messages from the user are aligned to the right, and others keep the full width of the column.
 * The notice about left-out messages depends on the truncated flag alone; nothing is counted or
 * cut here.
 */
function Chat({ chat: { title, sharedAt, truncated, messages } }: { chat: SharedChat }) {
  const siteName = useSiteName();
  return (
    <article>
      <h1 className={TITLE}>{title || "Shared chat"}</h1>
      <p className="mt-5 border-b border-line pb-10 text-ink-soft">
        Shared on {longDate(sharedAt)}. A read-only copy of a conversation with {siteName}; later messages aren’t included.
      </p>
      {truncated && (
        <Notice className="mt-6">This chat was too long to share whole, so its earliest messages are left out.</Notice>
      )}
      <ol className="mt-10 grid grid-cols-[minmax(0,1fr)] gap-6">
        {messages.map((message, index) => (
          // The shared copy never changes, so the index is a stable key.
          <li
            key={index}
            className={`grid grid-cols-[minmax(0,1fr)] gap-2 ${message.from === "user" ? "mt-4 justify-items-end first:mt-0" : ""}`}
          >
            <Words message={message} />
          </li>
        ))}
      </ol>
    </article>
  );
}

/**
 * The count of attachments may be absent and is then taken as 0, which hides its line. A message
 * with no text but 2 attachments shows just “2 attachments not shared”; with 1 the singular is
 * used. The user's words stay plain text with their line breaks, cut to the start and end that
 * personTextRange returns, while text from anyone else is rendered as Markdown.
 */
function Words({ message: { from, text, attachmentsLeftOut = 0 } }: { message: SharedMessage }) {
  return (
    <>
      {text && from === "user" && (
        <p className="max-w-[85%] rounded-2xl rounded-br-[4px] bg-tint px-4 py-3 text-read wrap-anywhere whitespace-pre-wrap">
          {text.slice(...personTextRange(text))}
        </p>
      )}
      {text && from !== "user" && <MarkdownMessage text={text} />}
      {attachmentsLeftOut > 0 && (
        <p className="flex items-center gap-1.5 text-small text-ink-soft">
          <Paperclip className="size-3.5" />
          {attachmentsLeftOut === 1 ? "1 attachment" : `${attachmentsLeftOut} attachments`} not shared
        </p>
      )}
    </>
  );
}
