/*
 * Shows founders the sign-in and registration pages, both drawn by one component that takes its
 * texts and form from the mode. Signing up creates the account, ends the session that came with it
 * and moves to the sign-in page, where `lastCreated` fills in the username. Signing in turns a
 * password into a token and starts the session through `enter`; the confirmation and reset panels
 * replace the form and hand their tokens to the same function. None of these paths opens the
 * dashboard itself: an effect on the page does so as soon as the session counts as authenticated.
 */
import { Link, useNavigate, useSearch } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import { AccountForm, type AccountFormWords, EMPTY_FIELDS } from "../account/account-form.tsx";
import {
  type CodeFormWords,
  EmailField,
  RequestCodeForm,
  ResetPasswordWithCodeForm,
  TaskNotices,
  VerifyEmailCodeForm,
} from "../account/code-forms.tsx";
import { authErrorMessage, loginWithPassword, signUp } from "../account/sign-in.ts";
import { type FormSubmit, useFormSubmit } from "../account/use-form-submit.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useServerConfig, useSignInSettings } from "../foundation/server-config.tsx";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { ServerUnavailable } from "../foundation/session/server-unavailable.tsx";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Card, Notice } from "../ui/index.ts";
import { STARTUP_PROGRAM_URL } from "./addresses.ts";
import { Waiting } from "./founders-only.tsx";
import { Eyebrow, Lede, NumberedList, OutsideLink, PageTitle } from "./parts.tsx";
import { HeaderBar, StartupsFrame } from "./startups-chrome.tsx";

type Mode = "signin" | "signup";
/** The account that was created in this window; fills the sign-in form that follows. */
let lastCreated = { username: "", email: "" };

/**
 * `other` labels the header link to the opposite page, so the sign-up entry says "Sign in" and
 * leads to /startups/signin. Each entry in `points` is a pair of heading and sentence for the
 * numbered list.
 */
const WORDS = {
  signup: {
    title: "Register Your Startup | Velmo for Startups",
    question: "Already have an account?",
    other: "Sign in",
    heading: "Register your startup with Velmo",
    points: [
      ["Create your account", "Free, with no card. The same account works everywhere in Velmo."],
      ["Apply in a few minutes", "Tell us about you, your startup and how you’ll use Velmo."],
      ["Get a decision, then build", "The Velmo team reviews it and emails you the decision."],
    ],
  },
  signin: {
    title: "Startup Sign In | Velmo for Startups",
    question: "New to the program?",
    other: "Create account",
    heading: "Sign in to your startup dashboard",
    points: [
      ["Your application", "Where it stands, and what you sent us."],
      ["Your monthly credits", "Tokens left, daily limit and workspace."],
      ["Your startup API key", "Create it once you’re approved."],
    ],
  },
} as const;

/**
 * `Record<Mode, …>` makes the compiler demand an entry here for each mode that is added.
 */
const FORM_WORDS: Record<Mode, AccountFormWords> = {
  signup: { submit: "Create account", busy: "Creating account…", usernamePlaceholder: "yourname" },
  signin: { submit: "Sign in", busy: "Signing in…", usernamePlaceholder: "username or you@example.com" },
};
/**
 * Texts that the confirmation and reset forms share. Both spread them first, so a key written
 * after the spread would override the shared one.
 */
const CODE_WORDS = {
  resend: "Send a new code",
  wrong: "That code is wrong or has expired. Check it, or send a new one.",
};
const CONFIRM_WORDS: CodeFormWords = {
  ...CODE_WORDS,
  code: "Confirmation code",
  submit: "Confirm and sign in",
  busy: "Confirming…",
  failure: "Could not confirm your email",
};
const RESET_WORDS: CodeFormWords = {
  ...CODE_WORDS,
  code: "Reset code",
  submit: "Reset password and sign in",
  busy: "Resetting…",
  failure: "Could not reset your password",
};

export const StartupsSigninPage = () => <StartupsAuthPage mode="signin" />;
export const StartupsSignupPage = () => <StartupsAuthPage mode="signup" />;

/** Sign-in and registration for founders, with their general Velmo account. */
function StartupsAuthPage({ mode }: { mode: Mode }) {
  const { title, question, other, heading, points } = WORDS[mode];
  useDocumentTitle(title, { exact: true });
  const { isAuthenticated, isLoading, error } = useSessionAuth();
  const navigate = useNavigate();
  // Covers founders who arrive already signed in as well as those who sign in here. `replace`
  // keeps this page out of the history, since going back to it would only trigger the redirect
  // again.
  useEffect(() => {
    if (isAuthenticated) void navigate({ to: "/startups/dashboard", replace: true });
  }, [isAuthenticated, navigate]);
  // Until the config is there, the card shows the waiting state instead of the form. It does the
  // same once the session is authenticated, so that no form appears in the moment before the
  // redirect.
  const config = useServerConfig();

  if (error) return <ServerUnavailable sentence={error} />;
  return (
    <StartupsFrame
      name={mode}
      header={
        <HeaderBar>
          <span className="text-ink-soft max-[560px]:hidden">{question}</span>
          <Button asChild className="rounded-pill">
            <Link to={mode === "signup" ? "/startups/signin" : "/startups/signup"}>{other}</Link>
          </Button>
        </HeaderBar>
      }
    >
      <div className="startups-columns gap-y-12!" data-columns="even">
        <div className="max-w-[500px]">
          <Eyebrow>Velmo for Startups</Eyebrow>
          <PageTitle>{heading}</PageTitle>
          <Lede>
            One Velmo account opens your startup dashboard and the rest of Velmo.{" "}
            <OutsideLink href={STARTUP_PROGRAM_URL} className="startups-link text-ink">
              See what the program offers
            </OutsideLink>
          </Lede>
          <div className="mt-9">
            <NumberedList items={points} />
          </div>
          <UsedSquares rows={4} columns={24} every={7} />
        </div>
        {/* In narrow windows, the form comes before the text. */}
        <Card className="startups-card order-first grid w-full gap-5 text-base @min-[961px]:order-none @min-[961px]:max-w-[440px] @min-[961px]:justify-self-end">
          {isLoading || isAuthenticated || !config ? <Waiting /> : <StartupsAuthForm key={mode} mode={mode} />}
        </Card>
      </div>
    </StartupsFrame>
  );
}

/** Decoration: a grid of squares as tokens, some of them used. */
export const UsedSquares = ({ rows, columns, every }: { rows: number; columns: number; every: number }) => (
  <div aria-hidden="true" className="mt-5 grid gap-1" style={{ gridTemplateColumns: `repeat(${columns}, 10px)` }}>
    {Array.from({ length: rows * columns }, (_, index) => (
      <span key={index} className={`h-2.5 rounded-[3px] ${index % every ? "bg-tint" : "bg-ink"}`} />
    ))}
  </div>
);

const emailOrEmpty = (text: string) => (text.includes("@") ? text.trim() : "");

/**
 * Holds the fields, the open panel and the task for one mode. The page gives it `key={mode}`, so
 * moving between sign-up and sign-in builds a new form and drops the typed password and any error.
 */
function StartupsAuthForm({ mode }: { mode: Mode }) {
  const isSignUp = mode === "signup";
  // `strict: false` reads the search parameters of whichever route is active, because this form is
  // used on both the sign-in and the sign-up route.
  const { created } = useSearch({ strict: false });
  const welcomed = !isSignUp && created === true;
  const { signupsEnabled, emailVerificationRequired } = useSignInSettings();
  const stub = useRpcStub();
  const session = useSessionAuth();
  const navigate = useNavigate();
  const task = useFormSubmit();
  // The initial value is read once, at mount. That is enough for the username to arrive after a
  // sign-up, because the sign-in form is mounted after `lastCreated` was set. After a page reload
  // `lastCreated` is empty again, and so is the field.
  const [fields, setFields] = useState({ ...EMPTY_FIELDS, username: welcomed ? lastCreated.username : "" });
  // Null shows the account form; a value replaces it with the named panel. `email` is only the
  // panel's starting value, which the founder can edit there.
  const [panel, setPanel] = useState<{ kind: "confirm" | "reset"; email: string } | null>(null);
  const { username, email, password } = fields;
  /** Resolves when the session has started, so that the form stays busy until the dashboard opens. */
  async function enter(token: string) {
    // The password form and both code panels end here.
    setSessionToken(token);
    await session.login(token);
  }

  // An empty token means that the credentials were refused, and its sentence is returned to
  // `task.run`. Other failures are thrown, and one of them is not treated as a failure: a demand
  // to confirm the email opens the confirmation panel.
  const logIn = () =>
    task.run("Sign in failed", async () => {
      try {
        const token = await loginWithPassword(stub, username, password);
        if (!token) return "Invalid username, email, or password";
        await enter(token);
      } catch (error) {
        // The case is recognised by the start of the message, in upper or lower case. If that
        // wording changes, this pattern has to change with it, or founders see the error and never
        // reach the panel for the code. Errors that don't match go on to `task.run`.
        if (!/^verify your email/i.test(authErrorMessage(error, "Sign in failed"))) throw error;
        const isNew = username.trim().toLowerCase() === lastCreated.username.toLowerCase();
        // An email typed into the sign-in field comes first, then the one from the sign-up in this
        // window. If neither exists, the panel starts with an empty email field and puts the
        // cursor there.
        setPanel({ kind: "confirm", email: emailOrEmpty(username) || (isNew ? lastCreated.email : "") });
      }
    });
  const makeAccount = () =>
    task.run("Account creation failed", async () => {
      // The trimmed address is used for the request and for `lastCreated`, so the confirmation
      // panel later offers the address that was registered.
      const address = email.trim();
      const token = await signUp(stub, { username, email: address, password });
      if (!token) return "Username already exists";
      // End the new session: the founder signs in with the new password.
      void endSession(stub, token);
      // Must happen before the navigation, because the sign-in form reads the username when it
      // mounts. `created: true` in the search parameters then switches on the welcome notice.
      lastCreated = { username, email: address };
      await navigate({ to: "/startups/signin", search: { created: true } });
    });

  return (
    <>
      {!panel && (
        <header>
          <h2 className="text-title">{isSignUp ? "Create your account" : "Sign in with your Velmo account"}</h2>
          {isSignUp && <p className="text-ink-soft">Then apply to Velmo for Startups.</p>}
        </header>
      )}
      {welcomed && !panel && (
        <Notice tone="good" title="Account created">
          {emailVerificationRequired
            ? "Sign in to continue. We also sent a link to confirm your email."
            : "Sign in to open your startup dashboard."}
        </Notice>
      )}
      {isSignUp && !signupsEnabled && <Notice tone="bad">New sign-ups are closed on this deployment.</Notice>}
      {panel?.kind === "confirm" && (
        <ConfirmEmailPanel initialEmail={panel.email} stub={stub} onToken={enter} onBack={() => setPanel(null)} />
      )}
      {panel?.kind === "reset" && (
        <ResetPasswordPanel initialEmail={panel.email} stub={stub} onToken={enter} onBack={() => setPanel(null)} />
      )}
      {!panel && (
        <AccountForm
          isSignUp={isSignUp}
          words={FORM_WORDS[mode]}
          fields={fields}
          onChange={(next) => setFields((before) => ({ ...before, ...next }))}
          task={task}
          onSubmit={isSignUp ? makeAccount : logIn}
          onForgot={() => {
            // The task outlives the panel, which has a task of its own. Without this, an old
            // sign-in error would be back on the form after "Back to sign in".
            task.setError("");
            setPanel({ kind: "reset", email: emailOrEmpty(username) });
          }}
          or="or"
          onOutside={(token) => void session.login(token)}
        />
      )}
      <div className="grid gap-1.5 text-center text-ink-soft">
        <p>
          {isSignUp ? "Already have an account? " : "Don't have an account? "}
          <Link to={isSignUp ? "/startups/signin" : "/startups/signup"} className="startups-link text-ink">
            {isSignUp ? "Sign in" : "Sign up"}
          </Link>
        </p>
        <p className="text-small">
          <Link to="/terms">Terms</Link> · <Link to="/privacy">Privacy</Link>
        </p>
      </div>
    </>
  );
}

/**
 * Exchanges the token for an account stub, logs that account out and releases the stub. The caller
 * doesn't wait for it, so a slow or failed logout neither delays nor breaks the registration.
 */
async function endSession(stub: RootStub, token: string) {
  try {
    const account = (await stub.authenticate(token)) as unknown as AccountStub;
    await account.logout();
    account[Symbol.dispose]();
  } catch {
    // Ignore errors: the token was never stored.
  }
}

/**
 * What both panels receive. `onToken` gets the session token once a code was accepted, and
 * `onBack` closes the panel and brings the account form back.
 */
type PanelProps = { initialEmail: string; stub: RootStub; onToken: (token: string) => Promise<void>; onBack: () => void };

/** Replaces the form for a further step. Typing clears the error message. */
function Panel({
  title,
  about,
  task,
  onBack,
  children,
}: {
  title: string;
  about: string;
  task: FormSubmit;
  onBack: () => void;
  children: React.ReactNode;
}) {
  // React's change events bubble, so this one handler on the wrapper covers the fields of
  // whichever form is passed as children.
  return (
    <div className="grid gap-5" onChange={() => task.setError("")}>
      <header>
        <h2 className="text-title">{title}</h2>
        <p className="text-ink-soft">{about}</p>
      </header>
      {children}
      <Button variant="quiet" onClick={onBack}>
        Back to sign in
      </Button>
    </div>
  );
}

/** For servers that require a confirmed e-mail address to sign in. */
function ConfirmEmailPanel({ initialEmail, stub, onToken, onBack }: PanelProps) {
  // Separate from the task of the sign-in form, so errors and the busy state of this step stay
  // within the panel.
  const task = useFormSubmit();
  const [email, setEmail] = useState(initialEmail);
  const resend = () =>
    task.run("Could not send a new code", async () => {
      // Removes the message of an earlier attempt first. Otherwise a failed resend would show its
      // error beside the old promise of a new code.
      task.setInfo("");
      await stub.resendVerificationEmail(email.trim());
      // The sentence stays conditional because nothing in the reply is checked: the page doesn't
      // know whether such an account exists.
      task.setInfo(`If ${email.trim()} belongs to an account waiting for confirmation, a new code is on its way.`);
    });
  return (
    <Panel
      title="Confirm your email"
      about="Your password is right. Enter the 6-digit code from the email we sent when you signed up, or open the link in it."
      task={task}
      onBack={onBack}
    >
      <TaskNotices task={task} />
      <VerifyEmailCodeForm words={CONFIRM_WORDS} email={email} stub={stub} task={task} onSuccess={onToken} onResend={resend}>
        <EmailField email={email} onChange={setEmail} autoFocus={!initialEmail} />
      </VerifyEmailCodeForm>
    </Panel>
  );
}

/**
 * Works in two steps with one task: request a code, then enter it with the new password. Because
 * the task and the email live here and not in the forms, they survive the change of step.
 */
function ResetPasswordPanel({ initialEmail, stub, onToken, onBack }: PanelProps) {
  const task = useFormSubmit();
  const [email, setEmail] = useState(initialEmail);
  const [isSent, setSent] = useState(false);
  const address = email.trim();
  // Serves both the first request and the resend in the second step, where setting `isSent` again
  // changes nothing.
  const send = () =>
    task.run("Could not send a reset code", async () => {
      task.setInfo("");
      await stub.requestPasswordReset(address);
      task.setInfo(`If ${address} has a Velmo account, we sent it a 6-digit code.`);
      // Reached only if the request succeeded. After a failure the founder stays on the first step
      // and can correct the address.
      setSent(true);
    });
  if (!isSent) {
    const about = "Enter the email on your Velmo account and we'll send you a 6-digit code.";
    return (
      <Panel title="Reset your password" about={about} task={task} onBack={onBack}>
        <RequestCodeForm email={email} onChange={setEmail} task={task} busy="Sending…" onSubmit={send} />
      </Panel>
    );
  }
  // This step has no email field and uses the address entered before. To use another one, the
  // founder goes back to sign in and starts again.
  const about = "Then choose a new password. You'll be signed in straight after.";
  return (
    <Panel title="Enter your code" about={about} task={task} onBack={onBack}>
      <ResetPasswordWithCodeForm
        words={RESET_WORDS}
        repeatLabel="Confirm new password"
        email={address}
        stub={stub}
        task={task}
        onSuccess={onToken}
        onResend={send}
      />
    </Panel>
  );
}
