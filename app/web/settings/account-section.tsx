/*
 * Shows the signed-in person's photo, display name, e-mail address and user id, and lets them
 * change the first two. The user comes from the session, so a saved name reaches the page by
 * reloading that user rather than by a local copy. The photo takes another path: a change
 * invalidates the cached avatar for the user id, while a local preview covers the saved picture.
 * Each editable row keeps its own busy flag and reports success or failure in a toast.
 */
import { type SyntheticEvent, useEffect, useRef, useState } from "react";
import { invalidateAvatar, prepareAvatarImage, useAvatarUrl } from "../foundation/avatars.ts";
import { copyToClipboard } from "../foundation/clipboard.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import {
  addToast,
  Button,
  Camera,
  Check,
  Copy,
  IconButton,
  Notice,
  Pencil,
  SingleFileInput,
  Skeleton,
  Spinner,
  TextInput,
  User,
  X,
} from "../ui/index.ts";
import { SettingsPanel, SettingsRow } from "./panel.tsx";

/** The person's photo, name and e-mail address. */
export function AccountSection() {
  // A loaded user wins over a failure, so the error notice is shown only when there is no user at
  // all. With neither, the skeleton stands in.
  const { currentUser, userFailed, reloadUser } = useAuthenticatedApi();
  return (
    <SettingsPanel title="Account">
      {currentUser ? (
        <>
          <Photo userId={currentUser.id} name={currentUser.name} />
          <DisplayName name={currentUser.name} />
          {currentUser.email && (
            <SettingsRow label={<span className="text-ink-soft">Email</span>}>{currentUser.email}</SettingsRow>
          )}
          <UserId id={currentUser.id} />
        </>
      ) : userFailed ? (
        <Notice tone="bad" className="m-5" action={<Button onClick={reloadUser}>Try again</Button>}>
          Failed to load user information
        </Notice>
      ) : (
        <div role="status" aria-label="Loading profile…" className="p-5">
          <Skeleton className="h-14" />
        </div>
      )}
    </SettingsPanel>
  );
}

function Photo({ userId, name }: { userId: string; name: string }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const saved = useAvatarUrl(authenticatedApi, userId);
  /** The new photo's object URL, shown until the upload has finished. */
  const [preview, setPreview] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  const chooser = useRef<HTMLInputElement>(null);
  // Revokes the old object URL when another preview replaces it and when the row unmounts. The
  // browser would otherwise keep the picture's bytes in memory as long as the document lives.
  useEffect(() => () => URL.revokeObjectURL(preview ?? ""), [preview]);
  // A preview covers the saved picture. It stays after a successful upload, and is dropped when a
  // change fails or the photo is removed.
  const shown = preview ?? saved;

  // Shared course of both changes. `work` does the request, and whatever it throws ends here as a
  // log entry and a toast, which is why the callers can discard the promise with `void`.
  async function change(work: () => Promise<void>, done: string, failed: string) {
    setBusy(true);
    try {
      await work();
      // Comes after `work`, so the cached avatar is given up only once the server has accepted the
      // change.
      invalidateAvatar(userId);
      addToast({ title: done, variant: "success" });
    } catch (error) {
      console.error(`${failed}:`, error);
      // Falls back to the saved picture, since the previewed one didn't get through.
      setPreview(null);
      addToast({ title: failed, variant: "error" });
    } finally {
      // Runs on both paths. If it were skipped after an error, the photo's buttons would stay
      // disabled.
      setBusy(false);
    }
  }
  function upload(file: File) {
    // The input's `accept` is only a hint to the file dialog, and a person can still pick
    // something else. A PDF, with type "application/pdf", is turned down here before the row
    // becomes busy or a request is sent.
    if (!file.type.startsWith("image/")) return addToast({ title: "Please select an image file", variant: "error" });
    // Preparing comes first, so a file that can't be prepared never gets a preview. After that the
    // same bytes are shown and sent, and the person sees the result while the upload is still
    // running.
    const send = async () => {
      const picture = await prepareAvatarImage(file);
      setPreview(URL.createObjectURL(new Blob([picture as BlobPart], { type: "image/jpeg" })));
      await authenticatedApi.setAvatar(picture);
    };
    void change(send, "Avatar updated", "Failed to upload avatar");
  }
  const remove = async () => {
    await authenticatedApi.setAvatar(null);
    // Without this, a photo uploaded earlier in the same visit would stay on screen after its
    // removal, because the preview takes precedence over the saved address.
    setPreview(null);
  };
  // The round photo and the button beside it both open the one file input below.
  const choose = () => chooser.current?.click();
  return (
    <div className="flex flex-wrap items-center gap-4 p-5">
      <button
        type="button"
        aria-label={shown ? "Change photo" : "Upload photo"}
        disabled={busy}
        onClick={choose}
        className="group relative grid size-14 flex-none place-content-center overflow-hidden rounded-full bg-tint text-ink-soft"
      >
        {shown ? <img src={shown} alt="" className="absolute inset-0 size-full object-cover" /> : <User className="size-6" />}
        <span
          className={`absolute inset-0 grid place-content-center bg-[#17171799] text-white transition-opacity ${busy ? "" : "opacity-0 group-hover:opacity-100 group-focus-visible:opacity-100"}`}
        >
          {busy ? <Spinner /> : <Camera className="size-5" />}
        </span>
      </button>
      <div className="min-w-0 flex-1">
        <p className="truncate text-[15px] font-semibold">{name}</p>
        <p className="text-small text-ink-soft">{shown ? "JPG, PNG or WebP" : "Click the avatar to upload a new photo"}</p>
      </div>
      {shown && (
        <Button
          variant="quiet"
          className="text-bad"
          disabled={busy}
          onClick={() => void change(remove, "Profile photo removed", "Failed to remove profile photo")}
        >
          Remove photo
        </Button>
      )}
      <Button disabled={busy} onClick={choose}>
        {shown ? "Change photo" : "Upload photo"}
      </Button>
      <SingleFileInput ref={chooser} accept="image/*" aria-label="Photo" onFile={upload} />
    </div>
  );
}

/**
 * `typed` decides what the row shows: null gives the name with a pencil, a string gives the form.
 * An empty string still counts as editing, so clearing the field doesn't close it.
 */
function DisplayName({ name }: { name: string }) {
  const { authenticatedApi, reloadUser } = useAuthenticatedApi();
  /** Null while the name isn't being edited. */
  const [typed, setTyped] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);
  async function save(event: SyntheticEvent) {
    // Serves two kinds of event. For the form's submit it stops the page from reloading, and for
    // the Enter key it keeps the browser from submitting the form a second time.
    event.preventDefault();
    // The text field stays usable during a request, so another Enter can arrive here while the
    // first save is running.
    if (busy) return;
    // "  Ana " is saved as "Ana", while a name of spaces alone becomes empty and gets the message
    // below instead of a request.
    const next = typed?.trim();
    if (!next) return addToast({ title: "Display name cannot be empty", variant: "error" });
    setBusy(true);
    try {
      await authenticatedApi.setOwnDisplayName(next);
      reloadUser();
      // Reached only after the server has accepted the name. On a failure the field stays open
      // with the text, ready for another try.
      setTyped(null);
      addToast({ title: "Display name updated", variant: "success" });
    } catch (error) {
      console.error("Failed to update display name:", error);
      addToast({ title: "Failed to update display name", variant: "error" });
    } finally {
      setBusy(false);
    }
  }
  return (
    <SettingsRow label={<span className="text-ink-soft">Display name</span>}>
      {typed === null ? (
        <>
          <span className="min-w-0 flex-1 truncate">{name}</span>
          <IconButton label="Edit display name" className="-mr-2" onClick={() => setTyped(name)}>
            <Pencil />
          </IconButton>
        </>
      ) : (
        <form onSubmit={save} className="flex min-w-0 flex-1 items-center gap-2">
          <TextInput
            autoFocus
            aria-label="Display name"
            placeholder="Enter display name"
            className="h-8"
            maxLength={100}
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
            onKeyDown={(event) => {
              // Drops the typed text. The pencil starts again from the current name.
              if (event.key === "Escape") setTyped(null);
              // A form with a disabled submit button fires no `submit` event on Enter: call `save` to show what is missing.
              if (event.key === "Enter") void save(event);
            }}
          />
          <Button type="submit" variant="primary" aria-label="Save display name" busy={busy} disabled={!typed.trim()}>
            {!busy && <Check />}
            Save
          </Button>
          <IconButton label="Cancel" className="-mr-2" disabled={busy} onClick={() => setTyped(null)}>
            <X />
          </IconButton>
        </form>
      )}
    </SettingsRow>
  );
}

function UserId({ id }: { id: string }) {
  // A failed copy is expected as a falsy result, which picks the error toast.
  const copy = async () =>
    addToast(
      (await copyToClipboard(id))
        ? { title: "User ID copied", variant: "success" }
        : { title: "Failed to copy", variant: "error" },
    );
  return (
    <SettingsRow label={<span className="text-ink-soft">User ID</span>}>
      <span className="min-w-0 flex-1 truncate font-mono text-small">{id}</span>
      <IconButton label="Copy user ID" className="-mr-2" onClick={() => void copy()}>
        <Copy />
      </IconButton>
    </SettingsRow>
  );
}
