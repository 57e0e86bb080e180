/** The first look at a server: one script that only reads, so that the agent knows where it is before it does anything. */
import { shellQuote } from "../shell-quote.ts";
import AUDIT_SCRIPT from "./first-look.sh?raw";
import type { Account } from "./shell-script.ts";

/** Counts up when the script learns to find more: looks that an earlier one took are taken anew. */
export const AUDIT_VERSION = 2;
const AUDIT_TIMEOUT_MS = 45_000;
const MAX_AUDIT_CHARS = 14_000;

const auditCommand = (dir: string | null) => `sh -c ${[AUDIT_SCRIPT, "velmo-audit", dir].map(shellQuote).join(" ")}`;

/** Its report, without secrets, or one sentence on why there is none. It never fails. */
export async function auditServer(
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
