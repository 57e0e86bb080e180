/** Runs `first-look.sh`, a read-only script that tells the agent what is on a server. */
import type { ServerRecord } from "../server-profile.ts";
import type { SshSession } from "../ssh/ssh-session.ts";
import AUDIT_SCRIPT from "./first-look.sh?raw";
import type { ServerAccess } from "./server-access.ts";
import { type Account, hasShell, scriptCommand } from "./shell-script.ts";

/** Version of the script. Increase it when the script collects more: older cached results are then refreshed. */
const AUDIT_VERSION = 3;
const AUDIT_TIMEOUT_MS = 45_000;
const MAX_AUDIT_CHARS = 14_000;

/** Runs the script and returns its output with secrets masked, or an error text. Never throws. */
async function auditServer(
  session: Account,
  { dir, clean }: { dir: string | null; clean: (text: string) => string },
): Promise<{ ok: boolean; text: string }> {
  try {
    const { stdout, stderr, timedOut } = await session.exec(await scriptCommand(session, AUDIT_SCRIPT, [dir]), {
      timeoutMs: AUDIT_TIMEOUT_MS,
    });
    const text = clean([stdout, stderr].filter(Boolean).join("\n").replaceAll("\r", "").trim());
    if (!text) return { ok: false, text: "The first look returned nothing (the server may restrict commands)." };
    const cut = text.length > MAX_AUDIT_CHARS ? `${text.slice(0, MAX_AUDIT_CHARS)}\n… (cut)` : text;
    return { ok: true, text: timedOut ? `${cut}\n… (the server was slow; this is what it gave in time)` : cut };
  } catch (error) {
    return { ok: false, text: `The first look could not run: ${(error as Error).message.slice(0, 200)}` };
  }
}

export function createLooks({ connections, context, clean, report }: ServerAccess) {
  const refreshedLooks = new Set<string>();

  /** Runs the script and caches the result for later tasks. */
  async function lookAround(host: ServerRecord, session: SshSession) {
    const look = await auditServer(session, { dir: host.defaultDir, clean: (said) => clean(host, said) });
    report({ kind: "audit", host, decision: "allowed", decidedBy: "open", ok: look.ok });
    if (look.ok) context.save(host.id, look.text, { version: AUDIT_VERSION });
    return look;
  }

  return {
    lookAround,
    /**
     * Refreshes a result of an older script version, at most once per start and without any prompt. Returns whether there is a new result.
     */
    async refreshStaleLook(host: ServerRecord): Promise<boolean> {
      const { id, askBeforeChanges } = host;
      const isStale = (context.get(id)?.version ?? AUDIT_VERSION) < AUDIT_VERSION;
      if (!isStale || refreshedLooks.has(id) || askBeforeChanges || !connections.isConnected(id)) return false;
      refreshedLooks.add(id);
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
