/** The toolchain catalog: download URLs, checksums, commands and environment variables of everything Velmo can install. */
import { readFile } from "node:fs/promises";
import { isInsideFolder } from "../../common/inside-folder.ts";
import { isRecord } from "../../common/is-record.ts";
import { isLoopbackHost } from "../../common/loopback.ts";

export const TOOLCHAINS_MANIFEST_PATH = "/downloads/toolchains.json";
const ANSWER_WITHIN = 10_000;

export type Layout = {
  /** The archive contains a single top-level folder: use its contents. */
  single?: boolean;
  /** Home folder of the toolchain inside the archive. */
  sub?: string;
  /** Subfolder of the toolchain's folder to unpack into. */
  into?: string;
};
export const DIGESTS = ["sha256", "sha512", "sha1"] as const;
export type Archive = { url: string; layout: Layout; size?: number; format?: "zip" } & Partial<
  Record<(typeof DIGESTS)[number], string>
>;
export type Download = Archive & {
  /** Path of the program, if it differs by system. */
  bin?: string;
  /** Folder for a marker file that makes Godot store its data there instead of in the person's home folder. */
  selfContained?: string;
  extras?: Archive[];
};
export type Licence = { name: string; url: string; mustAccept: boolean; version?: string };
export type Toolchain = {
  label: string;
  version: string;
  provides: string;
  licence: Licence | null;
  requires?: string[];
  needsOnSystem?: string[];
  /** Bytes downloaded in addition to the archive, for example by the Android SDK's own installer. */
  extraSize?: number;
  downloads: Record<string, Download>;
  sdkPackages?: string[];
  /** Command name → path in the home folder. */
  bins: Record<string, string>;
  winBins?: Record<string, string>;
  winBinPaths?: Record<string, string>;
  winExt?: string;
  env: Record<string, string>;
  diskSize: number;
};
export type Catalog = { schema: 1; generatedAt: string; toolchains: Record<string, Toolchain> };

const NAME = /^[a-z][\w-]*$/i;
const optional = (value: unknown, check: (value: unknown) => boolean) => value === undefined || check(value);
const isText = (value: unknown): value is string => typeof value === "string" && value.length > 0;
const isBytes = (value: unknown) => typeof value === "number" && Number.isSafeInteger(value) && value >= 0;
const listOf = (pattern: RegExp) => (value: unknown) =>
  Array.isArray(value) && value.every((item) => typeof item === "string" && pattern.test(item));
const tableOf = (check: (value: unknown) => boolean) => (value: unknown) =>
  isRecord(value) && Object.entries(value).every(([name, item]) => NAME.test(name) && check(item));

const archives = ({ toolchains }: Catalog) =>
  Object.values(toolchains).flatMap(({ downloads }) => Object.values(downloads).flatMap((one) => [one, ...(one.extras ?? [])]));
/** Host and first path segment of a URL. On shared hosts such as GitHub, this is the vendor's account. */
const vendorPrefix = (url: string) => /^https:\/\/[^/?#]+\/[^/?#]+\//.exec(new URL(url).href)?.[0];
const namesIn = ({ toolchains }: Catalog, table: "bins" | "env") =>
  Object.values(toolchains).flatMap((toolchain) => Object.keys(toolchain[table]));

type Trust = {
  /**
   * The catalog from the installation package. A served catalog can't add download locations, commands or environment variables that this
   * one lacks.
   */
  shipped?: Catalog;
  /** Allow archives over HTTP from this computer. */
  loopback?: boolean;
};

/** Returns the validated catalog, or throws what is wrong with it. */
export function validateManifest(value: unknown, { shipped, loopback = false }: Trust = {}): Catalog {
  const demand = (holds: unknown, what: string) => {
    if (!holds) throw new Error(`the catalog is not valid: ${what}`);
  };
  demand(isRecord(value) && value.schema === 1 && isText(value.generatedAt) && isRecord(value.toolchains), "its frame");
  const catalog = value as Catalog;

  const checkArchive = (one: Archive, id: string) => {
    demand(isRecord(one) && isText(one.url) && URL.canParse(one.url), `${id}: an address`);
    const { protocol, hostname } = new URL(one.url);
    demand(protocol === "https:" || (loopback && protocol === "http:" && isLoopbackHost(hostname)), `${id}: ${one.url}`);
    const digests = DIGESTS.filter((name) => one[name] !== undefined);
    demand(digests.length <= 1 && digests.every((name) => /^[\da-f]{40,128}$/i.test(one[name]!)), `${id}: a digest`);
    demand(optional(one.size, isBytes) && isRecord(one.layout), `${id}: a size or layout`);
    demand(
      [one.layout.sub, one.layout.into].every((path) => optional(path, isInsideFolder)),
      `${id}: a layout`,
    );
  };
  for (const [id, one] of Object.entries(catalog.toolchains)) {
    demand(NAME.test(id) && isRecord(one) && isText(one.label) && isText(one.provides), id);
    demand(typeof one.version === "string" && /^\w[\w.+-]*$/.test(one.version), `${id}: its version`);
    const { licence } = one;
    demand(licence === null || (isRecord(licence) && isText(licence.name) && isText(licence.url)), `${id}: its licence`);
    demand(optional(one.requires, listOf(NAME)) && optional(one.needsOnSystem, listOf(NAME)), `${id}: what it needs`);
    demand(one.requires?.every((other) => Object.hasOwn(catalog.toolchains, other)) ?? true, `${id}: what it requires`);
    demand(optional(one.sdkPackages, listOf(/^[a-z][\w.;-]*$/)), `${id}: its packages`);
    const paths = tableOf((path) => path === "{bin}" || isInsideFolder(path));
    const endings = tableOf((ending) => /^\.\w+$/.test(String(ending)));
    demand(paths(one.bins) && optional(one.winBinPaths, paths) && optional(one.winBins, endings), `${id}: its commands`);
    demand(
      optional(one.winExt, (ending) => /^\.\w+$/.test(String(ending))),
      `${id}: its commands`,
    );
    demand(tableOf((text) => /^\{home\}(?:\/[\w.-]+)*$/.test(String(text)))(one.env), `${id}: its variables`);
    demand(isBytes(one.diskSize) && optional(one.extraSize, isBytes) && isRecord(one.downloads), `${id}: its sizes`);
    for (const download of Object.values(one.downloads)) {
      checkArchive(download, id);
      demand(
        [download.bin, download.selfContained].every((path) => optional(path, isInsideFolder)),
        `${id}: its program`,
      );
      demand(optional(download.extras, Array.isArray), `${id}: its extras`);
      for (const extra of download.extras ?? []) checkArchive(extra, id);
    }
  }
  if (!shipped) return catalog;

  const places = new Set(archives(shipped).map(({ url }) => vendorPrefix(url)));
  for (const { url } of archives(catalog))
    demand(!url.startsWith("https:") || places.has(vendorPrefix(url)), `${url} is a new place`);
  for (const table of ["bins", "env"] as const) {
    const known = namesIn(shipped, table);
    for (const name of namesIn(catalog, table)) demand(known.includes(name), `${name} is a new name`);
  }
  return catalog;
}

type Sources = {
  shippedFile: string;
  appUrl: string;
  log: (line: string) => void;
  /** Allow archives over HTTP from this computer. */
  loopback: boolean;
};

/** Returns the server's catalog if it's valid and newer, otherwise the one from the installation package. */
export async function loadCatalog({ shippedFile, appUrl, log, loopback }: Sources): Promise<Catalog> {
  const shipped = validateManifest(JSON.parse(await readFile(shippedFile, "utf8")));
  try {
    const answer = await fetch(`${appUrl}${TOOLCHAINS_MANIFEST_PATH}`, { signal: AbortSignal.timeout(ANSWER_WITHIN) });
    if (!answer.ok) return shipped;
    const served = validateManifest(await answer.json(), { shipped, loopback });
    return Date.parse(served.generatedAt) > Date.parse(shipped.generatedAt) ? served : shipped;
  } catch (error) {
    log(`toolchain catalog from ${appUrl} not used: ${(error as Error).message}`);
    return shipped;
  }
}
