import { containsPrivateKey } from "../../common/private-keys.ts";
import { type SafeStorage, tabStore } from "./storage.ts";

export const PENDING_HOME_PROMPT_KEY = "velmo:pendingHomePrompt";
type PendingHomePrompt = { text: string; formatId: string | null };

/** Stores the prompt that a signed-out visitor typed until they have signed in. Text with a private key is never stored. */
export function createPendingPrompt(storage: Pick<SafeStorage, "set" | "take">) {
  return {
    savePendingHomePrompt(text: string, formatId: string | null = null) {
      if (!containsPrivateKey(text)) storage.set(PENDING_HOME_PROMPT_KEY, JSON.stringify({ text, formatId }));
    },
    /** Returns the stored prompt and deletes it; null if there is none. */
    takePendingHomePrompt(): PendingHomePrompt | null {
      try {
        const { text, formatId } = JSON.parse(storage.take(PENDING_HOME_PROMPT_KEY) ?? "{}");
        return typeof text === "string" && text.trim() ? { text, formatId: formatId ?? null } : null;
      } catch {
        return null;
      }
    },
  };
}
export const { savePendingHomePrompt, takePendingHomePrompt } = createPendingPrompt(tabStore);
