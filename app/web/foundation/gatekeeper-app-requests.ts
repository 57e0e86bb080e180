/** What a connector's app may ask the studio to open. Its page is outside code: nothing it sends is used unchecked. */
import { PROMPT_PARAM_MAX_LENGTH } from "./search-values.ts";

/** Throws for anything but a workspace's id, and one of its apps when one is named. */
export function parseGatekeeperAppTarget(workspaceId: unknown, brimloId?: unknown): { workspaceId: string; brimloId?: number } {
  const isApp = brimloId === undefined || (typeof brimloId === "number" && Number.isSafeInteger(brimloId) && brimloId >= 0);
  if (typeof workspaceId !== "string" || !/^[\da-f]{64}$/.test(workspaceId) || !isApp)
    throw new TypeError("Invalid gatekeeper app workspace target.");
  return brimloId === undefined ? { workspaceId } : { workspaceId, brimloId };
}

/** The text that the home page begins with. */
export function validateGatekeeperAppPrompt(value: unknown): string {
  if (typeof value !== "string") throw new TypeError("Gatekeeper app prompt must be text.");
  const prompt = value.trim();
  if (!prompt) throw new TypeError("Gatekeeper app prompt cannot be empty.");
  if (prompt.length > PROMPT_PARAM_MAX_LENGTH) throw new RangeError("Gatekeeper app prompt is too long.");
  return prompt;
}
