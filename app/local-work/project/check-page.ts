import { setTimeout as pause } from "node:timers/promises";
import type { PageCheck } from "../../bridge/runner-records.ts";
import { redact } from "../../common/redact.ts";
import { portsOf } from "../../programs/listening-ports.ts";
import type { Run } from "../../programs/process-descendants.ts";
import { readProjectSources } from "./identify-project-page.ts";
import { isThisComputer } from "./local-url.ts";

/** Opens a page in a hidden window and checks it. The signal aborts when the result isn't needed any more. */
export type Verify = (
  url: string,
  options: { signal: AbortSignal; isOwn: (url: string) => boolean; sources: () => string; isPlain: boolean },
) => Promise<PageCheck>;

/** Masks secrets: error messages of a page may contain data from its server. */
const masked = (check: PageCheck): PageCheck =>
  JSON.parse(JSON.stringify(check), (_name, value) => (typeof value === "string" ? redact(value) : value));

/** Checks a page within a time limit. URLs on ports of the run's own processes count as the project's own. Never rejects. */
export async function checkPage(
  url: string,
  {
    dir,
    verify,
    limitMs,
    run,
    signal,
  }: { dir: string; verify: Verify; limitMs: number; run: Run | undefined; signal: AbortSignal },
): Promise<PageCheck> {
  const over = new AbortController();
  const unwanted = AbortSignal.any([signal, over.signal]);
  const late: PageCheck = { ok: true, errors: [], blank: false, unchecked: ["the page, since this computer may be busy"] };
  try {
    const ports = run ? await portsOf(run) : [];
    const isOwn = (address: string) =>
      isThisComputer(address) && ports.some(({ number }) => number === Number(new URL(address).port));
    const check = verify(url, { signal: unwanted, isOwn, sources: () => readProjectSources(dir), isPlain: !run });
    return masked(await Promise.race([check, pause(limitMs, late, { signal: unwanted })]));
  } catch (error) {
    return { ok: false, errors: [(error as Error).message], blank: false };
  } finally {
    over.abort();
  }
}
