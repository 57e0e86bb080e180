/*
 * Provides a button that hands a file to the desktop shell and reports failures as a toast.
 */
import { baseName } from "../engine/paths.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { addToast, Button, ExternalLink, Tooltip } from "../ui/index.ts";
import { getLocalFilesBridge } from "./files-bridge.ts";

/** Opens a file in the operating system's default app. */
export function OpenFileButton({ folder, path }: { folder: string; path: string }) {
  // Missing in a browser and in a shell without this function; the button is then left out.
  const open = getLocalFilesBridge()?.open;
  if (!open) return null;
  const name = baseName(path);
  // Serves both ways to fail: an answer that is not ok, and a rejected call.
  const fail = (description: string) => addToast({ title: `Could not open ${name}`, description, variant: "error" });
  return (
    <Tooltip label="Open with default app">
      <Button
        size="small"
        aria-label={`Open ${name}`}
        onClick={() =>
          open(folder, path).then(
            (answer) => void (answer.ok || fail(answer.error)),
            (error) => void fail(errorMessageOr(error, "That did not work.")),
          )
        }
      >
        <ExternalLink /> Open
      </Button>
    </Tooltip>
  );
}
