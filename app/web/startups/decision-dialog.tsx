/*
 * Asks an administrator to confirm accepting or rejecting one application, then sends the
 * decision. Before sending, it loads the applications again and compares the current version with
 * the one the reviewer read. If they differ, it sends nothing and hands the current version to the
 * parent. The parent also owns the draft of the reason and closes the dialog through its
 * callbacks.
 */
import { useState } from "react";
import type { StartupRegistration } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { Button, Dialog, Field, Notice, TextArea } from "../ui/index.ts";

export type Decision = "approve" | "reject";

/** Confirms a decision, which is final. If the application has changed since the reviewer read it, the new version is shown instead. */
export function RegistrationDecisionDialog({
  admin,
  decision,
  registration,
  reason,
  onReason,
  onClose,
  onChangedMeanwhile,
  onDecided,
}: {
  admin: AdminStub;
  decision: Decision;
  /**
   * Its `updatedAt` names the version that the reviewer read, which can be older than the rest of
   * the record.
   */
  registration: StartupRegistration;
  reason: string;
  onReason: (reason: string) => void;
  onClose: () => void;
  onChangedMeanwhile: (now: StartupRegistration) => void;
  onDecided: (record: StartupRegistration) => void;
}) {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const { companyName, email, emailVerified, username, updatedAt } = registration;
  const accepts = decision === "approve";

  async function confirm() {
    // Only a rejection needs a reason, and one made of spaces counts as missing: "   " becomes ""
    // and stops here. The button is disabled in that case too.
    const why = reason.trim();
    if (!accepts && !why) return setError("Give the founder a reason.");
    setBusy(true);
    setError("");
    try {
      const { registrations } = await admin.listStartupRegistrations();
      const now = registrations.find((record) => record.username === username);
      // If the reviewer read version 100 and the founder saved again at 140, the decision stops
      // here. It also stops if someone else has already decided. An application that is missing
      // from the list doesn't stop it; the request is sent and its result counts.
      if (now && (now.status !== "pending" || now.updatedAt !== updatedAt)) return onChangedMeanwhile(now);
      onDecided(
        accepts
          ? await admin.approveStartupRegistration(username, updatedAt)
          : await admin.rejectStartupRegistration(username, why, updatedAt),
      );
    } catch (failure) {
      setError(errorMessageOr(failure, "The decision did not go through."));
      // Only a failure ends the busy state. In the other outcomes the parent is expected to remove
      // the dialog, and its buttons stay disabled until then.
      setBusy(false);
    }
  }
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      title={accepts ? "Accept Startup Application?" : "Reject Startup Application?"}
      description={
        <>
          {accepts
            ? "Are you sure you want to accept this startup into Velmo for Startups?"
            : "Are you sure you want to reject this startup application?"}{" "}
          <strong className="text-ink">{companyName}</strong> ({email}
          {emailVerified === false && ", not confirmed"}) will be emailed.
        </>
      }
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            No, Cancel
          </Button>
          <Button variant={accepts ? "primary" : "danger"} busy={busy} disabled={!accepts && !reason.trim()} onClick={confirm}>
            {accepts ? "Yes, Accept" : "Yes, Reject"}
          </Button>
        </>
      }
    >
      {!accepts && (
        <Field label="Reason (shown to the founder)">
          <TextArea
            aria-label="Rejection reason"
            rows={3}
            value={reason}
            disabled={busy}
            onChange={(event) => {
              // The message belongs to the previous attempt, so it goes as soon as the reason is
              // edited.
              setError("");
              onReason(event.target.value);
            }}
          />
        </Field>
      )}
      {error && <Notice tone="bad">{error}</Notice>}
    </Dialog>
  );
}
