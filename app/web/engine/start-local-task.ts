import { callLocalEngine, ensureLocalEngine, LocalEngineError, promptParts, requireLocalBridge } from "./engine-client.ts";
import type { EngineSession, LocalMessagePart } from "./engine-records.ts";
import { messageLengthError } from "./message-length.ts";
import { rememberLocalTask } from "./task-list.ts";

/**
 * Starts a task in a folder that the person chose, and returns its id. Rejects with a message for the person. `onSend` runs just before the
 * text is sent.
 */
export async function startLocalTask(
  directory: string,
  text: string,
  attachments: readonly LocalMessagePart[] = [],
  onSend: () => void = () => {},
): Promise<string> {
  const bridge = requireLocalBridge();
  const tooLong = messageLengthError(text, attachments);
  if (tooLong) throw new LocalEngineError(tooLong);
  await ensureLocalEngine(bridge);
  const { id, title } = (await callLocalEngine(bridge, "POST", "/session", { directory }, {})) as EngineSession;
  const parts = promptParts(text, attachments);
  const sent = callLocalEngine(bridge, "POST", `/session/${id}/prompt_async`, { directory }, { parts });
  onSend();
  await sent;
  rememberLocalTask({ id, directory, title, time: { updated: Date.now() } });
  return id;
}
