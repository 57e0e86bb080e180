import { useEffect, useState, useSyncExternalStore } from "react";
import { createListeners } from "../../common/listeners.ts";
import type { AccountStub } from "./session/rpc-session.ts";

export const AVATAR_SIZE = 256;
export const AVATAR_MAX_BYTES = 50 * 1024;
export const AVATAR_CACHE_LIMIT = 100;

/** Crops and scales an image to a square JPEG below the size limit. */
export async function prepareAvatarImage(file: Blob): Promise<Uint8Array> {
  const image = await createImageBitmap(file);
  const canvas = Object.assign(document.createElement("canvas"), { width: AVATAR_SIZE, height: AVATAR_SIZE });
  try {
    const context = canvas.getContext("2d");
    if (!context) throw new Error("Failed to get 2D canvas context");
    // JPEG has no transparency: without a white background, transparent areas would be black.
    context.fillStyle = "white";
    context.fillRect(0, 0, AVATAR_SIZE, AVATAR_SIZE);
    const side = Math.min(image.width, image.height);
    const [left, top] = [(image.width - side) / 2, (image.height - side) / 2];
    context.drawImage(image, left, top, side, side, 0, 0, AVATAR_SIZE, AVATAR_SIZE);
  } finally {
    image.close();
  }
  const encode = async (quality: number) => {
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/jpeg", quality));
    if (!blob) throw new Error("Failed to encode image (canvas.toBlob returned null)");
    return blob;
  };
  for (const quality of [0.85, 0.75, 0.65, 0.55, 0.45, 0.35]) {
    const blob = await encode(quality);
    if (blob.size <= AVATAR_MAX_BYTES) return new Uint8Array(await blob.arrayBuffer());
  }
  return new Uint8Array(await (await encode(0.2)).arrayBuffer());
}

// Cache of avatar object URLs by user id, in insertion order. Null means that the person has no avatar.
const pictures = new Map<string, string | null>();
const requests = new Map<string, Promise<string | null>>();
const versions = new Map<string, number>();
const { subscribe, tell } = createListeners();

function forget(userId: string) {
  const picture = pictures.get(userId);
  if (picture) URL.revokeObjectURL(picture);
  pictures.delete(userId);
}

function keep(userId: string, picture: string | null) {
  if (!pictures.has(userId) && pictures.size >= AVATAR_CACHE_LIMIT) forget(pictures.keys().next().value!);
  else forget(userId);
  pictures.set(userId, picture);
}

function load(api: AccountStub, userId: string): Promise<string | null> {
  const running = requests.get(userId);
  if (running) return running;
  const request = Promise.resolve(api.getAvatar(userId))
    .then(
      (bytes) => (bytes.length ? URL.createObjectURL(new Blob([bytes as BlobPart], { type: "image/jpeg" })) : null),
      () => null,
    )
    .then((picture) => {
      if (requests.get(userId) !== request) {
        // Race condition: the avatar was invalidated during this request, and a newer request replaces it.
        if (picture) URL.revokeObjectURL(picture);
        return null;
      }
      requests.delete(userId);
      keep(userId, picture);
      return picture;
    });
  requests.set(userId, request);
  return request;
}

/** Returns the object URL of a person's avatar; null while loading and for people without one. */
export function useAvatarUrl(api: AccountStub, userId: string | null | undefined): string | null {
  const [shown, setShown] = useState<string | null>(null);
  const version = useSyncExternalStore(subscribe, () => versions.get(userId ?? "") ?? 0);
  // `version` is a dependency because each new version is another image.
  useEffect(() => {
    if (!userId) return setShown(null);
    const known = pictures.get(userId);
    if (known !== undefined) return setShown(known);
    let current = true;
    load(api, userId).then((picture) => current && setShown(picture));
    return () => {
      current = false;
    };
  }, [api, userId, version]);
  return shown;
}

/** Removes a changed avatar from the cache. All components that show it load it again. */
export function invalidateAvatar(userId: string): void {
  forget(userId);
  requests.delete(userId);
  versions.set(userId, (versions.get(userId) ?? 0) + 1);
  tell();
}
