/*
 * Draws one card for the phase of a GitHub sign-in and passes clicks back through callbacks. It
 * keeps no state: the phase selects heading, text and buttons, and `retries` adds what happens to
 * the failed step. The caller must change the phase in response to a click, or the card stays as
 * it is.
 */
import { copyToClipboard } from "../../foundation/clipboard.ts";
import { addToast, Button, Copy, IconButton, OutsideLink, Spinner, TextButton, X } from "../../ui/index.ts";
import type { SignInCardState } from "./sign-in-assist.ts";

/**
 * `onAgain` serves every button that starts a sign-in: the first offer, "Try again" after an error
 * and "Connect again" after a cancellation. `onRetry` is different: it repeats the failed step
 * after a sign-in that worked.
 */
type Props = { state: SignInCardState; onCancel: () => void; onDismiss: () => void; onAgain: () => void; onRetry: () => void };

/** Card that shows the state of a GitHub sign-in and the next step for the person. */
export function GitHubSignInCard({ state, onDismiss, ...rest }: Props) {
  // During these two phases the card has "Cancel" instead of the dismiss button, so it can't be
  // closed while the sign-in silently goes on.
  const isUnderWay = state.phase === "starting" || state.phase === "code";
  return (
    <section aria-label="GitHub sign-in" className="ui-card relative grid animate-[ui-fade_var(--calm)] gap-3 p-4">
      <h3 className="pr-8 text-read leading-5">{HEADINGS[state.phase] ?? "Connect GitHub to continue"}</h3>
      {!isUnderWay && (
        <div className="absolute top-2.5 right-2.5">
          <IconButton label="Dismiss" size="small" onClick={onDismiss}>
            <X />
          </IconButton>
        </div>
      )}
      <Body state={state} {...rest} />
    </section>
  );
}

/**
 * Phases without an entry use the general heading, so errors and a missing GitHub CLI appear under
 * "Connect GitHub to continue".
 */
const HEADINGS: Partial<Record<SignInCardState["phase"], string>> = {
  done: "Connected to GitHub",
  offered: "GitHub isn’t connected yet",
};

function Body({ state, onCancel, onAgain, onRetry }: Omit<Props, "onDismiss">) {
  // Shared by the two phases that are under way; the other phases don't render it.
  const cancel = <Button onClick={onCancel}>Cancel</Button>;
  switch (state.phase) {
    case "offered":
      return (
        <>
          <p className="text-ink-soft">Velmo may need it for this. You get a code to enter on GitHub’s page.</p>
          <div>
            <Button variant="primary" onClick={onAgain}>
              Connect GitHub
            </Button>
          </div>
        </>
      );
    // There is no code to show yet, so the person can only wait or cancel.
    case "starting":
      return (
        <div className="flex flex-wrap items-center justify-between gap-3">
          <p role="status" className="flex items-center gap-2 text-ink-soft">
            <Spinner /> Starting the GitHub sign-in…
          </p>
          {cancel}
        </div>
      );
    // The promise to carry on is left out only for "on request", where the person must click
    // "Retry" after the sign-in. The code can be selected with one click, which helps if copying
    // fails.
    case "code":
      return (
        <>
          <p className="text-ink-soft">
            Enter this code on GitHub (the page was opened for you), then approve.
            {state.retries !== "on request" && " Velmo carries on by itself."}
          </p>
          <div className="flex flex-wrap items-center gap-3 rounded-control bg-sunken py-2 pr-2 pl-4">
            <code className="flex-1 font-mono text-[22px] leading-8 font-semibold tracking-[0.16em] select-all">
              {state.code}
            </code>
            <Button variant="primary" onClick={() => void copyCode(state.code)}>
              <Copy /> Copy
            </Button>
          </div>
          <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
            <p role="status" className="flex flex-1 items-center gap-2 whitespace-nowrap text-ink-soft">
              <Spinner /> Waiting for you to approve…
            </p>
            <OutsideLink url={state.url}>Open GitHub again</OutsideLink>
            {cancel}
          </div>
        </>
      );
    // `retries` gives three endings: "by itself" announces that the work goes on, "on request"
    // says that nothing was repeated and shows the button, and undefined adds neither, since no
    // step is waiting.
    case "done":
      return (
        <>
          <p role="status" className="text-ink-soft">
            Signed in{state.status.user && ` as @${state.status.user}`}.{state.retries === "by itself" && " Carrying on."}
            {state.retries === "on request" && " What GitHub refused has not been tried again."}
          </p>
          {state.retries === "on request" && (
            <div>
              <Button onClick={onRetry}>Retry</Button>
            </div>
          )}
        </>
      );
    // Announced as an alert, unlike the other phases, because the person has to act before
    // anything goes on.
    case "error":
      return (
        <>
          <p role="alert" className="text-bad">
            {state.message}
          </p>
          <div>
            <Button onClick={onAgain}>Try again</Button>
          </div>
        </>
      );
    case "cancelled":
      return (
        <p role="status" className="text-ink-soft">
          Sign-in cancelled. <TextButton onClick={onAgain}>Connect again</TextButton>
        </p>
      );
    // Has no button to try again, because a new attempt can't work until the CLI is installed.
    case "missing":
      return (
        <p className="text-ink-soft">
          Velmo signs in to GitHub through the GitHub CLI (<code className="font-mono">gh</code>), which is not installed on this
          computer. <OutsideLink url={state.installUrl}>Install the GitHub CLI</OutsideLink>
        </p>
      );
    case "unconfigured":
      return <p className="text-ink-soft">{state.message}</p>;
  }
}

/**
 * Copying can fail without an exception, so the result decides which toast appears.
 */
async function copyCode(code: string) {
  if (await copyToClipboard(code)) addToast({ title: "Copied the code", variant: "success" });
  else addToast({ title: "Could not copy the code", variant: "error" });
}
