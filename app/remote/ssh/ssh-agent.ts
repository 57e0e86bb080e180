import ssh2, { type BaseAgent, type ParsedKey } from "ssh2";
import type { OfferedKey } from "./offered-key.ts";

export type AgentDescription = { ok: true; count: number; comments: string[]; keys: OfferedKey[] } | { ok: false };

const PATIENCE_MS = 3_000;
const MAX_COMMENTS = 5;

/** Returns the socket path of the person's SSH agent, or null if there is none. */
export function defaultAgentSocket(env = process.env, platform = process.platform): string | null {
  return env.SSH_AUTH_SOCK || (platform === "win32" ? "\\\\.\\pipe\\openssh-ssh-agent" : null);
}

function offered(agent: BaseAgent, publicKey: ParsedKey): OfferedKey {
  return {
    label: "SSH agent",
    publicKey,
    inAgent: true,
    sign: (data, hash, done) =>
      agent.sign(publicKey, data, { hash } as never, (error, signature) => done(error ?? null, signature as Buffer)),
  };
}

/** Lists the keys of an SSH agent. Private keys never leave the agent. Never rejects. */
export function agentIdentities(socket: string, patience = PATIENCE_MS): Promise<AgentDescription> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve({ ok: false }), patience);
    const finish = (description: AgentDescription) => {
      clearTimeout(timer);
      resolve(description);
    };
    try {
      const agent = ssh2.createAgent(socket);
      agent.getIdentities((error, found) => {
        if (error || !Array.isArray(found)) return finish({ ok: false });
        const keys = found.filter((key): key is ParsedKey => typeof key === "object" && "getPublicSSH" in key);
        const comments = keys.flatMap(({ comment }) => (comment ? [String(comment)] : [])).slice(0, MAX_COMMENTS);
        finish({ ok: true, count: found.length, comments, keys: keys.map((key) => offered(agent, key)) });
      });
    } catch {
      finish({ ok: false });
    }
  });
}
