/*
 * Shows an admin one application in a dialog, where its email can be sent again and, while it is
 * pending, a decision can be started. A table of sections names the fields to show, and rendering
 * looks up each one in the registration and compares it with the version read earlier. The dialog
 * keeps no copy of the registration: a resend passes the server's answer to the parent, and
 * decisions are handed over as well. Its own state covers only the running resend and its error.
 */
import { type ReactNode, useState } from "react";
import type { StartupRegistration } from "../../../server-api/index.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import type { AdminStub } from "../foundation/session/admin-api.ts";
import { Button, Dialog, Notice, Pill, ScrollArea } from "../ui/index.ts";
import type { Decision } from "./decision-dialog.tsx";
import { STARTUP_STAGE_LABELS, STARTUP_TEAM_SIZE_LABELS } from "./labels.ts";
import { type Line, RegistrationBadge, Rows } from "./parts.tsx";
import { Website } from "./program-tab.tsx";

/**
 * The undefined locale means the browser's own, and the time zone is local too, so two admins can
 * see the same moment written differently.
 */
const formatMoment = (time: number) =>
  new Date(time).toLocaleString(undefined, {
    day: "numeric",
    month: "short",
    year: "numeric",
    hour: "numeric",
    minute: "2-digit",
  });

const OUTCOMES = { pending: "Waiting for a decision", approved: "Accepted", rejected: "Rejected" };
/**
 * Sums up the last recorded email in one line: kind "approved" with state "sent" gives "Accepted
 * email sent" followed by the time. Without a record it returns undefined, which leaves the row
 * without a value.
 */
function describeEmail({ emailDelivery }: StartupRegistration): string | undefined {
  if (!emailDelivery) return undefined;
  const { kind, state, at } = emailDelivery;
  // A kind that isn't in this small table is worded as a rejection, so a new kind of email needs
  // its own entry.
  const about = { received: "Application received", approved: "Accepted" }[kind] ?? "Rejected";
  const outcome = state === "sent" || state === "failed" ? state : "not sent (email is not configured)";
  return `${about} email ${outcome} · ${formatMoment(at)}`;
}

/**
 * Replaces the plain address only when the verified flag is exactly false. A record without that
 * flag shows the address without a pill.
 */
const UnconfirmedAddress = ({ email }: { email: string }) => (
  <span className="flex flex-wrap items-center gap-2">
    {email}
    <Pill tone="warn">Not confirmed</Pill>
  </span>
);

type Field = keyof StartupRegistration;
/**
 * The optional third entry is what to display instead of the stored value. A falsy one means that
 * the stored value is used.
 */
type GivenAnswer = [name: string, field: Field, shown?: ReactNode];
/**
 * Sets the order of sections and rows in the dialog. Answers that read well as stored need only a
 * name and a field. The email record is an object, which React can't render, so it must come with
 * a description.
 */
const sectionsOf = (record: StartupRegistration): [title: string, answers: GivenAnswer[]][] => [
  [
    "Founder details",
    [
      ["Name", "founderName"],
      ["Role", "founderRole"],
      ["Email", "email", record.emailVerified === false && <UnconfirmedAddress email={record.email} />],
      ["Contact", "contact"],
    ],
  ],
  [
    "Startup details",
    [
      ["Company", "companyName"],
      ["Website", "website", record.website && <Website typed={record.website} />],
      ["Industry", "industry"],
      ["Stage", "stage", STARTUP_STAGE_LABELS[record.stage]],
      ["Location", "country"],
      ["Team size", "teamSize", STARTUP_TEAM_SIZE_LABELS[record.teamSize]],
      ["Founded", "foundedYear"],
      ["What it does", "description"],
      ["Business model and customers", "businessModel"],
    ],
  ],
  [
    "Product and AI usage",
    [
      ["Problem", "problem"],
      ["Planned use of Velmo", "plannedUse"],
      ["Anything else", "additionalInfo"],
      ["Terms accepted", "acceptedTerms", record.acceptedTerms ? "Yes" : "No"],
    ],
  ],
  [
    "Review",
    [
      ["Status", "status", OUTCOMES[record.status]],
      ["Decided by", "reviewedBy"],
      ["Decided on", "reviewedAt", record.reviewedAt && formatMoment(record.reviewedAt)],
      ["Rejection reason", "rejectionReason"],
      ["Founder email", "emailDelivery", describeEmail(record)],
    ],
  ],
];

/** All answers of an application. Marks those that have changed since the reviewer last read them. */
export function RegistrationDetailsDialog({
  admin,
  registration,
  before,
  onClose,
  onDecide,
  onChanged,
}: {
  admin: AdminStub;
  registration: StartupRegistration;
  /**
   * The version the reviewer read earlier, if the application has changed since. Its presence
   * brings up the notice, but single answers are marked only while the application is pending.
   */
  before: StartupRegistration | undefined;
  onClose: () => void;
  onDecide: (decision: Decision) => void;
  /**
   * Gets the registration returned by a resend. The dialog shows the new data once the parent
   * passes it back in.
   */
  onChanged: (now: StartupRegistration) => void;
}) {
  // True while a resend is running. It blocks dismissing, closing and deciding, so that no
  // decision starts alongside the request.
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState("");
  const { companyName, username, submittedAt, updatedAt, status, reviewedBy } = registration;
  const isPending = status === "pending";
  const edited = isPending && updatedAt !== submittedAt ? ` · edited ${formatMoment(updatedAt)}` : "";
  // Compares answers as strings and treats null and undefined as empty, so a year stored as 2021
  // equals "2021" and a missing answer equals a blank one.
  const isNew = (field: Field) =>
    isPending && before !== undefined && String(before[field] ?? "") !== String(registration[field] ?? "");

  async function resend() {
    setBusy(true);
    setError("");
    try {
      onChanged(await admin.resendStartupRegistrationEmail(username));
    } catch (failure) {
      setError(errorMessageOr(failure, "Could not resend the email."));
    } finally {
      // Runs after success and failure alike. If the flag stayed set, the dialog could no longer
      // be closed.
      setBusy(false);
    }
  }
  // The dialog is open for as long as it is rendered, so the parent closes it by removing it. The
  // only change it can report is therefore closing, which is why the handler ignores the reported
  // value.
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      size="large"
      scrolls
      title={companyName}
      description={
        <span className="flex flex-wrap items-center gap-2">
          <RegistrationBadge status={status} />
          {`Application ${username} · submitted ${formatMoment(submittedAt)}${edited}`}
        </span>
      }
      footer={
        <>
          <Button variant="quiet" className="mr-auto" busy={busy} onClick={resend}>
            Resend email
          </Button>
          <Button disabled={busy} onClick={onClose}>
            Close
          </Button>
          {isPending && (
            <>
              <Button disabled={busy} onClick={() => onDecide("reject")}>
                Reject
              </Button>
              <Button variant="primary" disabled={busy} onClick={() => onDecide("approve")}>
                Accept
              </Button>
            </>
          )}
        </>
      }
    >
      {before && (
        <Notice tone="warn" className="mb-5">
          {isPending
            ? "The founder changed this application after you read it. What is new is marked. Nothing was decided yet."
            : `This application was already ${status === "approved" ? "accepted" : "rejected"} by ${reviewedBy}.`}
        </Notice>
      )}
      {error && (
        <Notice tone="bad" className="mb-5">
          {error}
        </Notice>
      )}
      {/* Gets the initial focus: keys scroll the text, and Enter can't trigger a decision by accident. */}
      <ScrollArea label="Application" className="-mx-3 rounded-control px-3">
        {sectionsOf(registration).map(([title, answers]) => {
          const rows = answers.map(([name, field, shown]): Line => {
            // Terms that weren't accepted arrive here as the text "No", so they don't fall back to
            // the stored false, which React would render as nothing.
            const value = shown || (registration[field] as ReactNode);
            if (!isNew(field)) return { name, value };
            // An answer that was emptied has no new text to highlight, so the old text is shown
            // struck through. An answer that was changed shows only its new value.
            const removed = (
              <>
                Removed: <del>{String(before?.[field])}</del>
              </>
            );
            return { name, value: <mark className="startups-new">{value || removed}</mark> };
          });
          return (
            <section key={title} className="mb-6">
              <h3 className="mb-2">{title}</h3>
              <Rows rows={rows} />
            </section>
          );
        })}
      </ScrollArea>
    </Dialog>
  );
}
