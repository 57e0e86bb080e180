/** Stores which servers have a staging copy. Persisted: otherwise, edits would go to the live site after a restart. */
import { isRecord } from "../../common/is-record.ts";
import { JsonFile } from "../../common/json-file.ts";
import { mapIntoStage, stagingPaths } from "./site-folders.ts";

/** The last deploy, which can be undone even after its copy has ended or another site is staged. */
type Deploy = {
  site: Site;
  /** Path prefix of its backup files on the server. */
  backup: string;
  /** Number of deployed files. */
  files: number;
  at: string;
  /** Path prefixes of earlier interrupted deploys, latest first. They are undone together with this one. */
  unfinished?: string[];
};

type Site = {
  liveDir: string;
  /** The live folder with symbolic links resolved. */
  realDir: string;
  siteUrl: string | null;
};

export type StagingEntry = Site & {
  home: string;
  /** Port of the copy's web server; null before its first start. */
  port: number | null;
  startedAt: string;
  lastDeploy: Deploy | null;
  /** Staging has ended because all changes were live. The agent's next change starts it again. */
  ended?: boolean;
  /** The person turned staging on for a server on which changes are otherwise live. */
  always?: boolean;
  /** The person's decision whether to run the copy's pages. "unguarded": although the server can't keep them from changing the live site. */
  runsPages?: "guarded" | "unguarded" | "no" | undefined;
};
export type Staged = StagingEntry & { paths: ReturnType<typeof stagingPaths> };

export const siteOf = ({ liveDir, realDir, siteUrl }: Site): Site => ({ liveDir, realDir, siteUrl });

export class StagingStore {
  readonly #file: JsonFile<Record<string, unknown>>;
  #followers = new Set<(hostId: string) => void>();

  constructor(path: string) {
    this.#file = new JsonFile(path, {
      what: "the list of staging copies",
      understand: (stored) => (isRecord(stored) ? stored : null),
    });
  }

  #entries = () => new Map(Object.entries(this.#file.load() ?? {}));

  /** Returns the copy in use, or null. */
  get(hostId: string): Staged | null {
    const entry = this.last(hostId);
    return entry?.ended ? null : entry;
  }

  /** Returns the copy in use or the last one, whose deploy can still be undone. */
  last(hostId: string): Staged | null {
    const entry = this.#entries().get(hostId);
    if (!isRecord(entry) || typeof entry.liveDir !== "string" || typeof entry.home !== "string") return null;
    // Defaults for entries of earlier versions, which didn't store who turned staging on.
    const known = { siteUrl: null, port: null, startedAt: "", lastDeploy: null, realDir: entry.liveDir, always: true, ...entry };
    const found = known as unknown as StagingEntry;
    const lastDeploy = found.lastDeploy && { ...found.lastDeploy, site: found.lastDeploy.site ?? siteOf(found) };
    return { ...found, lastDeploy, paths: stagingPaths(entry.home, entry.liveDir) };
  }

  /** Stores the entry; null deletes it. Throws if the file can't be written: otherwise the live site would seem protected. */
  set(hostId: string, entry: StagingEntry | null) {
    const entries = this.#entries();
    if (entry) entries.set(hostId, entry);
    else if (!entries.delete(hostId)) return;
    if (!this.#file.save(Object.fromEntries(entries))) throw new Error("It could not be noted on this computer.");
    for (const follow of this.#followers) follow(hostId);
  }

  /** Converts a path of the live site to the path in the copy. Other paths are returned unchanged. */
  map(hostId: string, file: string): string {
    const entry = this.get(hostId);
    return (entry && mapIntoStage(file, entry.liveDir, entry.paths.dir)) ?? file;
  }

  follow = (listener: (hostId: string) => void) => void this.#followers.add(listener);
}
