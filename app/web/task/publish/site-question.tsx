import { baseName } from "../../engine/paths.ts";
import { Button, Dialog } from "../../ui/index.ts";
import { useSiteQuestion } from "./progress.ts";

/**
 * Dialog: whether a folder's known site is updated. Shown if the folder was replaced since it was published: a restored backup should
 * update the site, another project must not.
 */
export function SiteQuestion() {
  const question = useSiteQuestion();
  if (!question) return null;
  const { folder, url, answer } = question;
  return (
    <Dialog
      open
      interrupts
      closesOutside={false}
      onOpenChange={() => answer(null)}
      title="Update your website?"
      description={`“${baseName(folder)}” was published at ${url}, but the folder has been replaced since. Update that website if this is the same project, for example from a backup.`}
      footer={
        <>
          <Button onClick={() => answer(null)}>Cancel</Button>
          <Button onClick={() => answer("new")}>Create a new website</Button>
          <Button variant="primary" onClick={() => answer("update")}>
            Update website
          </Button>
        </>
      }
    />
  );
}
