/** Verifies a downloaded update before its installation. Each check returns null, or the reason to reject the file. */
import { createHash } from "node:crypto";
import { readText } from "../common/read-text.ts";

export const sha512Base64 = (bytes: Uint8Array) => createHash("sha512").update(bytes).digest("base64");

/** A file in the list of the update feed. */
export type ListedFile = { sha512?: unknown; size?: unknown };
type Downloaded = { file: string; files: readonly ListedFile[]; readFile: (file: string) => Uint8Array };

/** Checks the file's size and hash against the feed. It must match one entry: a feed may have a file for each processor architecture. */
export function verifyDownloadedUpdate({ file, files, readFile }: Downloaded): string | null {
  const listed = files.filter(({ sha512 }) => typeof sha512 === "string" && sha512 !== "");
  if (!listed.length) return "the update feed gives no sha512 for this file";
  let bytes: Uint8Array;
  try {
    bytes = readFile(file);
  } catch (error) {
    const { code, message } = error as NodeJS.ErrnoException;
    return `the downloaded update cannot be read (${code ?? message})`;
  }
  const fits = ({ size }: ListedFile) => !Number.isInteger(size) || size === bytes.length;
  if (!listed.some(fits)) {
    return `the downloaded update is ${bytes.length} bytes, the feed says ${listed.map(({ size }) => size).join(" or ")}`;
  }
  const digest = sha512Base64(bytes);
  if (listed.some((entry) => fits(entry) && entry.sha512 === digest)) return null;
  return "the downloaded update does not match its sha512 in the feed: it was changed after release";
}

// The path is passed as an environment variable, never in the script's text (command injection), and without wildcards.
const AUTHENTICODE_SCRIPT = `$ErrorActionPreference = 'Stop'
$signature = Get-AuthenticodeSignature -LiteralPath $env:VELMO_VERIFY_FILE
$subject = if ($signature.SignerCertificate) { $signature.SignerCertificate.Subject } else { $null }
@{ Status = [string]$signature.Status; StatusMessage = [string]$signature.StatusMessage; Subject = $subject } | ConvertTo-Json -Compress`;

/** Returns the signer's name from a certificate's subject such as `CN="Velmo, Inc.", O=…`. */
export function subjectCommonName(subject: unknown): string | null {
  if (typeof subject !== "string") return null;
  const value = /(?:^|,\s*)CN=("(?:[^"]|"")*"|[^,]*)/.exec(subject)?.[1]?.trim();
  if (value === undefined) return null;
  return value.startsWith('"') ? value.slice(1, -1).replaceAll('""', '"') : value;
}

/**
 * Whether the packaged update settings name the publisher who must have signed each update. `electron-builder` writes the name only into
 * signed applications for Windows.
 */
export const namesPublisher = (settingsFile: string) => /^publisherName:/m.test(readText(settingsFile));

type Signed = {
  file: string;
  publisherNames: string | readonly string[];
  /** Runs the script with these additional variables, and returns its output. */
  runPowerShell: (script: string, env: Record<string, string>) => Promise<string>;
};

/** On Windows, checks that the publisher from the application's package has signed the update. */
export async function verifyAuthenticode({ file, publisherNames, runPowerShell }: Signed): Promise<string | null> {
  const names = [publisherNames].flat().filter((name) => typeof name === "string" && name !== "");
  if (!names.length) return "no publisher name is set for this app, so no update can be trusted";
  let verdict: { Status?: string; StatusMessage?: string; Subject?: string | null };
  try {
    verdict = JSON.parse((await runPowerShell(AUTHENTICODE_SCRIPT, { VELMO_VERIFY_FILE: file })).trim());
    if (!verdict) throw new Error("no answer");
  } catch (error) {
    return `the update's signature could not be checked (${(error as Error).message})`;
  }
  const { Status, StatusMessage, Subject } = verdict;
  if (Status !== "Valid") {
    return `the update is not validly signed (${Status || "unknown"}${StatusMessage ? `: ${StatusMessage}` : ""})`;
  }
  const signer = subjectCommonName(Subject);
  if (signer !== null && names.includes(signer)) return null;
  return `the update is signed by "${signer ?? "nobody named"}", not by ${names.map((name) => `"${name}"`).join(" or ")}`;
}
