/** Each server's staging copy. It outlives the application, or edits would go to the live site after a restart. */
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { mapIntoStage, stagingPaths } from "./site-folders.ts";

/** The deploy that can be undone. It outlasts its copy, also where the next one is that of another site. */
type Deploy = {
  site: Site;
  /** The stem of its saved files on the server. */
  backup: string;
  /** How many files it brought. */
  files: number;
  at: string;
  /** The stems of deploys before it that ended half-way, the latest first: they are undone with it. */
  unfinished?: string[];
};

type Site = {
  liveDir: string;
  /** The live folder without links in its path. */
  realDir: string;
  siteUrl: string | null;
};

export type StagingEntry = Site & {
  home: string;
  /** The port of the copy's web server there; null until it was served once. */
  port: number | null;
  startedAt: string;
  lastDeploy: Deploy | null;
  /** Nothing waited in the copy any more: the agent's next change begins a fresh one. */
  ended?: boolean;
  /** The person asked for copies, on a server where changes are live otherwise. */
  always?: boolean;
  /** Whether its pages run although the server can't keep them from changing the live site, once the person was asked. */
  unguarded?: "yes" | "no" | undefined;
};
export type Staged = StagingEntry & { paths: ReturnType<typeof stagingPaths> };

export const siteOf = ({ liveDir, realDir, siteUrl }: Site): Site => ({ liveDir, realDir, siteUrl });

export class StagingStore {
  readonly #file: JsonFile<Record<string, unknown>>;
  #followers = new Set<(hostId: string) => void>();

  constructor(path: string) {
    this.#file = new JsonFile(path, {
      what: "which servers have a staging copy",
      understand: (stored) => (isRecord(stored) ? stored : null),
    });
  }

  #entries = () => new Map(Object.entries(this.#file.load() ?? {}));

  /** The copy in use. */
  get(hostId: string): Staged | null {
    const entry = this.last(hostId);
    return entry?.ended ? null : entry;
  }

  /** The copy in use, or the last one that was: its deploy can still be undone. */
  last(hostId: string): Staged | null {
    const entry = this.#entries().get(hostId);
    if (!isRecord(entry) || typeof entry.liveDir !== "string" || typeof entry.home !== "string") return null;
    // Of an older entry nobody knows who asked for it.
    const known = { siteUrl: null, port: null, startedAt: "", lastDeploy: null, realDir: entry.liveDir, always: true, ...entry };
    const found = known as unknown as StagingEntry;
    const lastDeploy = found.lastDeploy && { ...found.lastDeploy, site: found.lastDeploy.site ?? siteOf(found) };
    return { ...found, lastDeploy, paths: stagingPaths(entry.home, entry.liveDir) };
  }

  /** Null removes the server's entry. Throws if it can't be written: otherwise the live site would be thought safe. */
  set(hostId: string, entry: StagingEntry | null) {
    const entries = this.#entries();
    if (entry) entries.set(hostId, entry);
    else if (!entries.delete(hostId)) return;
    if (!this.#file.save(Object.fromEntries(entries))) throw new Error("It could not be noted on this computer.");
    for (const follow of this.#followers) follow(hostId);
  }

  /** A path as the tools use it: one of the live folder stands for the same path in the copy. */
  map(hostId: string, file: string): string {
    const entry = this.get(hostId);
    return (entry && mapIntoStage(file, entry.liveDir, entry.paths.dir)) ?? file;
  }

  follow = (listener: (hostId: string) => void) => void this.#followers.add(listener);
}
