/** Passwords and passphrases: remembered ones are given at once, the others are asked for in a window of their own. */
import type { createPasswordVault } from "../common/password-vault.ts";
import { sha256 } from "../common/sha256.ts";
import { currentSignal } from "../tools/call-context.ts";
import type { PasswordAnswer } from "./prompts/password.ts";
import type { ServerRecord } from "./server-profile.ts";

type Asked = { kind: "password" | "passphrase"; keyLabel?: string; retry: boolean; reason?: string; canRemember: boolean };
type Collaborators = {
  vault: ReturnType<typeof createPasswordVault>;
  /** Runs a question when its turn comes. */
  inOrder: <Result>(ask: () => Promise<Result>) => Promise<Result>;
  ask: (server: ServerRecord, question: Asked & { signal?: AbortSignal }) => Promise<PasswordAnswer | null>;
};

/** A passphrase belongs to its key file, whichever servers the key is for. */
const passphraseId = (keyPath: string) => `passphrase:${sha256(keyPath).slice(0, 32)}`;

export function createServerSecrets({ vault, inOrder, ask }: Collaborators) {
  /** The servers whose last password was turned down. */
  const passwordRetry = new Set<string>();

  function askInTurn(server: ServerRecord, id: string, question: () => Omit<Asked, "canRemember">): Promise<string | null> {
    const signal = currentSignal();
    return inOrder(async () => {
      if (signal?.aborted) return null;
      const answer = await ask(server, { ...question(), canRemember: vault.canRemember(), signal });
      if (answer?.remember) vault.set(id, answer.password);
      return answer?.password ?? null;
    });
  }

  return {
    async getServerPassword(server: ServerRecord, { reason }: { reason?: string } = {}): Promise<string | null> {
      return (
        vault.get(server.id) ??
        askInTurn(server, server.id, () => ({ kind: "password", retry: passwordRetry.delete(server.id), reason }))
      );
    },

    async getKeyPassphrase(
      server: ServerRecord,
      { keyPath, label, retry }: { keyPath: string; label: string; retry: boolean },
    ): Promise<string | null> {
      const id = passphraseId(keyPath);
      const remembered = retry ? null : vault.get(id);
      return remembered ?? askInTurn(server, id, () => ({ kind: "passphrase", keyLabel: label, retry }));
    },

    /** The server turned its password down: it is forgotten, and the next question says so. */
    forgetServerPassword({ id }: Pick<ServerRecord, "id">) {
      vault.delete(id);
      passwordRetry.add(id);
    },

    forgetKeyPassphrase: (keyPath: string) => void vault.delete(passphraseId(keyPath)),

    /** The server signs in another way now, so the next question is a new one. */
    forgetRefusal: (id: string) => void passwordRetry.delete(id),
  };
}
