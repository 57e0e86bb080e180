/*
 * Offers the deletion of browsing data behind a confirmation dialog, and renders nothing without a
 * desktop bridge that supports it. The menu item opens the dialog, whose confirmation runs the
 * deletion through the bridge. A failure replaces the dialog's description, and success shows a
 * toast.
 */
import { type ReactNode, useState } from "react";
import { getDesktopBridge } from "../../foundation/desktop.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { addToast, ConfirmDialog, Ellipsis, IconButton, Menu, MenuItem } from "../../ui/index.ts";

const NOT_CLEARED = "Browsing data could not be cleared.";

/**
 * Menu with actions for all sites in the built-in browser, such as clearing browsing data. `children` are additional items for the current
 * page.
 */
export function BrowserActionsMenu({ children }: { children?: ReactNode }) {
  const browsing = getDesktopBridge()?.browsing;
  const [asking, setAsking] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  if (!browsing) return null;
  // Runs on opening and on closing, so a message from an earlier attempt never greets the person
  // when the dialog opens again.
  function ask(open: boolean) {
    setFailure(null);
    setAsking(open);
  }
  async function clear() {
    setFailure(null);
    try {
      const { ok, error } = await browsing!.clear();
      // A failure that the bridge reports becomes an exception, so it takes the same path as a
      // rejected call.
      if (!ok) throw new Error(error ?? NOT_CLEARED);
    } catch (error) {
      setFailure(errorMessageOr(error, NOT_CLEARED));
      // Without this, the success toast below would appear after a failure, and the promise handed
      // to the dialog would resolve.
      throw error;
    }
    addToast({ title: "Browsing data cleared", variant: "success" });
  }
  return (
    <>
      <Menu
        trigger={
          <IconButton type="button" label="More browser actions" size="small">
            <Ellipsis />
          </IconButton>
        }
      >
        {children}
        <MenuItem onSelect={() => ask(true)}>Clear browsing data</MenuItem>
      </Menu>
      <ConfirmDialog
        open={asking}
        onOpenChange={ask}
        role="alertdialog"
        danger
        title="Clear browsing data?"
        description={
          failure ? (
            <span role="alert" className="text-bad">
              {failure}
            </span>
          ) : (
            "This signs you out of the sites you signed in to in Velmo’s browser and in the live-site Preview, and removes their cookies and saved files. Velmo Code asks again before it uses a site. What you have written on open pages can be put back. Your Velmo account is not affected."
          )
        }
        confirmLabel="Clear data"
        busyLabel="Clearing…"
        onConfirm={clear}
      />
    </>
  );
}
