import { containsPrivateKey } from "../../common/private-keys.ts";
import { type SafeStorage, tabStore } from "./storage.ts";

export const PENDING_HOME_PROMPT_KEY = "velmo:pendingHomePrompt";
type PendingPrompt = { text: string; formatId: string | null };

/** Carries what somebody typed before signing in across the sign-in; a private key is never kept. */
export function createPendingPrompt(storage: Pick<SafeStorage, "set" | "take">) {
  return {
    savePendingHomePrompt(text: string, formatId: string | null = null) {
      if (!containsPrivateKey(text)) storage.set(PENDING_HOME_PROMPT_KEY, JSON.stringify({ text, formatId }));
    },
    /** Once; null when there is nothing to go on with. */
    takePendingHomePrompt(): PendingPrompt | null {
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
