import { randomBytes } from "node:crypto";
import { mentionsToText } from "../../app/common/mention-text.ts";
import { aroundCommand } from "../../app/common/slash-command-text.ts";
import type { ChatAuthor, ChatShare, ChatSharing, SharedChat, SharedMessage } from "../../server-api/index.ts";
import type { Observers } from "../connections/observers.ts";
import { PublicError } from "../public-error.ts";
import type { ReserveStorage } from "../storage-quota.ts";
import type { Store } from "../store.ts";
import type { Workspaces } from "../workspaces/workspaces.ts";
import type { ChatContent } from "./entries.ts";

type Row = { token: string; workspace_id: string; shared: number; copy: string };
type Copy = Omit<SharedChat, "sharedAt">;

/** Maximum messages of a shared chat. */
const MAX_MESSAGES = 500;

type Collaborators = {
  store: Store;
  sharing: Pick<Workspaces["sharing"], "isPrivate" | "ownerOf">;
  observers: Pick<Observers, "sourcesOf">;
  reserve: ReserveStorage;
};

/**
 * Read-only copies of chats, each with a public link. A copy is stored, so later changes of the chat don't affect it. It is deleted when its
 * creator may no longer share the workspace.
 */
export function createSharedChats({ store, sharing: { isPrivate, ownerOf }, observers, reserve }: Collaborators) {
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
  /** The chat's link, and whether this person may create one. Data from connections may be published only by the workspace's owner. */
  function describe(by: string, workspaceId: string, chatId: number): ChatSharing {
    const row = store.get<Row>("select * from chat_copies where workspace_id = ? and chat_id = ?", workspaceId, chatId);
    const sources = observers.sourcesOf(workspaceId, chatId);
    return {
      link: row ? { token: row.token, sharedAt: new Date(row.shared) } : null,
      sources,
      mayShare: !sources.length || ownerOf(workspaceId) === by,
    };
  }
  return {
    describe,
    /** Copies the chat and returns the copy's link. A chat that is already shared keeps its copy and link. */
    share(by: string, workspaceId: string, chatId: number): ChatShare {
      if (isPrivate(workspaceId)) throw new PublicError("This workspace can’t be shared.");
      const { link, mayShare } = describe(by, workspaceId, chatId);
      if (link) return link;
      if (!mayShare) throw new PublicError("Only the workspace’s owner can share this chat, because it read from connections.");
      const [token, shared] = [randomBytes(24).toString("base64url"), Date.now()];
      const copy = JSON.stringify(copyOf(workspaceId, chatId));
      reserve(workspaceId, copy.length);
      store.insert("chat_copies", { token, workspace_id: workspaceId, chat_id: chatId, shared, copy, created_by: by });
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
