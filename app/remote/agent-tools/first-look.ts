/** The first look at a server: one script that only reads, so that the agent knows where it is before it does anything. */
import type { ServerRecord } from "../server-profile.ts";
import { shellQuote } from "../ssh/shell-quote.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import AUDIT_SCRIPT from "./first-look.sh?raw";
import type { ServerAccess } from "./server-access.ts";
import { type Account, hasShell } from "./shell-script.ts";

/** Counts up when the script learns to find more: looks that an earlier one took are taken anew. */
const AUDIT_VERSION = 2;
const AUDIT_TIMEOUT_MS = 45_000;
const MAX_AUDIT_CHARS = 14_000;

const auditCommand = (dir: string | null) => `sh -c ${[AUDIT_SCRIPT, "velmo-audit", dir].map(shellQuote).join(" ")}`;

/** Its report, without secrets, or one sentence on why there is none. It never fails. */
async function auditServer(
  session: Pick<Account, "exec">,
  { dir, clean }: { dir: string | null; clean: (text: string) => string },
): Promise<{ ok: boolean; text: string }> {
  try {
    const { stdout, stderr, timedOut } = await session.exec(auditCommand(dir), { timeoutMs: AUDIT_TIMEOUT_MS });
    const text = clean([stdout, stderr].filter(Boolean).join("\n").replaceAll("\r", "").trim());
    if (!text) return { ok: false, text: "The first look returned nothing (the server may restrict commands)." };
    const cut = text.length > MAX_AUDIT_CHARS ? `${text.slice(0, MAX_AUDIT_CHARS)}\n… (cut)` : text;
    return { ok: true, text: timedOut ? `${cut}\n… (the server was slow; this is what it gave in time)` : cut };
  } catch (error) {
    return { ok: false, text: `The first look could not run: ${(error as Error).message.slice(0, 200)}` };
  }
}

export function createLooks({ connections, context, clean, report }: ServerAccess) {
  const refreshed = new Set<string>();

  /** Looks around on a server and keeps what was found for later tasks. */
  async function lookAround(host: ServerRecord, session: SshSession) {
    const look = await auditServer(session, { dir: host.defaultDir, clean: (said) => clean(host, said) });
    report({ kind: "audit", host, decision: "allowed", decidedBy: "open", ok: look.ok });
    if (look.ok) context.save(host.id, look.text, { version: AUDIT_VERSION });
    return look;
  }

  return {
    lookAround,
    /** Looks again where an earlier script did, once in a run and without any question. Whether something new is known. */
    async refreshStaleLook(host: ServerRecord): Promise<boolean> {
      const { id, askBeforeChanges } = host;
      const isStale = (context.get(id)?.version ?? AUDIT_VERSION) < AUDIT_VERSION;
      if (!isStale || refreshed.has(id) || askBeforeChanges || !connections.isConnected(id)) return false;
      refreshed.add(id);
      try {
        const session = await connections.get(id);
        return (await hasShell(session)) && (await lookAround(host, session)).ok;
      } catch {
        return false;
      }
    },
  };
}

export type Looks = ReturnType<typeof createLooks>;
