import { looksLikePasswordMessage } from "./detect-passwords.ts";
import { looksSecret } from "./looks-secret.ts";
import { containsPrivateKey } from "./private-keys.ts";

/** Whether a draft may be stored. Drafts with secrets stay only in memory, in the page where they were typed. */
export const canPersistDraft = (draft: string) =>
  !containsPrivateKey(draft) && !looksSecret("", draft) && !looksLikePasswordMessage(draft);
