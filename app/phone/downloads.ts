/** Downloads for the phone's setup. The product server provides the URLs, and each one is validated before use. */
import { chmod, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { digestOfFile, fetchFile, fetchSafely, RefusedDownload } from "../builds/toolchains/download.ts";
import { unpack } from "../builds/toolchains/unpack.ts";
import { isFile } from "../common/file-stats.ts";
import { isInsideFolder } from "../common/inside-folder.ts";
import { isRecord } from "../common/is-record.ts";
import { FOLDER_RETRIES, renameWhenFree } from "../common/retry-busy.ts";
import type { Progress } from "./progress/progress-window.ts";

const MANIFEST_PATH = "/downloads/mobile-runtime.json";
const REPORT_EVERY = 8 * 1024 * 1024;
const MEGABYTE = 1024 * 1024;

/**
 * The 40 digits are a full commit hash, so a branch name is refused, and `$` refuses a query or a
 * longer path.
 */
const RUNTIME_ARCHIVE = /^https:\/\/codeload\.github\.com\/[\w.-]+\/[\w.-]+\/tar\.gz\/[\da-f]{40}$/;
const GIT_ADDRESS = /^https:\/\/\S+\.git$/;
const GIT_REF = /^[\w./-]{1,100}$/;
const ANDROID_TOOLS = /^https:\/\/dl\.google\.com\/android\/repository\/[\w.-]+\.zip$/;
/**
 * Compared with the whole `host` of a URL, which includes a port other than the default.
 */
const TOOL_HOSTS = ["github.com", "codeload.github.com"];
const DIGEST = /^[\da-f]{64}$/;

export type Manifest = Record<string, unknown>;
type Computer = { platform: NodeJS.Platform; arch: string };
type Source = { url: string; sha256?: string };

/** Context for the downloads of one setup. */
export type Downloads = {
  manifest: Manifest;
  computer: Computer;
  /** Folder for tools that Velmo downloads for itself. */
  toolsDir: string;
  fetch: typeof fetch;
  progress: Pick<Progress, "say" | "step">;
  signal: AbortSignal;
};

export async function fetchMobileManifest(
  appUrl: string,
  { fetch, signal }: Pick<Downloads, "fetch" | "signal">,
): Promise<Manifest> {
  // The path is appended as plain text, so `appUrl` must not end in a slash.
  const answer = await fetchSafely(appUrl + MANIFEST_PATH, { fetch, signal });
  if (!answer.ok) throw new Error(`Velmo could not tell this app where to get the mobile tools (${answer.status}).`);
  // A sign-in page can arrive with status 200 and HTML, so it passes the check above and fails
  // here as JSON.
  const manifest: unknown = await answer.json().catch(() => {
    const wayOn = "If your network asks you to sign in, do so in a browser, then try again.";
    throw new Error(`Velmo's list of the mobile tools did not arrive whole. ${wayOn}`);
  });
  // Other JSON, such as a list, counts as an empty manifest, in which the functions below find no
  // entries.
  return isRecord(manifest) ? manifest : {};
}

const textIn = (value: unknown, form: RegExp) => {
  const text = typeof value === "string" ? value.trim() : "";
  return form.test(text) ? text : null;
};
/**
 * Outside macOS the processor type has no influence, and platforms other than macOS and Windows
 * get `linux`.
 */
const toolsKeyFor = ({ platform, arch }: Computer) =>
  platform === "darwin" ? (arch === "arm64" ? "mac_arm64" : "mac_x86_64") : platform === "win32" ? "win" : "linux";
/**
 * `hasOwn` stops an inherited name such as `constructor` from counting as an entry.
 */
const itemOf = (table: unknown, key: string) => (isRecord(table) && Object.hasOwn(table, key) ? table[key] : undefined);

/** Parses a URL, or a record with `url` and `sha256`. Returns null if it's invalid. */
function sourceOf(value: unknown, form: RegExp): Source | null {
  const url = textIn(isRecord(value) ? value.url : value, form);
  if (!url) return null;
  const digest = isRecord(value) ? value.sha256 : undefined;
  // A missing checksum is accepted and leaves the file unchecked later. One that is present but
  // malformed, even null, refuses the source.
  if (digest === undefined) return { url };
  return typeof digest === "string" && DIGEST.test(digest) ? { url, sha256: digest } : null;
}

/** Archive of the runtime's source at a fixed commit. */
export const runtimeArchive = ({ archive }: Manifest) => sourceOf(archive, RUNTIME_ARCHIVE);

export function runtimeRepository({ url, ref }: Manifest): { url: string; ref: string | null } {
  const address = textIn(url, GIT_ADDRESS);
  if (!address) throw new Error("The mobile runtime source Velmo returned is not an https git address.");
  return { url: address, ref: typeof ref === "string" && GIT_REF.test(ref) ? ref : null };
}

export function androidTools({ androidTools: table }: Manifest, computer: Computer): Source | null {
  // An entry under the computer's own key that is present but invalid gives null, without a second
  // try with `mac`.
  const own = itemOf(table, toolsKeyFor(computer));
  // Older servers have one entry for all Macs.
  return sourceOf(own ?? (computer.platform === "darwin" ? itemOf(table, "mac") : undefined), ANDROID_TOOLS);
}

/**
 * Stricter than `sourceOf`: an entry without a checksum is refused.
 */
function toolEntry({ tools }: Manifest, name: string, computer: Computer) {
  const entry = itemOf(itemOf(tools, name), toolsKeyFor(computer));
  if (!isRecord(entry)) return null;
  const { url, sha256, bin } = entry;
  if (typeof url !== "string" || !URL.canParse(url) || typeof sha256 !== "string" || !DIGEST.test(sha256)) return null;
  const { protocol, host, href } = new URL(url);
  // `bin` is later joined to the tool's folder and made executable, so a path that leads out of
  // the folder is refused.
  if (protocol !== "https:" || !TOOL_HOSTS.includes(host) || !bin || !isInsideFolder(bin)) return null;
  return { url: href, sha256, bin };
}

/** Downloads a file. If the checksum is wrong, deletes the file and throws. */
export async function downloadTo(file: string, { url, sha256 }: Source, name: string, given: Omit<Downloads, "manifest">) {
  const { fetch, progress, signal } = given;
  await mkdir(join(file, ".."), { recursive: true });
  await rm(file, { force: true });
  let reported = 0;
  const onBytes = (bytes: number) => {
    // Totals of 5, 9, 12 and 18 MB report 9 and 18, because a report needs more than 8 MB since
    // the last one.
    if (bytes - reported <= REPORT_EVERY) return;
    reported = bytes;
    progress.say(`${Math.round(bytes / MEGABYTE)} MB`);
  };
  // Turns a refused status into a readable message. Other errors, such as an abort, pass
  // unchanged.
  await fetchFile(url, file, { onBytes, signal, fetch }).catch((error) => {
    throw error instanceof RefusedDownload ? new Error(`Download failed (${error.status}).`) : error;
  });
  if (sha256 === undefined || (await digestOfFile(file, "sha256", signal)) === sha256) return;
  await rm(file, { force: true });
  throw new Error(`The ${name} download did not match its checksum, so it was not used.`);
}

/** Returns the path of a tool's program. Downloads the tool if it's missing. */
export async function ensureTool(name: "uv" | "jdk", given: Downloads): Promise<string> {
  const { manifest, computer, toolsDir: tools, progress, signal } = given;
  const entry = toolEntry(manifest, name, computer);
  if (!entry) throw new Error(`Velmo has no ${name} download for this kind of computer.`);
  const folder = join(tools, name);
  const program = join(folder, entry.bin);
  // `bin` comes from the manifest, so even an installed tool needs a valid entry. The checksum
  // isn't compared again.
  if (isFile(program)) return program;
  progress.step(`Downloading ${name}…`);
  const format = entry.url.endsWith(".zip") ? "zip" : "tar";
  const archive = join(tools, `${name}-download${format === "zip" ? ".zip" : ".tar.gz"}`);
  // Unpack to a temporary folder and rename it, so that the tool's own folder is always complete.
  const fresh = `${folder}-unpacked`;
  try {
    await downloadTo(archive, entry, name, given);
    await rm(fresh, { recursive: true, force: true });
    await unpack(archive, fresh, { format, layout: {}, signal });
    // Gives a clear error here, where `chmod` below would fail with a bare file error.
    if (!isFile(join(fresh, entry.bin))) throw new Error(`${name} unpacked without ${entry.bin}.`);
    await chmod(join(fresh, entry.bin), 0o755);
    // An existing folder here lacks the program, for instance after the manifest changed `bin`. It
    // has to go, because a rename can't replace a folder that has contents.
    await rm(folder, { recursive: true, force: true });
    await renameWhenFree(fresh, folder, FOLDER_RETRIES);
  } finally {
    // Runs after success too, when `fresh` has already been renamed; `force` ignores what no
    // longer exists.
    await Promise.all([fresh, archive].map((left) => rm(left, { recursive: true, force: true })));
  }
  return program;
}
