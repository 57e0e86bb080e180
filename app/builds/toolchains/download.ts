import { createHash } from "node:crypto";
import { createReadStream, createWriteStream } from "node:fs";
import { stat } from "node:fs/promises";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream } from "node:stream/web";

const MAX_HOPS = 10;

/** The server returned an HTTP error. */
export class RefusedDownload extends Error {
  readonly status: number;

  constructor(host: string, status: number) {
    super(`${host} answered ${status}. Try again later.`);
    this.status = status;
  }
}

type Fetching = {
  /** Expected size in bytes, if known. A file of this size counts as complete. */
  size?: number | undefined;
  /** Called with the number of bytes downloaded so far. */
  onBytes: (bytes: number) => void;
  signal?: AbortSignal | undefined;
  fetch?: typeof fetch;
};

/** Downloads a file, or resumes a partial download. The caller must verify the checksum. */
export async function fetchFile(url: string, file: string, fetching: Fetching) {
  const arrived = () =>
    stat(file).then(
      ({ size }) => size,
      () => 0,
    );
  // Retry and resume after lost connections, as long as each attempt downloads more data.
  for (let had = await arrived(); had !== fetching.size && !(await fetchRest(url, file, had, fetching)); ) {
    const size = await arrived();
    if (size <= had) throw new Error(`The download from ${new URL(url).host} broke off. Try again later.`);
    had = size;
  }
}

/** Downloads the missing part of a file. Returns false if the connection was lost. */
async function fetchRest(url: string, file: string, had: number, fetching: Fetching): Promise<boolean> {
  const { onBytes, signal } = fetching;
  const answer = await fetchSafely(url, { ...fetching, ...(had && { headers: { range: `bytes=${had}-` } }) });
  // Range not satisfiable: the file was already complete. Happens only if its size is unknown.
  if (had && answer.status === 416) {
    await answer.body?.cancel();
    return true;
  }
  const { host } = new URL(url);
  if (!answer.ok || !answer.body) throw new RefusedDownload(host, answer.status);
  const isRest = answer.status === 206;
  let bytes = isRest ? had : 0;
  const counted = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      bytes += chunk.length;
      onBytes(bytes);
      done(null, chunk);
    },
  });
  const target = createWriteStream(file, { flags: isRest ? "a" : "w" });
  try {
    await pipeline(Readable.fromWeb(answer.body as ReadableStream), counted, target, { ...(signal && { signal }) });
    return true;
  } catch (error) {
    signal?.throwIfAborted();
    // File system errors have an `errno`; network errors don't.
    if ((error as NodeJS.ErrnoException).errno !== undefined) throw error;
    return false;
  }
}

/** Follows redirects, but never from HTTPS to HTTP: an attacker in the network could replace the file. */
export async function fetchSafely(
  url: string,
  { headers = {}, signal, fetch = globalThis.fetch }: Pick<Fetching, "signal" | "fetch"> & { headers?: Record<string, string> },
): Promise<Response> {
  let at = url;
  for (let hop = 0; hop < MAX_HOPS; hop++) {
    const answer = await fetch(at, { headers, redirect: "manual", signal: signal ?? null }).catch(() => null);
    signal?.throwIfAborted();
    if (!answer) throw new Error(`${new URL(at).host} can't be reached. Try again later.`);
    const next = answer.status >= 300 && answer.status < 400 ? answer.headers.get("location") : null;
    if (!next) return answer;
    await answer.body?.cancel();
    const to = new URL(next, at).href;
    if (at.startsWith("https:") && !to.startsWith("https:")) {
      throw new Error(`The download from ${new URL(url).host} led to an address without encryption, so it was not used.`);
    }
    at = to;
  }
  throw new Error(`The download from ${new URL(url).host} led round in circles. Try again later.`);
}

/** Returns the digest as hexadecimal text. */
export async function digestOfFile(file: string, algorithm: string, signal?: AbortSignal): Promise<string> {
  const hash = createHash(algorithm);
  await pipeline(createReadStream(file), hash, { ...(signal && { signal }) });
  return hash.digest("hex");
}
