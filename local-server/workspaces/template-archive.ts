/*
 * Packs a blueprint with its files and optional screenshot into one compressed stream, and reads
 * such a stream back. Reading runs in stages: `bytesOf` collects the input up to a size limit,
 * `unpack` decompresses and parses it, and `readArchive` copies the known fields one by one. Input
 * that is too large or unrecognisable ends in a `PublicError`, while a single bad field is cut,
 * replaced by a default or dropped.
 */
import { promisify } from "node:util";
import { gunzip, gzip } from "node:zlib";
import type { Blueprint, BlueprintBinding } from "../../server-api/index.ts";
import { isConnectionName } from "../apps/app-connections.ts";
import { countJsonParts, MAX_PARTS } from "../json-parts.ts";
import { PublicError } from "../public-error.ts";

/** The content of a blueprint file. */
export type Archive = {
  metadata: Omit<Blueprint["metadata"], "lastUpdated">;
  /** The id of the output kind on the server that wrote the file. Empty if the app has none. */
  kind: string;
  /** Time in ms since 1970. */
  updated: number;
  files: Record<string, string>;
  /** A JPEG image, or null. */
  screenshot: Buffer | null;
};

const FORMAT = "velmo-template";
/** Maximum size in bytes, both compressed and decompressed (zip bomb). */
const MAX_BYTES = 32 * 1024 * 1024;
const TOO_LARGE = "This file is too large for a template.";
const TYPES = ["gatekeeper", "aiModel", "agentSpawner", "ambient"] as const;

/** Creates a `.brimlo` file: JSON compressed with gzip, whose checksum detects damaged files. */
export async function writeArchive({ screenshot, ...archive }: Archive): Promise<ReadableStream<Uint8Array>> {
  // The screenshot becomes base64 because `JSON.stringify` would turn a Buffer into an object, and
  // `readArchive` accepts only a string there.
  const text = JSON.stringify({ format: FORMAT, ...archive, screenshot: screenshot?.toString("base64") ?? null });
  return new Blob([new Uint8Array(await promisify(gzip)(text))]).stream();
}

async function bytesOf(stream: ReadableStream<Uint8Array>): Promise<Buffer> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of stream) {
    // Counting before keeping the part means that no more than MAX_BYTES are ever collected,
    // whatever the length of the stream.
    size += part.length;
    if (size > MAX_BYTES) throw new PublicError(TOO_LARGE);
    parts.push(part);
  }
  return Buffer.concat(parts);
}

type Given = Record<string, unknown>;
/**
 * Arrays are excluded because `Object.entries` would otherwise treat their indexes as names.
 */
const isRecord = (value: unknown): value is Given => typeof value === "object" && value !== null && !Array.isArray(value);
const textIn = (value: unknown, most = 5_000) => (typeof value === "string" ? value.slice(0, most) : "");
const asRecord = (value: unknown): Given => (isRecord(value) ? value : {});

function bindingIn(given: Given): BlueprintBinding | null {
  const type = TYPES.find((known) => known === given.type);
  if (!type) return null;
  // Three cases: null stays null, a record is copied with both texts cut, and anything else, such
  // as a plain string, leaves the field out.
  const { suggestedModel: model } = given;
  return {
    type,
    title: textIn(given.title, 200),
    description: textIn(given.description),
    ...(typeof given.gatekeeperName === "string" && { gatekeeperName: given.gatekeeperName }),
    ...(typeof given.typeUrlPattern === "string" && { typeUrlPattern: given.typeUrlPattern }),
    ...(typeof given.resourceUrl === "string" && { resourceUrl: given.resourceUrl }),
    ...(model === null && { suggestedModel: null }),
    ...(isRecord(model) && { suggestedModel: { provider: textIn(model.provider), modelName: textIn(model.modelName) } }),
    ...(given.spawnerOnly === true && { spawnerOnly: true }),
  };
}

/** The JSON record in a compressed file. Empty if the file is damaged. */
async function unpack(packed: Buffer): Promise<Given> {
  try {
    const text = String(await promisify(gunzip)(packed, { maxOutputLength: MAX_BYTES }));
    // This has to come before `JSON.parse`, which would already build all the objects in memory.
    if (countJsonParts(text) > MAX_PARTS) throw new PublicError(TOO_LARGE);
    return asRecord(JSON.parse(text));
  } catch (error) {
    // Without this line, the error thrown in the `try` block above would be reported as a damaged
    // file.
    if (error instanceof PublicError) throw error;
    if ((error as NodeJS.ErrnoException).code === "ERR_BUFFER_TOO_LARGE") throw new PublicError(TOO_LARGE);
    // The empty record has no `format`, so `readArchive` rejects it.
    return {};
  }
}

/** Parses and validates a blueprint file. Ignores unknown fields. */
export async function readArchive(stream: ReadableStream<Uint8Array>): Promise<Archive> {
  const { metadata, kind, files, screenshot, updated, format } = await unpack(await bytesOf(stream));
  const texts = Object.entries(asRecord(files)).filter((file): file is [string, string] => typeof file[1] === "string");
  if (format !== FORMAT || !isRecord(metadata) || !texts.length)
    throw new PublicError("This file is no template, or it is damaged.");
  const output = asRecord(metadata.output);
  // One unusable binding is dropped without losing the others: `flatMap` adds one entry for
  // `[[name, read]]` and none for `[]`.
  const bindings = Object.entries(asRecord(metadata.bindings)).flatMap(([name, binding]) => {
    const read = isConnectionName(name) ? bindingIn(asRecord(binding)) : null;
    return read ? [[name, read]] : [];
  });
  // Numbers are brought into range: version 2.7 becomes 2, while -3 or "x" becomes 1. An `updated`
  // time in the future, or one that is missing, becomes the current time.
  return {
    metadata: {
      title: textIn(metadata.title, 200) || "Untitled template",
      description: textIn(metadata.description),
      version: Math.max(1, Math.floor(Number(metadata.version)) || 1),
      author: { name: textIn(asRecord(metadata.author).name, 60) || "Unknown" },
      ...(textIn(output.noun) && {
        output: { noun: textIn(output.noun, 60), plural: textIn(output.plural, 60), icon: textIn(output.icon, 60) },
      }),
      bindings: Object.fromEntries(bindings),
    },
    kind: textIn(kind, 60),
    updated: Math.min(Date.now(), Number(updated) || Date.now()),
    files: Object.fromEntries(texts),
    screenshot: typeof screenshot === "string" ? Buffer.from(screenshot, "base64") : null,
  };
}
