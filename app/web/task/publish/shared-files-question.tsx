/*
 * Asks which of the files that no page links to may be published, and passes the choice back
 * through the pending question's answer callback. The outer component reads that question from the
 * publishing progress and renders nothing while there is none. The inner one keeps a draft map
 * from path to boolean, which ticking changes only locally. Publishing answers with the whole map,
 * unticked paths included, while cancelling or closing answers null.
 */
import { useState } from "react";
import { Button, Checkbox, Dialog } from "../../ui/index.ts";
import { useFilesQuestion } from "./progress.ts";

/**
 * Dialog: which of the files that no page links to become public. By default, none do. Rendered above every page, because publishing
 * continues while the person looks at other pages.
 */
export function SharedFilesQuestion() {
  const question = useFilesQuestion();
  // The key remounts the dialog when the question is for another folder, so its ticks start from
  // that folder's files rather than the previous draft.
  return question && <Question key={question.folder} {...question} />;
}

const ONE = "it. Tick it if your site needs it: everybody will be able to read it. Otherwise it stays on this computer.";
const SEVERAL = "them. Tick what your site needs: everybody will be able to read it. The others stay on this computer.";

function Question({ name, files, answer }: NonNullable<ReturnType<typeof useFilesQuestion>>) {
  const [shared, setShared] = useState(files);
  const paths = Object.keys(files);
  const isOne = paths.length === 1;
  // With three paths and two ticked, this is 2: the button offers "these 2 files" and the "All 3
  // files" box stays unticked.
  const count = paths.filter((path) => shared[path]).length;
  return (
    <Dialog
      open
      interrupts
      scrolls
      closesOutside={false}
      onOpenChange={() => answer(null)}
      title={isOne ? "Is this file for everybody?" : "Are these files for everybody?"}
      description={`No page of your site “${name}” leads to ${isOne ? ONE : SEVERAL}`}
      footer={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button variant="primary" onClick={() => answer(shared)}>
            {count
              ? `Publish with ${count === 1 ? "this file" : `these ${count} files`}`
              : `Publish without ${isOne ? "it" : "them"}`}
          </Button>
        </>
      }
    >
      <div className="grid gap-2.5 wrap-anywhere">
        {paths.length > 1 && (
          <Checkbox
            className="border-b border-line pb-2.5"
            label={`All ${paths.length} files`}
            checked={count === paths.length}
            onCheckedChange={(all) => setShared(Object.fromEntries(paths.map((path) => [path, all])))}
          />
        )}
        {paths.map((path) => (
          <Checkbox
            key={path}
            label={path}
            checked={shared[path] === true}
            onCheckedChange={(is) => setShared({ ...shared, [path]: is })}
          />
        ))}
      </div>
    </Dialog>
  );
}
