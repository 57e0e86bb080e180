/*
 * Lets an admin choose a plan for one account, say whether it is a gift or a received payment, and
 * set its end. The form is held in one choice object, which `decide` turns into either a change to
 * send or a problem to show. It runs on each render for the sentence above the buttons, and once
 * more on Apply. While a change is being sent, the form, the buttons and dismissal are locked. A
 * failure unlocks them and shows the message; after a success, closing the dialog is up to the
 * parent.
 */
import { useId, useState } from "react";
import type { AdminUser, PlanChange, PlanId } from "../../../server-api/index.ts";
import { planName } from "../billing/plan.ts";
import { mediumDate } from "../foundation/dates.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { Button, Dialog, RadioGroup, Select, TextInput } from "../ui/index.ts";
import { decide, firstDate, lastDate, PLAN_IDS, type PlanChoice, presentChoice } from "./plan-change.ts";

type Props = {
  user: AdminUser;
  /** Other accounts with the same e-mail address. */
  others: readonly AdminUser[];
  /**
   * Called by Cancel and when the dialog asks to change its open state. It isn't called after a
   * successful change, so `onApply` has to see to closing.
   */
  onClose: () => void;
  /** Rejects if the plan wasn't changed. */
  onApply: (plan: PlanId, change: PlanChange) => Promise<void>;
};
/**
 * Subscription states that bring up the note about the subscription carrying on. In other states,
 * such as "ended", the note is left out.
 */
const SUBSCRIBED = ["renewing", "cancelling", "payment_failed"];

/** Changes the plan of one account. A sentence above the button says what will happen. */
export function ChangePlanDialog({ user, others, onClose, onApply }: Props) {
  const { username, email, plan, subscription } = user;
  // The initializer runs once, on mount. If `user` changes while the dialog stays mounted, the old
  // choice remains, so another account needs a fresh dialog.
  const [choice, setChoice] = useState(() => presentChoice(user, Date.now()));
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  // Radio buttons with the same name form one group across the page, so the name has to be unique
  // to this dialog.
  const group = useId();
  // Read once per render, so that the decision and the first and last selectable dates refer to
  // the same moment.
  const now = Date.now();
  const decision = decide(user, choice, now);
  // Merges into the choice of the current render, so two calls from one event would lose the
  // first. Fields that change together go into one call: picking "payment" while the end is "none"
  // also sets the end to "period", because a payment can't be without an end. An old error is
  // cleared, as it belonged to the previous choice.
  function change(changes: Partial<PlanChoice>) {
    setError(null);
    setChoice({ ...choice, ...changes });
  }
  async function apply() {
    // Decided again with the current time. The dialog may have stood open since its last render,
    // and an end date that was allowed then can be out of range by now.
    const decided = decide(user, choice, Date.now());
    // Nothing has been sent at this point and `busy` is still false, so the form stays usable.
    if (!decided.ok) return setError(decided.problem);
    setBusy(true);
    setError(null);
    try {
      // Both arguments come from the same `choice`, so the plan and its terms belong together even
      // if the component renders again meanwhile.
      await onApply(choice.plan, decided.change);
    } catch (failure) {
      // The form is unlocked here, on failure only. After a success it stays locked until the
      // parent removes the dialog, so a second click can't apply the change twice.
      setError(errorMessageOr(failure, "The plan did not change."));
      setBusy(false);
    }
  }
  // Empty parts are filtered out, and an e-mail address equal to the username isn't repeated:
  // username "ann" without an address, on Pro, gives "ann · now Pro".
  const who = [username, email && email !== username && email, `now ${plan}`].filter(Boolean).join(" · ");
  // Testing `subscription` first covers accounts that have none. Since both are constants,
  // TypeScript also narrows `subscription` wherever this is tested, so the note can read its
  // fields without another check.
  const isSubscribed = subscription && SUBSCRIBED.includes(subscription.state);
  return (
    <Dialog
      open
      onOpenChange={onClose}
      dismissable={!busy}
      title="Change plan"
      description={who}
      footer={
        <>
          <Button disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant="primary" busy={busy} disabled={!decision.ok} onClick={apply}>
            Apply
          </Button>
        </>
      }
    >
      <fieldset disabled={busy} className="grid gap-4">
        <div role="radiogroup" aria-label="Plan" className="grid gap-1.5">
          <span className="font-medium">Plan</span>
          <div className="admin-choices">
            {PLAN_IDS.map((id) => (
              <label key={id}>
                <input type="radio" name={group} checked={id === choice.plan} onChange={() => change({ plan: id })} />
                {planName(id)}
              </label>
            ))}
          </div>
        </div>
        {choice.plan !== "free" && (
          <>
            <div className="grid gap-2">
              <span className="font-medium">What is it</span>
              <RadioGroup
                label="What is it"
                value={choice.kind}
                disabled={busy}
                options={[
                  {
                    value: "grant",
                    label: "Complimentary",
                    description: "Given by an admin, no payment. While it lasts it decides the plan, even over a subscription.",
                  },
                  {
                    value: "payment",
                    label: "Payment received",
                    description:
                      "They paid, but it never reached the account. Counts as a plan bought outright, so buying again later credits the days left.",
                  },
                ]}
                onChange={(kind) => change({ kind, ...(kind === "payment" && choice.end === "none" && { end: "period" }) })}
              />
            </div>
            <div className="grid gap-1.5">
              <span className="font-medium">Ends</span>
              <div className="flex gap-2">
                <Select
                  aria-label="Ends"
                  className={choice.end === "date" ? "w-44 flex-none" : ""}
                  disabled={busy}
                  value={choice.end}
                  options={[
                    { value: "period", label: "30 days from today" },
                    { value: "date", label: "On a date…" },
                    { value: "none", label: "No end date", disabled: choice.kind === "payment" },
                  ]}
                  onChange={(end) => change({ end })}
                />
                {choice.end === "date" && (
                  <TextInput
                    type="date"
                    aria-label="End date"
                    min={firstDate(now)}
                    max={lastDate(now)}
                    value={choice.date}
                    onChange={(event) => change({ date: event.target.value })}
                  />
                )}
              </div>
            </div>
          </>
        )}
      </fieldset>
      {isSubscribed && (
        <p className="text-small text-ink-soft">
          This account has a Razorpay subscription ({subscription.plan}
          {subscription.renewsAt ? `, renews ${mediumDate(subscription.renewsAt)}` : ""}). Changing the plan here does not cancel
          it — stop it in the Razorpay dashboard if they should not be charged again.
        </p>
      )}
      {others.length > 0 && (
        <p className="text-small text-ink-soft">
          Only this account changes: {others.map((other) => other.username).join(", ")}, on the same email,{" "}
          {others.length === 1 ? "keeps its plan" : "keep their plans"}.
        </p>
      )}
      {error && (
        <p role="alert" className="text-bad">
          {error}
        </p>
      )}
      <p
        role="status"
        className={`rounded-control bg-sunken px-3 py-2.5 font-medium ${decision.ok || decision.harmless ? "" : "text-bad"}`}
      >
        {decision.ok ? decision.summary : decision.problem}
      </p>
    </Dialog>
  );
}
