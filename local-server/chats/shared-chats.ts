import { mentionsToText } from "../../app/common/mention-text.ts";
import { aroundCommand } from "../../app/common/slash-command-text.ts";
import type { ChatAuthor, SharedChat, SharedMessage } from "../../server-api/index.ts";
import type { Store } from "../store.ts";
import type { ChatContent } from "./chats.ts";

type Row = { workspace_id: string; chat_id: number; title: string; shared: number };

/** Maximum messages of a shared chat. */
const MAX_MESSAGES = 500;

/** Chats shared by a public link, as they were at the time of sharing. */
export function createSharedChats(store: Store) {
  store.define(`create table if not exists shared_chats (
    token text primary key,
    workspace_id text not null,
    chat_id integer not null,
    shared integer not null,
    title text not null default '',
    foreign key (workspace_id, chat_id) references chats(workspace_id, id) on delete cascade
  )`);
  store.addColumn("shared_chats", "title", "text not null default ''");
  return {
    read(token: unknown): SharedChat | null {
      const row = store.get<Row>("select * from shared_chats where token = ?", String(token));
      if (!row) return null;
      const said = store.all<{ author: string; body: string }>(
        `select author, body from messages where workspace_id = ? and chat_id = ? and time <= ?
         and json_extract(body, '$.type') in ('message', 'slashCommand')
         and json_extract(body, '$.generatedBySlashCommandSequence') is null
         order by sequence desc limit ?`,
        row.workspace_id,
        row.chat_id,
        row.shared,
        MAX_MESSAGES + 1,
      );
      return {
        title: row.title,
        sharedAt: new Date(row.shared),
        truncated: said.length > MAX_MESSAGES,
        messages: said
          .slice(0, MAX_MESSAGES)
          .reverse()
          .map(({ author, body }) => copyOf(JSON.parse(author), JSON.parse(body)))
          .filter(({ text, attachmentsLeftOut }) => text || attachmentsLeftOut),
      };
    },
  };
}

function copyOf({ type: from }: ChatAuthor, content: ChatContent): SharedMessage {
  const attachmentsLeftOut = content.files?.length ?? 0;
  if (content.type === "slashCommand") {
    const { before, after } = aroundCommand(content.request);
    return { from, text: `${before}/${content.skillName}${after}`, attachmentsLeftOut };
  }
  const { message = "", capsules } = content as Partial<Extract<ChatContent, { type: "message" }>>;
  return { from, text: mentionsToText(message, capsules), attachmentsLeftOut };
}
