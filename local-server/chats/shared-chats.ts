import { randomBytes } from "node:crypto";
import { mentionsToText } from "../../app/common/mention-text.ts";
import { aroundCommand } from "../../app/common/slash-command-text.ts";
import type { ChatAuthor, ChatShare, SharedChat, SharedMessage } from "../../server-api/index.ts";
import { PublicError } from "../public-error.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { ChatContent } from "./chats.ts";

type Row = { token: string; workspace_id: string; shared: number; copy: string };
type Copy = Omit<SharedChat, "sharedAt">;

/** Maximum messages of a shared chat. */
const MAX_MESSAGES = 500;

/** Read-only copies of chats, each with a public link. A copy is stored, so later changes of the chat don't affect it. */
export function createSharedChats(store: Store, { isPrivate }: Pick<Workspaces["sharing"], "isPrivate">) {
  store.define(`create table if not exists chat_copies (
    token text primary key,
    workspace_id text not null,
    chat_id integer not null,
    shared integer not null,
    copy text not null,
    unique (workspace_id, chat_id),
    foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
  )`);

  function copyOf(workspaceId: string, chatId: number): Copy {
    const { title } = store.get<{ title: string }>(
      "select title from chats where workspace_id = ? and id = ?",
      workspaceId,
      chatId,
    )!;
    const said = store.all<{ author: string; body: string }>(
      `select author, body from messages where workspace_id = ? and chat_id = ?
       and json_extract(body, '$.type') in ('message', 'slashCommand')
       and json_extract(body, '$.generatedBySlashCommandSequence') is null
       order by sequence desc limit ?`,
      workspaceId,
      chatId,
      MAX_MESSAGES + 1,
    );
    return {
      title,
      truncated: said.length > MAX_MESSAGES,
      messages: said
        .slice(0, MAX_MESSAGES)
        .reverse()
        .map(({ author, body }) => messageCopy(JSON.parse(author), JSON.parse(body)))
        .filter(({ text, attachmentsLeftOut }) => text || attachmentsLeftOut),
    };
  }
  function linkOf(workspaceId: string, chatId: number): ChatShare | null {
    const row = store.get<Row>("select * from chat_copies where workspace_id = ? and chat_id = ?", workspaceId, chatId);
    return row ? { token: row.token, sharedAt: new Date(row.shared) } : null;
  }
  return {
    linkOf,
    /** Copies the chat and returns the copy's link. A chat that is already shared keeps its copy and link. */
    share(workspaceId: string, chatId: number): ChatShare {
      if (isPrivate(workspaceId)) throw new PublicError("This workspace can’t be shared.");
      const known = linkOf(workspaceId, chatId);
      if (known) return known;
      const [token, shared] = [randomBytes(24).toString("base64url"), Date.now()];
      const copy = JSON.stringify(copyOf(workspaceId, chatId));
      store.insert("chat_copies", { token, workspace_id: workspaceId, chat_id: chatId, shared, copy });
      return { token, sharedAt: new Date(shared) };
    },
    /** Deletes the copy, so that its link no longer works. */
    stop: (workspaceId: string, chatId: number) =>
      void store.run("delete from chat_copies where workspace_id = ? and chat_id = ?", workspaceId, chatId),
    read(token: unknown): SharedChat | null {
      const row = store.get<Row>("select * from chat_copies where token = ?", String(token));
      if (!row || isPrivate(row.workspace_id)) return null;
      return { ...(JSON.parse(row.copy) as Copy), sharedAt: new Date(row.shared) };
    },
  };
}

function messageCopy({ type: from }: ChatAuthor, content: ChatContent): SharedMessage {
  const attachmentsLeftOut = content.files?.length ?? 0;
  if (content.type === "slashCommand") {
    const { before, after } = aroundCommand(content.request);
    return { from, text: `${before}/${content.skillName}${after}`, attachmentsLeftOut };
  }
  const { message = "", capsules } = content as Partial<Extract<ChatContent, { type: "message" }>>;
  return { from, text: mentionsToText(message, capsules), attachmentsLeftOut };
}
