import { useState } from "react";
import { FileText } from "../../ui/index.ts";
import type { UserBlock } from "../timeline.ts";

/** What the person asked, with the pictures and files that went along. */
export function SentMessage({ block: { text, pictures = [], files = [] } }: { block: UserBlock }) {
  return (
    <div className="ml-auto grid max-w-[85%] justify-items-end gap-2">
      {pictures.length > 0 && (
        <div className="flex flex-wrap justify-end gap-2">
          {pictures.map(({ url, filename = "Attached picture" }, index) => (
            <img
              key={index}
              src={url}
              alt={filename}
              title={filename}
              className="max-h-60 max-w-full rounded-card border border-line object-contain"
            />
          ))}
        </div>
      )}
      {files.length > 0 && <SentFileList files={files} />}
      {text && (
        <p className="rounded-2xl rounded-br-[4px] bg-tint px-[15px] py-[11px] text-read leading-[22px] whitespace-pre-wrap [overflow-wrap:anywhere]">
          {text}
        </p>
      )}
    </div>
  );
}

const FEW = 8;

function SentFileList({ files }: { files: readonly { path: string }[] }) {
  const [all, setAll] = useState(false);
  return (
    <section aria-label="Sent files" className="grid min-w-0 justify-items-end gap-1">
      <h3 className="text-small font-normal text-ink-faint">Sent files</h3>
      <ul className="flex min-w-0 flex-wrap justify-end gap-1.5">
        {(all ? files : files.slice(0, FEW)).map(({ path }, index) => (
          <li
            key={index}
            title={path}
            className="flex max-w-full min-w-0 items-center gap-1.5 rounded-control border border-line px-2 py-1 text-small"
          >
            <FileText className="size-3.5 text-ink-soft" />
            <span className="truncate">{path}</span>
          </li>
        ))}
      </ul>
      {files.length > FEW && (
        <button type="button" className="text-small text-ink-soft underline underline-offset-3" onClick={() => setAll(!all)}>
          {all ? "Show fewer" : `Show all ${files.length}`}
        </button>
      )}
    </section>
  );
}
