import ssh2 from "ssh2";

export type AgentDescription = { ok: true; count: number; comments: string[] } | { ok: false };

const PATIENCE_MS = 3_000;
const MOST_COMMENTS = 5;

/** What the SSH agent at a socket holds, to word a sign-in that failed. The keys themselves stay with it. It never rejects. */
export function agentIdentities(socket: string, patience = PATIENCE_MS): Promise<AgentDescription> {
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve({ ok: false }), patience);
    const finish = (description: AgentDescription) => {
      clearTimeout(timer);
      resolve(description);
    };
    try {
      ssh2.createAgent(socket).getIdentities((error, keys) => {
        if (error || !Array.isArray(keys)) return finish({ ok: false });
        const comments = keys.flatMap((key) =>
          typeof key === "object" && "comment" in key && key.comment ? [String(key.comment)] : [],
        );
        finish({ ok: true, count: keys.length, comments: comments.slice(0, MOST_COMMENTS) });
      });
    } catch {
      finish({ ok: false });
    }
  });
}
