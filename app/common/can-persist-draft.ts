import { looksLikePasswordMessage } from "./detect-passwords.ts";
import { looksSecret } from "./looks-secret.ts";
import { containsPrivateKey } from "./private-keys.ts";

/** A secret stays where it was written while that is open, and is kept nowhere else. */
export const canPersistDraft = (draft: string) =>
  !containsPrivateKey(draft) && !looksSecret("", draft) && !looksLikePasswordMessage(draft);
