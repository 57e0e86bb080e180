/** Previews of files that aren't shown in the editor. */

import { type ReactNode, useEffect, useMemo, useState } from "react";
import { decodeText } from "../../common/decode-text.ts";
import { MarkdownMessage } from "../chat/markdown/markdown-text.tsx";
import { baseName } from "../engine/paths.ts";
import { decodeBase64 } from "../foundation/base64.ts";
import { isolatedPage } from "../foundation/isolated-page.ts";
import { lazyComponent } from "../foundation/lazy-component.tsx";
import { Button, ExternalLink, FileIcon, FolderOpen, useImageSource } from "../ui/index.ts";
import { type FileKind, fileKindWording } from "./file-kinds.ts";
import { type FilesBridge, failureText } from "./files-bridge.ts";
import { TablePreview } from "./table-preview.tsx";

/**
 * The import runs inside the callback, which keeps the PDF code out of the modules loaded with
 * this one.
 */
const PdfPreview = lazyComponent(() => import("./pdf-preview.tsx").then((module) => module.PdfPreview));

type Place = { files: FilesBridge; folder: string; path: string };

/** `text` is given for text files. Other files are read here, and again when `refreshKey` changes. */
type Shown = { kind: FileKind; text?: string; refreshKey?: unknown; onShowApp?: () => void };

/**
 * Picks the preview by kind; the first matching branch wins. Markdown and HTML are drawn from
 * `text` alone, with an empty string in its place if it is missing. Kinds that no branch takes,
 * such as images and PDFs, are read as bytes at the end.
 */
export function LocalFilePreview({ kind, text, refreshKey, onShowApp, ...place }: Place & Shown) {
  const name = baseName(place.path);
  if (kind === "markdown") {
    return (
      <div className="mx-auto max-w-[760px] p-6">
        <MarkdownMessage text={text ?? ""} />
      </div>
    );
  }
  if (kind === "html") {
    return (
      <div className="flex h-full flex-col">
        <p className="flex flex-none flex-wrap items-center gap-x-1 border-b border-line py-1 pr-1 pl-3 text-small text-ink-soft">
          <span className="py-1">Shown without its styles, scripts and linked images.</span>
          {onShowApp && (
            <Button size="small" variant="quiet" onClick={onShowApp}>
              See it in Preview
            </Button>
          )}
        </p>
        {/* The empty `sandbox` attribute blocks scripts, forms and navigation of the untrusted page. */}
        <iframe
          sandbox=""
          srcDoc={isolatedPage(text ?? "")}
          title={`Preview of ${name}`}
          className="block min-h-0 w-full flex-1"
          style={{ background: "#fff" }}
        />
      </div>
    );
  }
  // Only a missing `text` falls through to the reading of bytes; an empty string is still shown as
  // a table.
  if (kind === "table" && text !== undefined) return <TablePreview text={text} />;
  // An SVG drawn as an image runs no scripts and loads no outside files, unlike inline markup. The
  // encoding is needed because a raw `#` would end the data: `#fff` becomes `%23fff`.
  if (kind === "svg" && text !== undefined)
    return <ImagePreview source={`data:image/svg+xml;charset=utf-8,${encodeURIComponent(text)}`} path={place.path} />;
  if (kind === "external") return <ExternalFileNotice {...place} />;
  // The path as `key` gives each file its own state. Without it, the previous file's content would
  // appear under the new name until the new answer arrives.
  return <PreviewOfBytes key={place.path} {...place} kind={kind} refreshKey={refreshKey} />;
}

type PreviewAnswer = Awaited<ReturnType<NonNullable<FilesBridge["preview"]>>>;
const failed = (error: string) => ({ ok: false as const, error });

function PreviewOfBytes({ kind, refreshKey, ...place }: Place & { kind: FileKind; refreshKey: unknown }) {
  const { files, folder, path } = place;
  const [answer, setAnswer] = useState<PreviewAnswer | null>(null);
  // Images aren't decoded, because their base64 goes straight into a data URL. Their `bytes` stay
  // null, which leads them to `ImagePreview` below. The memo keeps the same array between renders
  // while the answer is unchanged.
  const bytes = useMemo(() => (kind !== "image" && answer?.ok ? decodeBase64(answer.base64) : null), [kind, answer]);
  useEffect(() => {
    if (!files.preview) return;
    let current = true;
    // Keep the previous object if the content is the same: otherwise the preview would render again and jump to the first page.
    const show = (next: PreviewAnswer) =>
      current && setAnswer((before) => (before?.ok && next.ok && before.base64 === next.base64 ? before : next));
    // A rejected call becomes an ordinary failed answer, so the rendering has to handle only one
    // form of failure.
    files.preview(folder, path).then(show, (error) => show(failed(failureText(error, "This file could not be read."))));
    // Drops a late answer after the file or `refreshKey` has changed. Otherwise a slow earlier
    // read could replace the result of a newer one.
    return () => {
      current = false;
    };
  }, [files, folder, path, refreshKey]);
  if (!files.preview) return <ExternalFileNotice {...place} reason="This version of the desktop app cannot show it here." />;
  if (!answer) return <p className="p-4 text-ink-soft">Loading the preview…</p>;
  if (!answer.ok) return <ExternalFileNotice {...place} reason={answer.error} />;
  if (!bytes) return <ImagePreview source={`data:${answer.mime};base64,${answer.base64}`} path={path} />;
  if (kind === "table") {
    // Fewer bytes than the answer states for the file mean that only its beginning arrived: with
    // 1,000 of 5,000, `isStart` is true. If the bytes can't be decoded as text, the notice with
    // its default wording takes the place of the table.
    const isStart = bytes.length < answer.bytes;
    const read = decodeText(bytes, isStart);
    return read ? <TablePreview text={read.text} isStart={isStart} /> : <ExternalFileNotice {...place} />;
  }
  // Replaces the answer with a failure, so the next render offers to open the file elsewhere. A
  // later read can still bring the preview back, because `show` keeps the previous answer only if
  // that one succeeded.
  const tellDamaged = () => setAnswer(failed("This PDF could not be shown: the file may be damaged or protected."));
  return (
    <PdfPreview
      meanwhile={<p className="p-4 text-ink-soft">Loading the preview…</p>}
      bytes={bytes}
      name={baseName(path)}
      onFailed={tellDamaged}
    />
  );
}

export function ImagePreview({ source, path }: { source: string; path: string }) {
  const image = useImageSource(source);
  const name = baseName(path);
  if (!image) return <p className="p-4 text-ink-soft">{name} could not be drawn: the file may be damaged.</p>;
  // The gradient draws a checkerboard of 10-pixel squares, four to each 20-pixel tile, so that
  // transparent areas of the image can be seen.
  return (
    <div
      className="grid size-full place-items-center p-4"
      style={{ background: "repeating-conic-gradient(var(--sunken) 0 25%, var(--ground) 0 50%) 0 0 / 20px 20px" }}
    >
      <img {...image} alt={name} className="max-h-full min-h-0 max-w-full object-contain" />
    </div>
  );
}

/**
 * Without a `reason`, the text is made from the file name: `report.docx` gives "A document: it
 * opens in the app your computer has for it."
 */
export function ExternalFileNotice({ reason, ...place }: Place & { reason?: ReactNode }) {
  return (
    <div className="grid h-full place-content-center justify-items-center gap-2 p-6 text-center">
      <FileIcon className="size-6 text-ink-faint" />
      <h3 className="font-medium [overflow-wrap:anywhere]">{baseName(place.path)}</h3>
      <p className="max-w-80 text-balance text-ink-soft">
        {reason ?? `${fileKindWording(place.path)}: it opens in the app your computer has for it.`}
      </p>
      <OpenExternallyButtons {...place} />
    </div>
  );
}

function OpenExternallyButtons({ files, folder, path }: Place) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Both methods are optional in the bridge. With neither, there is no button to show.
  if (!files.open && !files.reveal) return null;
  // Serves both buttons. `busy` disables the two together while a call runs. A refusal in the
  // answer and a thrown error end up in the same alert, and the next attempt clears it.
  async function run(work: NonNullable<FilesBridge["open"]>) {
    setBusy(true);
    setError(null);
    try {
      const answer = await work(folder, path);
      if (!answer.ok) setError(answer.error);
    } catch (error) {
      setError(failureText(error, "That did not work."));
    }
    setBusy(false);
  }
  return (
    <>
      <div className="mt-2 flex flex-wrap justify-center gap-2">
        {files.open && (
          <Button size="small" disabled={busy} onClick={() => void run(files.open!)}>
            <ExternalLink /> Open with default app
          </Button>
        )}
        {files.reveal && (
          <Button size="small" disabled={busy} onClick={() => void run(files.reveal!)}>
            <FolderOpen /> Show in folder
          </Button>
        )}
      </div>
      {error && (
        <p role="alert" className="text-bad">
          {error}
        </p>
      )}
    </>
  );
}
