/*
 * Asks a person without a session for a link, and navigates to the page that `parseSharedLink` and
 * `pageOfLink` make of it. Text that isn't recognised leads to an error toast and a rejected
 * promise instead.
 */
import { useNavigate } from "@tanstack/react-router";
import { NamePromptDialog } from "../../foundation/dialogs.tsx";
import { parseSharedLink } from "../../foundation/route-access.ts";
import { addToast } from "../../ui/index.ts";
import { pageOfLink } from "./palette-items.ts";

const MAX_LINK_LENGTH = 2_000;

/** The search for signed-out people: opens a link that the person has received. */
export function OpenLinkDialog({ onClose }: { onClose: () => void }) {
  const navigate = useNavigate();
  async function open(text: string) {
    const link = parseSharedLink(text);
    if (link) return void navigate(pageOfLink(link));
    addToast({
      title: "This isn’t a link to something in Velmo",
      description: "Paste the whole link, as you received it.",
      variant: "error",
    });
    // After the toast alone, `open` would resolve as it does for a valid link. Throwing makes the
    // promise that `save` returns reject.
    throw new Error("Not a link of this application");
  }
  return (
    <NamePromptDialog
      title="Open a link"
      description="Paste a link that somebody sent you. To search your own work, sign in."
      label="Link"
      placeholder="https://…"
      confirmLabel="Open"
      maxLength={MAX_LINK_LENGTH}
      save={open}
      onClose={onClose}
    />
  );
}
