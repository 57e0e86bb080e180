import { useState } from "react";
import { Button, Checkbox, Dialog } from "../../ui/index.ts";
import type { Sharing } from "./publish-folder.ts";

type Props = { files: Sharing; answer: (files: Sharing | null) => void };

/** Asks which of the documents to which no page leads are to go online. Unless somebody says so, none does. */
export function SharedFilesQuestion({ files, answer }: Props) {
  const [shared, setShared] = useState(files);
  const paths = Object.keys(files);
  const count = paths.filter((path) => shared[path]).length;
  return (
    <Dialog
      open
      scrolls
      closesOutside={false}
      onOpenChange={() => answer(null)}
      title="Are these files for everybody?"
      description="No page of your site leads to them. Everybody will be able to read the files that you tick. The others stay on this computer."
      footer={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button variant="primary" onClick={() => answer(shared)}>
            {count ? `Publish with ${count === 1 ? "this file" : `these ${count} files`}` : "Publish without them"}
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
