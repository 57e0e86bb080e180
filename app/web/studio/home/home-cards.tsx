/*
 * Provides the brand heading, the cards and the drop zone of the home page. The cards only
 * navigate or call back; what opens next is up to the page that renders them. The drop zone brings
 * clicked and dropped files together into one callback, so its user needn't know which way they
 * came.
 */
import { Link } from "@tanstack/react-router";
import { type ReactNode, useRef } from "react";
import { FileInput, useDropZone } from "../../chat/file-chooser.tsx";
import { useSiteName } from "../../foundation/server-config.tsx";
import { ArrowUpRight, FileUp, Play, VelmoMark, Wordmark } from "../../ui/index.ts";

export function StudioBrandMark() {
  return (
    <h1 className="flex min-w-0 items-center gap-3.5">
      <VelmoMark />
      <Wordmark name={useSiteName()} className="truncate" />
    </h1>
  );
}

/**
 * A link and not a button, unlike the picker cards: it goes straight to the studio page with
 * "video" as its `kind` parameter.
 */
export function CreateVideoCard() {
  return (
    <Link to="/studio/$kind" params={{ kind: "video" }} className="home-video">
      <span className="ui-tile size-9">
        <Play />
      </span>
      <span>
        <b className="block">Create your video</b>
        <span className="text-small text-ink-soft">Make one from a sentence</span>
      </span>
    </Link>
  );
}

/**
 * `autoFocus` and `onClick` are passed on to the button together as the rest of the props. A new
 * field must be destructured in the card, or it ends up as an attribute of the button element.
 */
type CardProps = {
  icon: ReactNode;
  title: string;
  subtitle: string;
  art: ReactNode;
  /** Set when the person returns from the dialog that this card opened. */
  autoFocus: boolean;
  onClick: () => void;
};

/** Card on the home page that opens a picker. */
export function StudioHomeCard({ icon, title, subtitle, art, ...button }: CardProps) {
  return (
    <button type="button" className="home-card" {...button}>
      <span className="flex items-center gap-1.5 text-read font-semibold">
        <span className="text-ink-soft">{icon}</span>
        {title}
        <ArrowUpRight className="size-3.5" />
      </span>
      <span className="text-ink-soft">{subtitle}</span>
      {art}
    </button>
  );
}

/** Illustration of the Build card: a technical drawing. */
export const BuildCardArt = () => (
  <svg className="home-card-art" width="144" height="78" viewBox="0 0 144 78" aria-hidden="true">
    <path d="M15.5 0v78m30-78v78m30-78v78m30-78v78m30-78v78M0 15.5h144m-144 30h144m-144 30h144" />
    <g className="home-card-ink">
      <circle cx="75.5" cy="45.5" r="30" />
      <circle cx="75.5" cy="45.5" r="15" />
      <path strokeDasharray="3 3" d="M75.5 3v78M34 45.5h83" />
    </g>
  </svg>
);

/** Illustration of the Create card: fanned-out pages. */
export const CreateCardArt = () => (
  <svg className="home-card-art home-card-ink" width="124" height="66" viewBox="0 0 124 66" aria-hidden="true">
    {[
      [-10, 28],
      [0, 52],
      [10, 78],
    ].map(([angle, x]) => (
      <rect key={angle} x={x! - 24} y={5.5} width={48} height={84} rx={5} transform={`rotate(${angle} ${x} 48)`} />
    ))}
  </svg>
);

/** Drop zone for files and folders. */
export function LocalFileDropZone({ onFiles }: { onFiles: (files: readonly File[]) => void }) {
  // Refers to the file input that is rendered beside the button. A click on the button is
  // forwarded to it, which opens the browser's file dialog.
  const chooser = useRef<HTMLInputElement>(null);
  // An empty selection stops here, so `onFiles` gets at least one file in each call.
  const take = (files: readonly File[]) => files.length && onFiles(files);
  // `folders` holds one list of files per folder, and the grouping is dropped: the files [a] and
  // the folders [[b, c], [d]] arrive as [a, b, c, d].
  const drop = useDropZone(true, ({ files, folders }) => take([...files, ...folders.flat()]));
  // `data-over` is present with an empty value while something is dragged over the button, and
  // absent otherwise, so styles can test for the attribute alone.
  return (
    <>
      <button
        type="button"
        {...drop.handlers}
        data-over={drop.over ? "" : undefined}
        className="home-drop"
        onClick={() => chooser.current?.click()}
      >
        <FileUp className="mb-2.5 size-6 text-ink-soft" />
        <b className="text-[14px]">Start from a local file</b>
        <span className="text-ink-soft">Click or drag local files here</span>
      </button>
      <FileInput inputRef={chooser} onFiles={take} />
    </>
  );
}
