import type { EventProperties } from "../bridge/engine-events.ts";
import { namedFolder } from "../bridge/named-folder.ts";
import { sameFolder } from "../common/folders.ts";
import { isRecord } from "../common/is-record.ts";
import { type EngineClient, sessionRoute } from "../engine/client.ts";
import type { EngineFeed } from "../engine/events/feed.ts";

/** What the engine asks before the agent may run a project in the Preview. */
const RUN_PERMISSION = "velmo_preview_run";

type Collaborators = {
  engine: Pick<EngineClient, "call">;
  feed: Pick<EngineFeed, "on" | "turns">;
  /** Whether running the folder's project needs no question, by the commands that it has now. */
  isAllowed: (dir: string) => boolean;
};

/**
 * Lets the agent run a project where the person has decided that for good, whichever task is on screen. Whatever is left is
 * asked in the task's chat.
 */
export function answerAllowedRuns({ engine, feed, isAllowed }: Collaborators) {
  /** The folder whose project the call is about; null when that can't be told. */
  async function folderOf({ sessionID, tool }: EventProperties<"permission.asked">): Promise<string | null> {
    const dir = feed.turns.folders.folderOf(sessionID);
    if (!dir || !tool) return null;
    const message = await engine.call("GET", `${sessionRoute(sessionID)}/message/${tool.messageID}`, { dir });
    const parts: unknown[] = isRecord(message) && Array.isArray(message.parts) ? message.parts : [];
    const call = parts.find((part) => isRecord(part) && part.callID === tool.callID) as
      | { state?: { input?: unknown } }
      | undefined;
    if (!isRecord(call?.state?.input)) return null;
    const named = namedFolder(call.state.input);
    return named === null || (named !== undefined && sameFolder(named, dir)) ? dir : null;
  }

  feed.on("event", async ({ type, properties }) => {
    if (type !== "permission.asked" || properties.permission !== RUN_PERMISSION) return;
    try {
      const dir = await folderOf(properties);
      if (dir && isAllowed(dir))
        await engine.call("POST", `/permission/${properties.id}/reply`, { dir, body: { reply: "once" } });
    } catch (error) {
      console.warn("[velmo] an allowed run could not go on by itself:", (error as Error).message);
    }
  });
}
