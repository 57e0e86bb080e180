/** Provides server passwords and key passphrases: saved ones immediately, otherwise after a prompt in a separate window. */
import type { createPasswordVault } from "../common/password-vault.ts";
import { sha256 } from "../common/sha256.ts";
import { currentSignal } from "../tools/call-context.ts";
import type { PasswordAnswer } from "./prompts/password.ts";
import type { ServerRecord } from "./server-profile.ts";

type Asked = { kind: "password" | "passphrase"; keyLabel?: string; retry: boolean; reason?: string; canRemember: boolean };
type Collaborators = {
  vault: ReturnType<typeof createPasswordVault>;
  /** Queues prompts, so that only one is open. */
  inOrder: <Result>(ask: () => Promise<Result>) => Promise<Result>;
  ask: (server: ServerRecord, question: Asked & { signal?: AbortSignal }) => Promise<PasswordAnswer | null>;
};

/** Passphrases are stored per key file, because one key may be used for several servers. */
const passphraseId = (keyPath: string) => `passphrase:${sha256(keyPath).slice(0, 32)}`;

export function createServerSecrets({ vault, inOrder, ask }: Collaborators) {
  /** Servers that rejected the last password. */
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

    /** The server rejected the password: deletes the saved one. The next prompt mentions the rejection. */
    forgetServerPassword({ id }: Pick<ServerRecord, "id">) {
      vault.delete(id);
      passwordRetry.add(id);
    },

    forgetKeyPassphrase: (keyPath: string) => void vault.delete(passphraseId(keyPath)),

    /** The sign-in settings changed, so the next prompt doesn't mention the earlier rejection. */
    forgetRefusal: (id: string) => void passwordRetry.delete(id),
  };
}
