/** Stores which toolchains the person accepted or declined, and for how long that counts. */
import { join } from "node:path";
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import type { Licence } from "./catalog.ts";
import type { InstallPlan } from "./installer.ts";

const DECLINE_QUIET_MS = 7 * 24 * 60 * 60_000;

type Accepted = { licence: { name: string | null; url: string | null; version: string | null }; version: string; at: string };
export type ConsentMemory = {
  accepted: Record<string, Accepted>;
  /** Time at which each toolchain was declined. Toolchains declined in one prompt have the same time. */
  declined: Record<string, string>;
  androidLicenceAcceptedAt?: string;
};

const licenceKey = (licence: Licence | null) => ({
  name: licence?.name ?? null,
  url: licence?.url ?? null,
  version: licence?.version ?? null,
});

export const consentFile = (root: string) =>
  new JsonFile<ConsentMemory>(join(root, "consent.json"), {
    what: "your answers about toolchains",
    understand: (stored) => {
      if (!isRecord(stored)) return null;
      const accepted = isRecord(stored.accepted) ? (stored.accepted as ConsentMemory["accepted"]) : {};
      return { ...stored, accepted, declined: isRecord(stored.declined) ? (stored.declined as ConsentMemory["declined"]) : {} };
    },
  });

type Decision = { kind: "install" | "ask" | "not-asked" } | { kind: "declined"; at: Date; until: Date };
type Asking = { now: number; interactive: boolean; askAgain: boolean };

/** Decides whether to install without a prompt, to prompt, or to do nothing. */
export function consentDecision(
  { rows }: Pick<InstallPlan, "rows">,
  { accepted, declined }: ConsentMemory,
  { now, interactive, askAgain }: Asking,
): Decision {
  const isAccepted = rows.every(({ name, licence }) => {
    const before = Object.hasOwn(accepted, name) ? accepted[name]! : null;
    const [old, current] = [before?.licence, licenceKey(licence)];
    return old && old.name === current.name && old.url === current.url && old.version === current.version;
  });
  if (rows.length && isAccepted) return { kind: "install" };
  // A refusal counts for all toolchains of that prompt together, not for a part: a person who declined the mobile toolchains can still be
  // prompted for Node.js alone.
  const others = Object.entries(declined).filter(([name]) => !rows.some((row) => row.name === name));
  const standing = rows
    .flatMap(({ name }) => declined[name] ?? [])
    .filter((at) => !others.some(([, time]) => time === at))
    .map((at) => Date.parse(at))
    .filter((at) => now - at < DECLINE_QUIET_MS);
  if (standing.length && !askAgain) {
    const at = Math.max(...standing);
    return { kind: "declined", at: new Date(at), until: new Date(at + DECLINE_QUIET_MS) };
  }
  return { kind: interactive ? "ask" : "not-asked" };
}

/** Returns the stored decisions with the new one added. */
export function recordAnswer(
  memory: ConsentMemory,
  { rows }: Pick<InstallPlan, "rows">,
  yes: boolean,
  now: number,
): ConsentMemory {
  const at = new Date(now).toISOString();
  const names = rows.map(({ name }) => name);
  if (!yes) return { ...memory, declined: { ...memory.declined, ...Object.fromEntries(names.map((name) => [name, at])) } };
  return {
    ...memory,
    accepted: {
      ...memory.accepted,
      ...Object.fromEntries(rows.map(({ name, licence, version }) => [name, { licence: licenceKey(licence), version, at }])),
    },
    declined: Object.fromEntries(Object.entries(memory.declined).filter(([name]) => !names.includes(name))),
    ...(names.includes("android-sdk") && { androidLicenceAcceptedAt: at }),
  };
}
