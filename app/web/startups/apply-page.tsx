/*
 * Loads the founder's application, lets them fill it in or edit it, and submits it. The
 * application is fetched once; one that is already decided leads to the dashboard, while a pending
 * or absent one opens the form. Each edit goes from a field through a shared callback into a draft
 * that is also stored on this computer, and comes back down as the shown values, from which
 * problems and section progress are computed on every render. Submitting first requires answers
 * without problems, then looks for newer answers on the server, and only then sends. A lost
 * connection gets one retry, and the draft is removed only after the submission has succeeded.
 */
import { Link, useNavigate } from "@tanstack/react-router";
import { type ReactNode, useEffect, useRef, useState } from "react";
import type { StartupApplication, StartupRegistration } from "../../../server-api/index.ts";
import {
  STARTUP_SHORT_FIELD_MAX_LENGTH,
  type StartupProblems,
  validateStartupRegistration,
} from "../../common/startup-registration.ts";
import { authErrorMessage } from "../account/sign-in.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { isConnectionError } from "../foundation/errors.ts";
import { useConnectionLost } from "../foundation/session/rpc-context.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { Button, Card, Checkbox, Field, Notice, Pill, Select, TextArea, TextInput } from "../ui/index.ts";
import {
  APPLY_SECTIONS,
  type ApplicationFormValues,
  type ApplyDraft,
  type ApplySection,
  discardShownChanges,
  firstProblem,
  isStored,
  mergeWithStored,
  progressOf,
  readApplyDraft,
  shownValues,
  submitErrorMessage,
  toStartupApplication,
  versionsOf,
  withShownValues,
  writeApplyDraft,
} from "./application.ts";
import { dashboardData, setStartupsFlash } from "./dashboard-data.ts";
import { FoundersOnly, Waiting } from "./founders-only.tsx";
import { stageOptions, teamSizeOptions } from "./labels.ts";
import { Eyebrow, PageTitle, StartupsCheckGlyph } from "./parts.tsx";
import { StartupsFrame, StartupsHeader } from "./startups-chrome.tsx";

/** Delay in ms before a submission is retried after a connection loss. With a new session, the retry starts at once. */
const APPLY_RETRY_DELAY_MS = 4_000;

export const StartupApplyPage = () => (
  <FoundersOnly>
    <Application />
  </FoundersOnly>
);

/**
 * Depends on two separate loads, the application and the current user, and mounts the form only
 * when both are there. The form copies the application into its own state on mount, so it must not
 * mount earlier.
 */
function Application() {
  useDocumentTitle("Apply · Startups");
  const { authenticatedApi: api, currentUser, userFailed, reloadUser } = useAuthenticatedApi();
  // Loaded once: later responses must not replace what the founder types.
  const [opened, setOpened] = useState<{ application: StartupRegistration | null } | null>(null);
  const [failure, setFailure] = useState("");
  // Only the change of this number matters: "Try again" raises it from 1 to 2, which runs the
  // loading effect again even though the session is the same.
  const [attempt, setAttempt] = useState(1);
  useEffect(() => {
    // The effect also runs when the session changes. Once the application is loaded, this return
    // keeps a reconnect from fetching it again.
    if (opened) return;
    setFailure("");
    // Belongs to this run of the effect. The cleanup clears it, so an answer or error that arrives
    // late from an earlier session or attempt is ignored.
    let current = true;
    api.getStartupRegistration().then(
      (application) => current && setOpened({ application }),
      (error) => {
        // The next session retries the request.
        if (current && !isConnectionError(error)) setFailure(authErrorMessage(error, "Could not load your application"));
      },
    );
    return () => {
      current = false;
    };
  }, [api, opened, attempt]);
  const navigate = useNavigate();
  // A null application counts as undecided, because the founder still has to write it. Only a
  // status other than "pending" closes the form.
  const isDecided = opened?.application && opened.application.status !== "pending";
  useEffect(() => {
    // Replaces the history entry, so that Back from the dashboard doesn't land here and get
    // redirected again.
    if (isDecided) void navigate({ to: "/startups/dashboard", replace: true });
  }, [isDecided, navigate]);

  // The order of the cases matters. A decided application matches none of the first ones and shows
  // the waiting state until the navigation is done, so the form doesn't flash up. The two failures
  // have separate retries, since one reloads the application and the other the user.
  return (
    <StartupsFrame name="apply" header={<StartupsHeader back />}>
      {opened && currentUser && !isDecided ? (
        <StartupApplicationForm application={opened.application} account={currentUser.id} />
      ) : failure && !opened ? (
        <Notice tone="bad" action={<Button onClick={() => setAttempt(attempt + 1)}>Try again</Button>}>
          {failure}
        </Notice>
      ) : userFailed && !currentUser ? (
        <Notice tone="bad" action={<Button onClick={reloadUser}>Try again</Button>}>
          Could not load your account.
        </Notice>
      ) : (
        <Waiting />
      )}
    </StartupsFrame>
  );
}

/** The section that last reached the middle of the window. */
function useCurrentApplySection(): ApplySection["id"] {
  const [current, setCurrent] = useState<ApplySection["id"]>("founder");
  useEffect(() => {
    // Entries for sections that leave the band are skipped. In a gap between two cards, the last
    // section therefore stays marked instead of none.
    const watch = (entries: IntersectionObserverEntry[]) => {
      for (const { isIntersecting, target } of entries)
        if (isIntersecting) setCurrent(target.id.slice("apply-section-".length) as ApplySection["id"]);
    };
    // The margins cut 40% off the top and 55% off the bottom, which leaves a band of 5% of the
    // window's height. In a window 1000px high, a section becomes current when it touches the
    // strip between 400px and 450px from the top.
    const observer = new IntersectionObserver(watch, { rootMargin: "-40% 0px -55% 0px" });
    // The cards must be in the document when this runs. They are, because the form renders all
    // sections in the same commit as this hook, and effects run after the commit.
    for (const { id } of APPLY_SECTIONS) observer.observe(document.getElementById(`apply-section-${id}`)!);
    return () => observer.disconnect();
  }, []);
  return current;
}

/**
 * `waits` marks a message about a retry that is still to come. It is shown as a warning, and other
 * messages as errors.
 */
type Message = { text: string; waits?: true };

/**
 * Submits an application, and retries once after a lost connection, as soon as there is a new session. `send` resolves with whether the
 * application was submitted.
 */
function useSending(send: (api: AccountStub) => Promise<boolean>) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const reconnecting = useConnectionLost();
  const [busy, setBusy] = useState(false);
  const [message, setMessage] = useState<Message | null>(null);
  /** The session that was lost. Wrapped in an object, since React would call the stub as a state updater. */
  const [lost, setLost] = useState<{ over: AccountStub } | null>(null);

  // Runs one try. `submit` starts it with false, and the effect below starts the retry with true,
  // which makes any further failure final. The retry leaves the current message alone, so the
  // reconnecting notice stays visible while it runs.
  async function attempt(isLast: boolean) {
    setBusy(true);
    if (!isLast) setMessage(null);
    try {
      // After a successful submission `busy` stays true, so the form can't be sent again while the
      // page changes. False means that nothing was sent, and the form is unlocked.
      if (!(await send(api))) setBusy(false);
    } catch (error) {
      if (!isLast && isConnectionError(error)) {
        const text = "The connection to Velmo dropped. Reconnecting to send your application again…";
        setMessage({ text, waits: true });
        // Returns without clearing `busy`: the form stays locked until the retry has ended. `api`
        // is the session that this try used, which lets the effect recognize a new one.
        return setLost({ over: api });
      }
      setMessage({ text: submitErrorMessage(error) });
      setBusy(false);
    }
  }
  const newest = useRef(attempt);
  // Updated on every render, so that the retry calls the `attempt` that closes over the newest
  // session and `send`. A function kept from the time of the failure would use the lost session
  // again.
  newest.current = attempt;
  useEffect(() => {
    if (!lost) return;
    const again = () => {
      setLost(null);
      void newest.current(true);
    };
    // A different session that is connected starts the retry at once. Otherwise the timer does,
    // which also covers a session object that never changes. Each change of session or connection
    // state clears the old timer and starts the full delay again.
    if (!reconnecting && api !== lost.over) return again();
    const timer = setTimeout(again, APPLY_RETRY_DELAY_MS);
    return () => clearTimeout(timer);
  }, [lost, api, reconnecting]);
  return { busy, reconnecting, message, setMessage, submit: () => attempt(false) };
}

function StartupApplicationForm({ application, account }: { application: StartupRegistration | null; account: string }) {
  const [stored, setStored] = useState(application);
  // Reads the stored draft on mount only. If it was based on version 100 and the server now has
  // 250, the form opens with 250 and keeps the edited text under 100, unless both have the same
  // values.
  const [draft, setDraft] = useState(() => mergeWithStored(readApplyDraft(account), application));
  const values = shownValues(draft, stored);
  const versions = versionsOf(draft);
  // Steps through the versions and wraps around. With [250, 100], 250 leads to 100, and 100 has no
  // successor, so it leads back to 250. With a single version it is that version itself.
  const next = versions[versions.indexOf(draft.shown) + 1] ?? draft.newest;
  const showsDraft = draft.shown !== draft.newest;
  const [showsProblems, setShowsProblems] = useState(false);
  const current = useCurrentApplySection();
  const navigate = useNavigate();
  const problems = validateStartupRegistration(toStartupApplication(values));

  const { busy, reconnecting, message, setMessage, submit } = useSending(async (api) => {
    // Another window or device may have saved newer answers: show them first instead of overwriting them.
    const now = await api.getStartupRegistration();
    // The `isStored` check matters for a retry: if the first try was saved but its response was
    // lost, the server has a newer version with the same answers, and that is no conflict.
    if (now && now.updatedAt > draft.newest && !isStored(values, now)) {
      setStored(now);
      // The shown values are first written into the draft, because unedited ones exist only in
      // `stored`, which is being replaced. `shown` is then set back, so the founder's text stays
      // on screen beside the switch notice. `newest` is now the server's version, so sending again
      // passes the check above unless yet another version has appeared.
      keep({ ...mergeWithStored(withShownValues(draft, values), now), shown: draft.shown });
      return false;
    }
    await api.submitStartupRegistration(toStartupApplication(values));
    // Must come after the submission, so that a failed one leaves the draft in place. This removes
    // all versions, including older edited ones.
    writeApplyDraft(account, null);
    setStartupsFlash(stored ? "saved" : "submitted");
    // Reload before navigating, so that the dashboard shows the new application.
    await dashboardData.load(api, []);
    await navigate({ to: "/startups/dashboard" });
    return true;
  });

  // Changes to the draft go through here, so that the state and the stored copy agree and a reload
  // brings back the same text and version.
  function keep(next: ApplyDraft) {
    setDraft(next);
    writeApplyDraft(account, next);
  }
  function change(next: Partial<ApplicationFormValues>) {
    // Files the edit under the version on screen. Text typed into an older draft doesn't touch the
    // saved answers, and the other way round.
    keep(withShownValues(draft, { ...values, ...next }));
    setMessage(null);
  }
  function check() {
    const first = firstProblem(problems);
    if (!first) return void submit();
    // Stays on from here, so the messages under the fields follow each further edit until their
    // problems are gone.
    setShowsProblems(true);
    setMessage({ text: "Some answers need attention. They are marked below." });
    // Waits for the next frame, so that the error messages are laid out before the position is
    // measured. Focusing without scrolling keeps the browser from jumping and cutting off the
    // smooth scroll.
    requestAnimationFrame(() => {
      const control = document.getElementById(`apply-${first}`);
      control?.scrollIntoView({ block: "center", behavior: "smooth" });
      control?.focus({ preventScroll: true });
    });
  }

  // The fields are disabled while busy, so the answers can't change between a failed try and its
  // retry. Cancel discards changes only for an application that the server already has; the draft
  // of a first application stays for the next visit.
  return (
    <div className="startups-columns" data-columns="wide-last">
      <div className="@min-[961px]:sticky @min-[961px]:top-14">
        <Eyebrow tag={<Pill tone={stored ? "warn" : "neutral"}>{stored ? "Pending review" : "A few minutes"}</Pill>}>
          Application
        </Eyebrow>
        <PageTitle size="form">{stored ? "Edit your application" : "Apply to Velmo for Startups"}</PageTitle>
        <p className="mt-6 max-w-[320px] text-ink-soft">
          Tell us about you, your startup and how you'll use Velmo. Fields marked * are required. We'll reply at your account's
          email address.
        </p>
        <nav aria-label="Application sections" className="-mx-3 mt-6 grid max-w-[292px] gap-0.5">
          {APPLY_SECTIONS.map((section, index) => (
            <SectionLink
              key={section.id}
              section={section}
              number={index + 1}
              problems={problems}
              isCurrent={section.id === current}
            />
          ))}
        </nav>
        <p className="mt-6 text-base text-ink-soft">
          Click a section to jump to it.
          <br />
          You can edit your application until the review is done.
        </p>
      </div>
      <form
        noValidate
        className="grid min-w-0 gap-3 text-base"
        onSubmit={(event) => {
          event.preventDefault();
          if (!busy) check();
        }}
      >
        {versions.length > 1 && (
          // Sticky, so that it is visible from every section.
          <div className="sticky top-3 z-10 rounded-control bg-raised shadow-float">
            <Notice
              tone="warn"
              title="This application was saved somewhere else after you began to write here"
              action={
                <Button size="small" disabled={busy} onClick={() => keep({ ...draft, shown: next })}>
                  {next === draft.newest ? "Show the saved answers" : showsDraft ? "Show my older draft" : "Show my draft"}
                </Button>
              }
            >
              {showsDraft
                ? "You see your draft. Sending it replaces the saved answers."
                : "You see the saved answers. Your draft is kept until you send one of the two."}
            </Notice>
          </div>
        )}
        <fieldset disabled={busy} className="grid min-w-0 gap-3">
          <Sections values={values} change={change} problems={problems} shows={showsProblems} current={current} />
        </fieldset>
        {message && (
          <Notice tone={message.waits ? "warn" : "bad"} className="mt-2">
            {message.text}
          </Notice>
        )}
        <div className="mt-3 flex items-center gap-5">
          {/* Stays enabled without a connection: validation works offline, and the submission waits for the next session. */}
          <Button type="submit" variant="primary" size="large" busy={busy}>
            {busy ? (reconnecting ? "Reconnecting…" : "Sending…") : stored ? "Save changes" : "Submit application"}
          </Button>
          <Link
            to="/startups/dashboard"
            className="text-ink-soft hover:text-ink"
            // Drop cancelled changes, or they would be submitted with the next edit.
            onClick={() => stored && writeApplyDraft(account, discardShownChanges(draft))}
          >
            Cancel
          </Link>
        </div>
      </form>
    </div>
  );
}

function SectionLink({
  section,
  number,
  problems,
  isCurrent,
}: {
  section: ApplySection;
  number: number;
  problems: StartupProblems;
  isCurrent: boolean;
}) {
  // The count covers required fields only, but `done` needs every field to be free of problems. A
  // problem with the optional contact therefore shows "2 of 2" rather than "Done".
  const { filled, required, done } = progressOf(section, problems);
  return (
    <a
      href={`#apply-section-${section.id}`}
      aria-current={isCurrent ? "step" : undefined}
      className="flex h-11 items-center gap-3 rounded-control px-3 text-base aria-[current]:bg-tint aria-[current]:font-semibold"
      onClick={(event) => {
        // Keeps the fragment out of the address and replaces the browser's jump with a smooth
        // scroll.
        event.preventDefault();
        document.getElementById(`apply-section-${section.id}`)?.scrollIntoView({ block: "start", behavior: "smooth" });
      }}
    >
      <span className="startups-step" data-size="small" data-state={done ? "done" : undefined}>
        {done ? <StartupsCheckGlyph /> : number}
      </span>
      <span className="flex-1">{section.title}</span>
      <span className="font-normal text-ink-soft">{done ? "Done" : `${filled} of ${required}`}</span>
    </a>
  );
}

type Key = keyof StartupApplication;
type Shared = {
  values: ApplicationFormValues;
  change: (next: Partial<ApplicationFormValues>) => void;
  problems: StartupProblems;
  /** Whether validation messages are shown. */
  shows: boolean;
};
/**
 * `options` makes a select, `lines` a text area, and neither a single-line input. `most` limits
 * only the single-line input, and a select takes just the placeholder from `input`.
 */
type Question = {
  label: string;
  wide?: true;
  hint?: string;
  most?: number;
  lines?: true;
  options?: { value: string; label: string | undefined }[];
  input?: { placeholder?: string; autoComplete?: string; inputMode?: "numeric" | "url" | "tel" };
};

/**
 * The type requires an entry for each field except the terms, which have their own component. The
 * asterisks are plain text and must match the `optional` lists in `APPLY_SECTIONS`.
 */
const QUESTIONS: Record<Exclude<Key, "acceptedTerms">, Question> = {
  founderName: { label: "Founder name *", input: { autoComplete: "name" } },
  founderRole: { label: "Your role *", input: { placeholder: "e.g. CEO, CTO" } },
  contact: { label: "Phone or other contact", wide: true, input: { autoComplete: "tel" } },
  companyName: { label: "Company name *", input: { autoComplete: "organization" } },
  website: {
    label: "Website",
    most: 2 * STARTUP_SHORT_FIELD_MAX_LENGTH,
    input: { placeholder: "example.com", autoComplete: "url", inputMode: "url" },
  },
  industry: { label: "Industry *", input: { placeholder: "e.g. Fintech, Developer tools" } },
  country: { label: "Country and city *", input: { placeholder: "e.g. India, Bengaluru", autoComplete: "country-name" } },
  stage: { label: "Stage *", options: stageOptions, input: { placeholder: "Choose a stage" } },
  teamSize: { label: "Team size *", options: teamSizeOptions, input: { placeholder: "Choose a team size" } },
  foundedYear: { label: "Year founded *", most: 4, input: { placeholder: "e.g. 2024", inputMode: "numeric" } },
  description: { label: "What does your startup do? *", lines: true },
  businessModel: { label: "Business model and target customers *", lines: true },
  problem: { label: "What problem do you solve? *", lines: true },
  plannedUse: {
    label: "How will you use Velmo? *",
    lines: true,
    hint: "Include what you’ll build, and roughly how much AI/API usage you expect.",
  },
  additionalInfo: { label: "Anything else we should know?", lines: true },
};
/** Three short fields in one row. */
const TOGETHER: Key[] = ["stage", "teamSize", "foundedYear"];

/**
 * Takes out `current` and hands the rest to each answer. The section ids are also the targets of
 * the navigation links and the scroll observer, so they must change together.
 */
function Sections({ current, ...shared }: Shared & { current: ApplySection["id"] }) {
  return APPLY_SECTIONS.map((section, index) => {
    const { id, title, blurb, keys } = section;
    return (
      <Card key={id} asChild className="startups-card startups-section">
        <section
          id={`apply-section-${id}`}
          aria-labelledby={`apply-section-${id}-title`}
          data-current={id === current ? "" : undefined}
        >
          <div className="flex items-center justify-between gap-3">
            <h2 id={`apply-section-${id}-title`} className="text-[20px] leading-7">
              <span className="mr-3 font-normal text-ink-soft">{index + 1}</span>
              {title}
            </h2>
            {progressOf(section, shared.problems).done && (
              <Pill tone="good">
                <StartupsCheckGlyph />
                Complete
              </Pill>
            )}
          </div>
          <p className="text-[15px] text-ink-soft">{blurb}</p>
          <div className="mt-6 grid grid-cols-6 gap-x-4 gap-y-5">
            {keys.map((key: Key) => (
              <Answer key={key} name={key} {...shared} />
            ))}
          </div>
        </section>
      </Card>
    );
  });
}

function Answer({ name, values, change, problems, shows }: Shared & { name: Key }) {
  // Holds messages back until a first failed check, so that an untouched form isn't full of
  // errors. The section progress uses the problems from the start.
  const problem = shows ? problems[name] : undefined;
  if (name === "acceptedTerms") return <Terms accepted={values.acceptedTerms} change={change} problem={problem} />;
  const { label, wide, hint, most = STARTUP_SHORT_FIELD_MAX_LENGTH, lines, options, input } = QUESTIONS[name];
  const value = values[name];
  const set = (text: string) => change({ [name]: text });
  // Spans in a grid of six columns: 6 fills a row, 3 puts two fields side by side, and 2 fits
  // three. Below a container width of 560px, each field takes a full row.
  const width =
    wide || lines
      ? "col-span-6"
      : TOGETHER.includes(name)
        ? "col-span-6 @min-[560px]:col-span-2"
        : "col-span-6 @min-[560px]:col-span-3";
  let control: ReactNode;
  // An unanswered question is stored as an empty string, which matches no real choice, so the
  // select gets null instead.
  if (options) control = <Select value={value || null} options={options} onChange={set} placeholder={input?.placeholder} />;
  else if (lines) control = <TextArea grows rows={3} value={value} onChange={(event) => set(event.target.value)} />;
  else control = <TextInput {...input} maxLength={most} value={value} onChange={(event) => set(event.target.value)} />;
  return (
    <div className={width}>
      <Field id={`apply-${name}`} label={label} hint={hint} error={problem}>
        {control}
      </Field>
    </div>
  );
}

/**
 * Draws its own error text, as it doesn't use `Field`. The checkbox refers to that text only while
 * it is rendered, and its id follows the `apply-` pattern by which a failed check finds the
 * control to focus.
 */
function Terms({ accepted, change, problem }: { accepted: boolean; change: Shared["change"]; problem: string | undefined }) {
  return (
    <div className="col-span-6">
      <Checkbox
        id="apply-acceptedTerms"
        checked={accepted}
        onCheckedChange={(acceptedTerms) => change({ acceptedTerms })}
        aria-invalid={problem ? true : undefined}
        aria-describedby={problem && "apply-acceptedTerms-error"}
        label={
          <span className="block max-w-[440px]">
            I confirm the information above is accurate, and I agree to the{" "}
            <Link to="/terms" className="startups-link">
              Terms of Service
            </Link>{" "}
            and{" "}
            <Link to="/privacy" className="startups-link">
              Privacy Policy
            </Link>
            . *
          </span>
        }
      />
      {problem && (
        <p id="apply-acceptedTerms-error" role="alert" className="mt-1.5 text-small text-bad">
          {problem}
        </p>
      )}
    </div>
  );
}
