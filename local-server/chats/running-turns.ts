import type { RpcStub } from "capnweb";
import type { ChatAuthor, ChatListener, ChatStreamEvent } from "../../server-api/index.ts";
import { releaseCall } from "../listeners.ts";
import type { Store } from "../store.ts";
import { Turn } from "./turn.ts";

/** Interval in ms for saving the partial text of a running answer. */
const SAVE_INTERVAL_MS = 1_000;

/** The running turns of agents. `tell` calls the subscribed pages of a workspace, and `tellOf` sends them a chat's metadata. */
export function createRunningTurns(
  store: Store,
  tell: (workspaceId: string, each: (listener: RpcStub<ChatListener>) => void) => void,
  tellOf: (workspaceId: string, chatId: number) => void,
) {
  const turns = new Map<string, Turn>();
  /** Saves the agent's partial text, so that it survives a crash of the server. */
  const savePartialText = (workspaceId: string, chatId: number, said: string) =>
    store.run("update running_turns set said = ? where workspace_id = ? and chat_id = ?", said, workspaceId, chatId);
  const turnKey = (workspaceId: string, chatId: number | "") => `${workspaceId}/${chatId}`;

  const methods = {
    isAtWork: (workspaceId: string) => [...turns.keys()].some((key) => key.startsWith(turnKey(workspaceId, ""))),
    /** Starts an agent's turn. Pages get its events until `endTurn`. */
    beginTurn(workspaceId: string, chatId: number, author: ChatAuthor) {
      turns.set(turnKey(workspaceId, chatId), new Turn(author.id));
      store.replace("running_turns", { workspace_id: workspaceId, chat_id: chatId, author: JSON.stringify(author) });
      tellOf(workspaceId, chatId);
    },
    stream(workspaceId: string, chatId: number, event: ChatStreamEvent) {
      const turn = turns.get(turnKey(workspaceId, chatId));
      if (!turn) return;
      turn.add(event);
      tell(workspaceId, (listener) => releaseCall(listener.stream(chatId, event)));
      if (event.type !== "textDelta" || turn.isKeeping) return;
      turn.isKeeping = true;
      setTimeout(() => {
        turn.isKeeping = false;
        if (turns.get(turnKey(workspaceId, chatId)) === turn) savePartialText(workspaceId, chatId, turn.said());
      }, SAVE_INTERVAL_MS).unref();
    },
    verified: (workspaceId: string, chatId: number, requestId: string) =>
      turns.get(turnKey(workspaceId, chatId))?.verified(requestId),
    endTurn(workspaceId: string, chatId: number, tokens: number, cost: number | undefined) {
      turns.delete(turnKey(workspaceId, chatId));
      store.run("delete from running_turns where workspace_id = ? and chat_id = ?", workspaceId, chatId);
      const changed = store.run(
        "update chats set tokens = tokens + ?1, cost = coalesce(cost + ?2, cost, ?2) where workspace_id = ?3 and id = ?4",
        tokens,
        cost ?? null,
        workspaceId,
        chatId,
      );
      // The workspace may have been deleted in the meantime.
      if (changed) tellOf(workspaceId, chatId);
    },
  };
  return { turns, turnKey, savePartialText, methods };
}
