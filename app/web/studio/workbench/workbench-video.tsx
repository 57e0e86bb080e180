/*
 * Plays one video per panel tab, chosen with the file picker, by dropping a file, or from a typed
 * link. Files become object URLs, and links pass through `readVideoLink`, which decides whether
 * the address is played here, opened as a browser tab or refused. Both ways of playing meet in
 * `play`, which sets the source, clears the error and names the tab. The source lives only in the
 * component, so unmounting the tab loses the video.
 */
import { type DragEvent, type FormEvent, useEffect, useRef, useState } from "react";
import { Button, Notice, SingleFileInput, TextInput, Video } from "../../ui/index.ts";
import { type PanelTab, useWorkbench } from "./workbench.ts";

/** Matches URLs of video files by their extension. */
const VIDEO_FILE_PATTERN = /\.(?:mp4|m4v|webm|mov|ogv|ogg)(?:[?#].*)?$/i;

/** Parses a typed link. Returns a video to play, a page to open, or an error message. */
export function readVideoLink(typed: string): { video: string; title: string } | { page: string } | { error: string } {
  const text = typed.trim();
  const address = /^[a-z][a-z\d+.-]*:\/\//i.test(text) ? text : `https://${text}`;
  if (!URL.canParse(address)) return { error: "That is not a link." };
  const { protocol, pathname, href } = new URL(address);
  if (protocol !== "http:" && protocol !== "https:") return { error: "Only web links can be opened." };
  // The studio plays media only from encrypted connections (CSP). A browser tab has no such limit.
  if (!VIDEO_FILE_PATTERN.test(pathname) || protocol === "http:") return { page: href };
  const name = pathname.split("/").at(-1)!;
  try {
    // `decodeURIComponent` throws on a stray percent sign, as in "100%.mov". The raw name is then
    // used as the title.
    return { video: href, title: decodeURIComponent(name) || "Video" };
  } catch {
    return { video: href, title: name };
  }
}

/** Video player in the side panel, for a local file or a link. */
export function VideoTab({ tab }: { tab: PanelTab }) {
  const { open, setTitle, openPage } = useWorkbench();
  const [source, setSource] = useState<string | null>(null);
  const [link, setLink] = useState("");
  const [error, setError] = useState<string | null>(null);
  const [over, setOver] = useState(false);
  const picker = useRef<HTMLInputElement>(null);
  const player = useRef<HTMLVideoElement>(null);
  // A hidden video would go on playing, because `SidePanel` keeps video tabs mounted while it is
  // closed. Reopening the panel doesn't resume it.
  useEffect(() => {
    if (!open) player.current?.pause();
  }, [open]);
  // The cleanup runs when the source is replaced and when the tab unmounts. An object URL keeps
  // its file's data reachable until it is revoked; addresses from links need no release.
  useEffect(() => () => void (source?.startsWith("blob:") && URL.revokeObjectURL(source)), [source]);

  function play(address: string, title: string) {
    setSource(address);
    setError(null);
    setTitle(tab.id, title);
  }
  function playFile(file: File | undefined) {
    // There is no file when something else, such as selected text, was dropped.
    if (!file) return;
    // Browsers leave `type` empty for files they don't recognise, so the extension is accepted as
    // well. "clip.MOV" without a type passes. A refused file leaves the current video in place.
    if (!file.type.startsWith("video/") && !VIDEO_FILE_PATTERN.test(file.name)) setError(`${file.name} is not a video file.`);
    else play(URL.createObjectURL(file), file.name);
  }
  function openLink(event: FormEvent) {
    event.preventDefault();
    const found = readVideoLink(link);
    if ("error" in found) return setError(found.error);
    // The page opens in a tab of its own, and this tab keeps its form.
    if ("page" in found) return openPage(found.page);
    play(found.video, found.title);
  }
  // Cancelling `dragover` is what allows a drop here, and cancelling `drop` keeps the browser from
  // opening the file itself.
  const drag = (isOver: boolean) => (event: DragEvent) => {
    event.preventDefault();
    setOver(isOver);
  };

  // `pointer-events-none` on the drop hint keeps it from becoming the drag target, which would
  // fire `dragleave` as soon as it appears. The `key` on the video gives each source a new
  // element, so no playback state carries over.
  return (
    <section
      aria-label="Video"
      className="relative flex h-full flex-col"
      onDragOver={drag(true)}
      onDragLeave={drag(false)}
      onDrop={(event) => {
        drag(false)(event);
        playFile(event.dataTransfer.files[0]);
      }}
    >
      <SingleFileInput ref={picker} accept="video/*" aria-label="Video file" onFile={playFile} />
      {source ? (
        <>
          <header className="flex h-11 flex-none items-center gap-2 px-3">
            <Video className="size-4 flex-none" />
            <span className="min-w-0 flex-1 truncate">{tab.title}</span>
            <Button size="small" onClick={() => picker.current?.click()}>
              Open another…
            </Button>
          </header>
          {/* biome-ignore lint/a11y/useMediaCaption: the person's own file brings what captions it has */}
          <video
            ref={player}
            key={source}
            src={source}
            controls
            autoPlay
            className="min-h-0 w-full flex-1 bg-black object-contain"
            onError={() => setError("This video could not be played.")}
          />
        </>
      ) : (
        <div className="m-auto grid w-full max-w-90 justify-items-center gap-3 p-6 text-center">
          <Video className="size-6 text-ink-soft" />
          <Button variant="primary" onClick={() => picker.current?.click()}>
            Open a video file
          </Button>
          <p className="text-ink-soft">or drop one here, or paste a link</p>
          <form onSubmit={openLink} className="flex w-full gap-2">
            <TextInput
              aria-label="Link to a video"
              placeholder="https://…/video.mp4"
              value={link}
              onChange={({ currentTarget }) => setLink(currentTarget.value)}
            />
            <Button type="submit" disabled={!link.trim()}>
              Open
            </Button>
          </form>
        </div>
      )}
      {error && (
        <Notice tone="bad" className="m-2.5 flex-none">
          {error}
        </Notice>
      )}
      {over && (
        <p className="pointer-events-none absolute inset-2 grid place-content-center rounded-control border border-dashed border-line-strong bg-ground">
          Drop the video to play it
        </p>
      )}
    </section>
  );
}
