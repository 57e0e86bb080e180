import { looksSecret } from "./looks-secret.ts";
import { containsPrivateKey } from "./private-keys.ts";
import { looksLikePasswordMessage } from "./stated-passwords.ts";

/** A secret stays where it was written while that is open, and is kept nowhere else. */
export const mayBeKept = (draft: string) =>
  !containsPrivateKey(draft) && !looksSecret("", draft) && !looksLikePasswordMessage(draft);
