import type { Result } from "../../bridge/records.ts";
import type { KeyStoreResult, ServerDetails } from "./key-store.ts";

const MAX_ATTEMPTS = 3;

type Collaborators = {
  save: (details: ServerDetails | null) => Promise<KeyStoreResult>;
  /** Asks the person which server the key is for. Resolves with null if they cancel. */
  askDetails: (hint: Partial<ServerDetails>, error: string) => Promise<ServerDetails | null>;
};

/** Saves a pasted key. If the message doesn't name the server, the person is asked up to twice. */
export async function savePastedKey({ save, askDetails }: Collaborators): Promise<Result<{ alias: string }>> {
  let details: ServerDetails | null = null;
  for (let attempt = 1; ; attempt++) {
    const saved = await save(details);
    if (saved.ok) return { ok: true, alias: saved.alias };
    if (!saved.needsDetails) return { ok: false, error: saved.error };
    if (attempt === MAX_ATTEMPTS) {
      return { ok: false, error: "The server details were not valid. The key was not saved and the message was not sent." };
    }
    details = await askDetails(saved.hint, saved.error);
    if (!details) {
      return {
        ok: false,
        error: "No server was chosen for the key, so the key was not saved and the message was not sent.",
      };
    }
  }
}
