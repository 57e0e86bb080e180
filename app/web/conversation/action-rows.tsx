/** Chat rows for the agent's requests: approve an action in an external service, or set up a connection. */
import { useState } from "react";
import type { ChatMessage } from "../../../server-api/index.ts";
import { MarkdownText, markdownContent } from "../chat/markdown/markdown-text.tsx";
import { safeHttpUrl } from "../chat/markdown/safe-http-url.ts";
import { HookToggle } from "../connections/hooks.tsx";
import { VendorLogoTile } from "../connections/logo-tile.tsx";
import { NewConnectionDialog } from "../connections/new-connection-dialog.tsx";
import { VendorLogo } from "../connections/vendor-logo.tsx";
import { errorMessageOr } from "../foundation/errors.ts";
import type { WorkspaceStub } from "../foundation/open-workspace.ts";
import { addToast, Button, Check, Eye, X, Zap } from "../ui/index.ts";
import { ActionQuestion } from "./action-decisions.tsx";
import { StepRow } from "./tool-call-rows.tsx";

type ActionEntry = Extract<ChatMessage, { type: "action" }>;
type RequestEntry = Extract<ChatMessage, { type: "connectionRequest" }>;

/**
 * Shows the title as a link only if `safeHttpUrl` returns an address for the URL, and as plain
 * text otherwise. Without a title nothing appears, even if there is a URL, which is why
 * `ConnectionRequest` passes the URL as a substitute title.
 */
export function ResourceLine({ title, url }: { title?: string; url?: string }) {
  const address = url && safeHttpUrl(url);
  if (!title) return null;
  if (!address) return <span className="text-small text-ink-soft">{title}</span>;
  return (
    <a href={address} target="_blank" rel="noopener noreferrer" className="text-small text-ink-soft underline underline-offset-3">
      {title}
    </a>
  );
}

/** Label for the result of a request that is no longer pending. */
export const decisionWord = (agreed: boolean, { interrupted }: { interrupted?: boolean }, yes = "Approved") =>
  agreed ? yes : interrupted ? "Interrupted" : "Denied";

/**
 * Chooses the form of the row from the type and state of an action, and the order of the checks
 * matters. An observation comes first, whatever its state, because it asks for no decision. An
 * approved hook must come before the check for settled actions, which would otherwise show it as a
 * plain step without its toggle. What remains is pending and gets the approval prompt.
 */
export function ActionRow({ entry: { actionLog: action }, overseer }: { entry: ActionEntry; overseer: WorkspaceStub }) {
  const { state, description, resourceTitle, resourceUrl } = action;
  // Details for every form except the approval prompt, which shows the description itself as plain
  // text. The height is limited, so a long description scrolls inside its box.
  const about = (
    <div className="grid gap-1.5">
      <ResourceLine title={resourceTitle} url={resourceUrl} />
      {description.description && (
        <div className={`${markdownContent} max-h-50 overflow-y-auto rounded-control bg-sunken px-3 py-2`}>
          <MarkdownText text={description.description} breaks />
        </div>
      )}
    </div>
  );
  if (action.type === "observation") {
    return (
      <StepRow Sign={Eye} label={description.title}>
        {about}
      </StepRow>
    );
  }
  // A hook that is pending or was denied falls through to the checks below and is treated like any
  // other action.
  if (action.type === "bindHook" && state === "approved") {
    // Without a `hookId` the row says "Deleted" and has no toggle, whatever `enabled` says. A
    // missing `enabled` counts as disabled.
    const { hookId, enabled = false } = action;
    return (
      <section aria-label={`Hook: ${description.title}`} className="grid gap-2 rounded-card border border-line bg-surface p-3.5">
        <div className="flex items-center gap-3">
          <VendorLogoTile name={resourceTitle} sign={<Zap />} size={28} />
          <div className="min-w-0 flex-1">
            <h3 className="truncate font-medium">Hook: {description.title}</h3>
            <p className="text-small text-ink-soft">{!hookId ? "Deleted" : enabled ? "Enabled" : "Disabled"}</p>
          </div>
          {hookId && <HookToggle overseer={overseer} hookId={hookId} enabled={enabled} />}
        </div>
        {about}
      </section>
    );
  }
  if (state !== "pending") {
    return (
      <StepRow
        Sign={state === "approved" ? Check : X}
        label={`${description.title} · ${decisionWord(state === "approved", action)}`}
      >
        {about}
      </StepRow>
    );
  }
  return <ActionQuestion overseer={overseer} action={action} />;
}

/** The agent requests a connection that doesn't exist yet. */
export function ConnectionRequest({ entry, overseer }: { entry: RequestEntry; overseer: WorkspaceStub }) {
  const { requestId, state, vendorId, vendorName, vendorLogoUrl, resourceTitle, resourceUrl, resourceUrlPattern, reason } = entry;
  const [busy, setBusy] = useState(false);
  // Whether the setup dialog is open. Opening it doesn't accept the request: that happens when the
  // dialog hands a created gatekeeper to `onCreated`, which sends its id along with the
  // acceptance.
  const [setting, setSetting] = useState(false);
  // A settled request shrinks to a step row. Its detail is the first value present among the
  // reason, the resource title, the resource URL and the vendor name.
  if (state !== "pending") {
    return (
      <StepRow
        Sign={state === "accepted" ? Check : X}
        label={`Connect ${vendorName} · ${decisionWord(state === "accepted", entry, "Connected")}`}
      >
        {reason ?? resourceTitle ?? resourceUrl ?? vendorName}
      </StepRow>
    );
  }
  // Denies the request, with both buttons disabled during the call. A success shows no message of
  // its own, because the row changes form once the entry arrives with a new state.
  async function deny() {
    setBusy(true);
    try {
      await overseer.denyConnectionRequest(requestId);
    } catch (error) {
      console.error("Failed to deny connection:", error);
      addToast({ title: "Failed to deny connection", description: errorMessageOr(error, "Please try again."), variant: "error" });
    }
    // Runs after a failure too, since the error is caught above, so the person can try again or
    // set up the connection instead.
    setBusy(false);
  }
  return (
    <section aria-label={`Connect ${vendorName}`} className="grid gap-3 rounded-card border border-warn bg-surface p-3.5">
      <h3 className="flex items-center gap-2 font-medium">
        <VendorLogo vendorId={vendorId} name={vendorName} logoUrl={vendorLogoUrl} color="#444" size={20} />
        Connect {vendorName}
      </h3>
      <ResourceLine title={resourceTitle ?? resourceUrl} url={resourceUrl} />
      {reason && <p className="text-ink-soft">{reason}</p>}
      <div className="flex justify-end gap-2">
        <Button size="small" disabled={busy} onClick={() => void deny()}>
          Deny
        </Button>
        <Button size="small" variant="primary" disabled={busy} onClick={() => setSetting(true)}>
          Set up
        </Button>
      </div>
      {setting && (
        <NewConnectionDialog
          getWorkspace={() => overseer}
          wanted={{ vendorId, resourceUrl, resourceUrlPattern }}
          onClose={() => setSetting(false)}
          onCreated={async (gatekeeper) =>
            overseer.acceptConnectionRequest(requestId, { gatekeeperId: await gatekeeper.getId() })
          }
        />
      )}
    </section>
  );
}

/** Returns why the person can't send a message now, or an empty string. */
export function blockedReason(messages: readonly ChatMessage[]): string {
  // Connection requests are checked before actions, so if both are pending the person is told
  // about the request first.
  if (messages.some((entry) => entry.type === "connectionRequest" && entry.state === "pending")) {
    return "Set up or deny the connection request above to continue.";
  }
  // A pending action blocks the chat only if its description sets `awaitDecision`. Other pending
  // actions keep their prompt but don't stop the person from writing.
  const waits = messages.some(
    (entry) => entry.type === "action" && entry.actionLog.state === "pending" && entry.actionLog.description.awaitDecision,
  );
  return waits ? "Approve or reject the pending action above to continue." : "";
}
