/*
 * Offers the data that earlier changes took out of an app, and puts a chosen version back. A cheap
 * yes-or-no request decides whether the button appears at all, and the list itself is requested by
 * the popover's content. Restoring goes through a confirmation, and success closes the popover.
 * Both loading effects ignore answers that arrive after their cleanup.
 */
import type { RpcStub } from "capnweb";
import { useEffect, useState } from "react";
import type { Brimlo, SetAside, Workpiece } from "../../../../server-api/index.ts";
import { moment } from "../../conversation/change-rows.tsx";
import { confirmDataLoss } from "../../conversation/confirm-data-loss.ts";
import {
  errorMessageOr,
  friendlyErrorMessage,
  isConnectionError,
  isMissingMethodError,
  NOT_AVAILABLE_YET_MESSAGE,
} from "../../foundation/errors.ts";
import { addToast, Button, Notice, Popover, Skeleton } from "../../ui/index.ts";

/**
 * List of earlier versions of the app's data, with buttons to restore them. Hidden if there are none. `told` is a new object after each
 * change of the app.
 */
export function DataVersions({ app, told }: { app: RpcStub<Brimlo>; told: Workpiece }) {
  const [open, setOpen] = useState(false);
  const [some, setSome] = useState(false);
  // Asks again whenever `told` changes, because any change of the app may have set data aside.
  // After the first yes it stops asking, and nothing here sets `some` back to false. The version
  // line is keyed by app id, so another app starts afresh.
  useEffect(() => {
    if (some) return;
    let over = false;
    app.hasSetAside().then(
      (has) => !over && setSome(has),
      // The next session retries the request.
      (error: unknown) =>
        isConnectionError(error) || console.error("Failed to check for earlier versions of the app data:", error),
    );
    return () => {
      over = true;
    };
  }, [app, told, some]);
  if (!some) return null;
  return (
    <Popover
      label="Earlier entries"
      align="end"
      className="w-88 p-0"
      open={open}
      onOpenChange={setOpen}
      trigger={
        <button type="button" className="ml-auto flex-none hover:text-ink">
          Earlier entries
        </button>
      }
    >
      <List app={app} onDone={() => setOpen(false)} />
    </Popover>
  );
}

const sayWhose = ({ by }: SetAside) => (by ? `Before ${by}’s changes` : "Before somebody’s changes");
/**
 * Compares calendar days in local time: an entry from 23:50 yesterday gets the full format even if
 * it is only minutes old.
 */
function sayTime({ time }: SetAside): string {
  const isToday = time.toDateString() === new Date().toDateString();
  return isToday ? `Today ${time.toLocaleTimeString(undefined, { timeStyle: "short" })}` : moment.format(time);
}
/**
 * Two texts with `more` at 3 read “Ann”, “Bob” and 3 more. Without any texts it says "other
 * values".
 */
const sayTexts = ({ texts, more }: SetAside) =>
  texts.length ? `${texts.map((text) => `“${text}”`).join(", ")}${more ? ` and ${more} more` : ""}` : "other values";

function List({ app, onDone }: { app: RpcStub<Brimlo>; onDone: () => void }) {
  // Null while loading, a string if the request failed, otherwise the list. The rendering tells
  // the cases apart by type, so the message must stay a plain string.
  const [found, setFound] = useState<SetAside[] | string | null>(null);
  // Version being restored. Its button shows the progress, and all buttons are disabled meanwhile,
  // so that two restores can't overlap.
  const [busy, setBusy] = useState<number | null>(null);
  useEffect(() => {
    let over = false;
    app.listSetAside().then(
      (list) => !over && setFound(list),
      (error: unknown) =>
        !over &&
        setFound(
          isMissingMethodError(error) ? NOT_AVAILABLE_YET_MESSAGE : friendlyErrorMessage(error, "They can't be listed now."),
        ),
    );
    return () => {
      over = true;
    };
  }, [app]);
  // The request is made inside the callback, because `confirmDataLoss` supplies the `agreed` value
  // that it needs. A falsy result ends quietly with the list still open, and so does an error
  // after its toast. The `finally` block frees the buttons on every path, including the early
  // return.
  async function bringBack({ version }: SetAside) {
    setBusy(version);
    try {
      const question = { title: "Bring these entries back?", confirmLabel: "Bring them back", comesBack: true };
      if (!(await confirmDataLoss(question, (agreed) => app.bringBack(version, agreed)))) return;
      addToast({ title: "These entries are back", variant: "success" });
      onDone();
    } catch (error) {
      console.error("Failed to restore app data:", error);
      addToast({ title: "Couldn't bring them back", description: errorMessageOr(error, "Try again."), variant: "error" });
    } finally {
      setBusy(null);
    }
  }
  return (
    <>
      <div className="border-b border-line px-4 py-3">
        <h2 className="font-medium">Earlier entries</h2>
        <p className="mt-0.5 text-small text-ink-soft">
          What people, an agent or an accepted change took out of the app. Bringing it back sets the present entries aside.
        </p>
      </div>
      {found === null && <Skeleton className="m-4 h-9" />}
      {typeof found === "string" && <Notice className="m-4">{found}</Notice>}
      {found?.length === 0 && <p className="px-4 py-3 text-ink-soft">All that stood here earlier still does.</p>}
      {Array.isArray(found) && found.length > 0 && (
        <ul className="max-h-80 overflow-y-auto">
          {found.map((aside) => (
            <li key={aside.version} className="flex items-center gap-3 border-line px-4 py-2.5 not-first:border-t">
              <div className="min-w-0 flex-1">
                <p className="break-words">{sayWhose(aside)}</p>
                <p className="line-clamp-2 break-words text-small text-ink-faint">
                  {sayTime(aside)}: {sayTexts(aside)}
                </p>
              </div>
              <Button
                size="small"
                busy={busy === aside.version}
                disabled={busy !== null}
                aria-label={`Bring them back: ${sayWhose(aside)}, ${sayTime(aside)}: ${sayTexts(aside)}`}
                onClick={() => void bringBack(aside)}
              >
                Bring them back
              </Button>
            </li>
          ))}
        </ul>
      )}
    </>
  );
}
