import { looksSecret } from "../../common/looks-secret.ts";
import { looksLikePasswordMessage } from "./secrets/password-in-message.ts";
import { containsPrivateKey } from "./secrets/private-keys.ts";

/** A secret stays in its box while the page is open, and is written nowhere. */
export const mayBeKept = (draft: string) =>
  !containsPrivateKey(draft) && !looksSecret("", draft) && !looksLikePasswordMessage(draft);
