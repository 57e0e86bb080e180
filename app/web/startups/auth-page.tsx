import { Link, useNavigate, useSearch } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import {
  CodeField,
  Form,
  NewPasswordFields,
  SubmitButton,
  TaskNotices,
  TextButton,
  UsernameField,
} from "../account/code-forms.tsx";
import { emailProblem, isWholeCode, newPasswordReady, usernameProblem } from "../account/form-rules.ts";
import { OAuthButtons } from "../account/outside-buttons.tsx";
import { prehashPassword } from "../account/password-hash.ts";
import { authErrorMessage, loginWithPassword, signUp } from "../account/sign-in.ts";
import { type Task, useTask } from "../account/use-task.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { useServerConfig, useSignInSettings } from "../foundation/server-config.tsx";
import { useRpcStub } from "../foundation/session/rpc-context.tsx";
import type { AccountStub, RootStub } from "../foundation/session/rpc-session.ts";
import { ServerAway } from "../foundation/session/server-away.tsx";
import { useSessionAuth } from "../foundation/session/session-context.tsx";
import { getSessionToken, setSessionToken } from "../foundation/session/token-store.ts";
import { Button, Card, Field, Notice, PasswordInput, TextInput } from "../ui/index.ts";
import { STARTUP_PROGRAM_URL } from "./addresses.ts";
import { Waiting } from "./founders-only.tsx";
import { Eyebrow, Lede, OutsideLink, PageTitle } from "./parts.tsx";
import { HeaderBar, StartupsFrame } from "./startups-chrome.tsx";

type Mode = "signin" | "signup";
/** Who signed up in this window, for the form that comes next. */
let lastCreated = { username: "", email: "" };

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

export const StartupsSigninPage = () => <StartupsAuthPage mode="signin" />;
export const StartupsSignupPage = () => <StartupsAuthPage mode="signup" />;

/** Where founders sign in, with the account that they have everywhere in Velmo, or make one. */
function StartupsAuthPage({ mode }: { mode: Mode }) {
  const { title, question, other, heading, points } = WORDS[mode];
  useDocumentTitle(title, { exact: true });
  const { isAuthenticated, isLoading, error } = useSessionAuth();
  const navigate = useNavigate();
  useEffect(() => {
    if (isAuthenticated) void navigate({ to: "/startups/dashboard", replace: true });
  }, [isAuthenticated, navigate]);
  const config = useServerConfig();

  if (error) return <ServerAway sentence={error} />;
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
          <ol className="mt-9">
            {points.map(([name, about], index) => (
              <li key={name} className="flex gap-4 border-t border-line py-4">
                <span className="startups-step" data-size="small">
                  {index + 1}
                </span>
                <span>
                  <strong className="block">{name}</strong>
                  <span className="text-base text-ink-soft">{about}</span>
                </span>
              </li>
            ))}
          </ol>
          <UsedSquares rows={4} columns={24} every={7} />
        </div>
        <Card className="startups-card grid w-full max-w-[440px] gap-5 text-base @min-[961px]:justify-self-end">
          {isLoading || isAuthenticated || !config ? <Waiting /> : <StartupsAuthForm key={mode} mode={mode} />}
        </Card>
      </div>
    </StartupsFrame>
  );
}

/** Tokens as squares, some of them used. */
export const UsedSquares = ({ rows, columns, every }: { rows: number; columns: number; every: number }) => (
  <div aria-hidden="true" className="mt-5 grid gap-1" style={{ gridTemplateColumns: `repeat(${columns}, 10px)` }}>
    {Array.from({ length: rows * columns }, (_, index) => (
      <span key={index} className={`h-2.5 rounded-[3px] ${index % every ? "bg-tint" : "bg-ink"}`} />
    ))}
  </div>
);

const looksLikeAddress = (text: string) => (text.includes("@") ? text.trim() : "");

function StartupsAuthForm({ mode }: { mode: Mode }) {
  const isSignUp = mode === "signup";
  const { created } = useSearch({ strict: false });
  const welcomed = !isSignUp && created === true;
  const { authVendors, passwordAuthEnabled, signupsEnabled, passwordResetEnabled, emailVerificationRequired } =
    useSignInSettings();
  const stub = useRpcStub();
  const session = useSessionAuth();
  const navigate = useNavigate();
  const task = useTask();
  const [typed, setTyped] = useState({ login: welcomed ? lastCreated.username : "", email: "", password: "", repeat: "" });
  const [panel, setPanel] = useState<{ kind: "confirm" | "reset"; email: string } | null>(null);
  const { login, email, password, repeat } = typed;
  function type(next: Partial<typeof typed>) {
    task.setError("");
    setTyped((before) => ({ ...before, ...next }));
  }
  /** Busy until the dashboard opens. */
  async function enter(token: string) {
    setSessionToken(token);
    await session.login(token);
  }

  const logIn = () =>
    task.run("Sign in failed", async () => {
      try {
        const token = await loginWithPassword(stub, login, password);
        if (!token) return "Invalid username, email, or password";
        await enter(token);
      } catch (error) {
        if (!/^verify your email/i.test(authErrorMessage(error, "Sign in failed"))) throw error;
        const isNew = login.trim().toLowerCase() === lastCreated.username.toLowerCase();
        setPanel({ kind: "confirm", email: looksLikeAddress(login) || (isNew ? lastCreated.email : "") });
      }
    });
  const makeAccount = () =>
    task.run("Account creation failed", async () => {
      const address = email.trim();
      const token = await signUp(stub, { username: login, email: address, password });
      if (!token) return "Username already exists";
      // They sign in themselves, with the password that they just chose.
      void endSession(stub, token);
      lastCreated = { username: login, email: address };
      await navigate({ to: "/startups/signin", search: { created: true } });
    });

  const showsPassword = passwordAuthEnabled && (!isSignUp || signupsEnabled);
  const ready =
    !task.busy &&
    login !== "" &&
    password !== "" &&
    (!isSignUp || (email !== "" && !usernameProblem(login) && !emailProblem(email) && newPasswordReady(password, repeat)));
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
      {!panel && showsPassword && (
        <Form ready={ready} onSubmit={isSignUp ? makeAccount : logIn}>
          <UsernameField
            label={isSignUp ? "Username" : "Username or email"}
            placeholder={isSignUp ? "yourname" : "username or you@example.com"}
            problem={isSignUp ? usernameProblem(login) : ""}
            value={login}
            onChange={(event) => type({ login: event.currentTarget.value })}
            disabled={task.busy}
          />
          {isSignUp ? (
            <>
              <EmailField email={email} onChange={(next) => type({ email: next })} disabled={task.busy} />
              <NewPasswordFields
                labels={["Password", "Confirm password"]}
                placeholders={["••••••••", "••••••••"]}
                password={password}
                repeat={repeat}
                onChange={type}
                disabled={task.busy}
              />
            </>
          ) : (
            <Field
              label="Password"
              aside={
                passwordResetEnabled && (
                  <span className="text-small text-ink-soft">
                    <TextButton
                      onClick={() => {
                        task.setError("");
                        setPanel({ kind: "reset", email: looksLikeAddress(login) });
                      }}
                    >
                      Forgot password?
                    </TextButton>
                  </span>
                )
              }
            >
              <PasswordInput
                value={password}
                onChange={(event) => type({ password: event.currentTarget.value })}
                placeholder="••••••••"
                autoComplete="current-password"
                disabled={task.busy}
              />
            </Field>
          )}
          {task.error && <Notice tone="bad">{task.error}</Notice>}
          <SubmitButton ready={ready} busy={task.busy}>
            {isSignUp ? (task.busy ? "Creating account…" : "Create account") : task.busy ? "Signing in…" : "Sign in"}
          </SubmitButton>
        </Form>
      )}
      {!panel && authVendors.length > 0 && (
        <>
          {showsPassword && (
            <div className="flex items-center gap-3 text-small text-ink-faint before:h-px before:flex-1 before:bg-line after:h-px after:flex-1 after:bg-line">
              or
            </div>
          )}
          <OAuthButtons
            stub={stub}
            vendors={authVendors}
            onSuccess={() => {
              const token = getSessionToken();
              if (token) void session.login(token);
            }}
          />
        </>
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

async function endSession(stub: RootStub, token: string) {
  try {
    const account = (await stub.authenticate(token)) as unknown as AccountStub;
    await account.logout();
    account[Symbol.dispose]();
  } catch {
    // Nobody has the token.
  }
}

function EmailField({
  email,
  onChange,
  ...props
}: {
  email: string;
  onChange: (email: string) => void;
  disabled?: boolean;
  autoFocus?: boolean;
}) {
  return (
    <Field label="Email" error={emailProblem(email)}>
      <TextInput
        {...props}
        type="email"
        value={email}
        onChange={(event) => onChange(event.currentTarget.value)}
        placeholder="you@example.com"
        autoComplete="email"
      />
    </Field>
  );
}

type PanelProps = { initialEmail: string; stub: RootStub; onToken: (token: string) => Promise<void>; onBack: () => void };
const WRONG_CODE = "That code is wrong or has expired. Check it, or send a new one.";
const isAddress = (email: string) => email.trim() !== "" && !emailProblem(email);

function Panel({
  title,
  about,
  task,
  onBack,
  children,
}: {
  title: string;
  about: string;
  task: Task;
  onBack: () => void;
  children: React.ReactNode;
}) {
  return (
    <>
      <header>
        <h2 className="text-title">{title}</h2>
        <p className="text-ink-soft">{about}</p>
      </header>
      <TaskNotices task={task} />
      {children}
      <Button variant="quiet" onClick={onBack}>
        Back to sign in
      </Button>
    </>
  );
}

/** For a server that lets nobody in before their address is confirmed. */
function ConfirmEmailPanel({ initialEmail, stub, onToken, onBack }: PanelProps) {
  const task = useTask();
  const [email, setEmail] = useState(initialEmail);
  const [code, setCode] = useState("");
  const ready = isAddress(email) && isWholeCode(code) && !task.busy;
  const confirm = () =>
    task.run("Could not confirm your email", async () => {
      task.setInfo("");
      const token = await stub.verifyEmailOtp(email.trim(), code);
      if (!token) return WRONG_CODE;
      await onToken(token);
    });
  const resend = () =>
    task.run("Could not send a new code", async () => {
      task.setInfo("");
      await stub.resendVerificationEmail(email.trim());
      task.setInfo(`If ${email.trim()} belongs to an account waiting for confirmation, a new code is on its way.`);
    });
  return (
    <Panel
      title="Confirm your email"
      about="Your password is right. Enter the 6-digit code from the email we sent when you signed up, or open the link in it."
      task={task}
      onBack={onBack}
    >
      <Form ready={ready} onSubmit={confirm}>
        <EmailField
          email={email}
          onChange={(next) => {
            task.setError("");
            setEmail(next);
          }}
          autoFocus={!initialEmail}
        />
        <CodeField
          label="Confirmation code"
          code={code}
          onChange={(next) => {
            task.setError("");
            setCode(next);
          }}
          autoFocus={initialEmail !== ""}
        />
        <SubmitButton ready={ready} busy={task.busy}>
          {task.busy ? "Confirming…" : "Confirm and sign in"}
        </SubmitButton>
        <Button disabled={!isAddress(email) || task.busy} onClick={resend}>
          Send a new code
        </Button>
      </Form>
    </Panel>
  );
}

function ResetPasswordPanel({ initialEmail, stub, onToken, onBack }: PanelProps) {
  const task = useTask();
  const [email, setEmail] = useState(initialEmail);
  const [isSent, setSent] = useState(false);
  const [code, setCode] = useState("");
  const [{ password, repeat }, setPasswords] = useState({ password: "", repeat: "" });
  const address = email.trim();
  const send = () =>
    task.run("Could not send a reset code", async () => {
      task.setInfo("");
      await stub.requestPasswordReset(address);
      task.setInfo(`If ${address} has an Velmo account, we sent it a 6-digit code.`);
      setSent(true);
    });
  const reset = () =>
    task.run("Could not reset your password", async () => {
      task.setInfo("");
      const loginId = await stub.resolvePasswordLoginId(address);
      const token =
        loginId && (await stub.resetPasswordWithOtp(address, code, loginId, await prehashPassword(loginId, password)));
      if (!token) return WRONG_CODE;
      await onToken(token);
    });

  if (!isSent) {
    const ready = isAddress(email) && !task.busy;
    const about = "Enter the email on your Velmo account and we'll send you a 6-digit code.";
    return (
      <Panel title="Reset your password" about={about} task={task} onBack={onBack}>
        <Form ready={ready} onSubmit={send}>
          <EmailField
            email={email}
            onChange={(next) => {
              task.setError("");
              setEmail(next);
            }}
            autoFocus
          />
          <SubmitButton ready={ready} busy={task.busy}>
            {task.busy ? "Sending…" : "Send reset code"}
          </SubmitButton>
        </Form>
      </Panel>
    );
  }
  const ready = isWholeCode(code) && newPasswordReady(password, repeat) && !task.busy;
  const about = "Then choose a new password. You'll be signed in straight after.";
  return (
    <Panel title="Enter your code" about={about} task={task} onBack={onBack}>
      <Form ready={ready} onSubmit={reset}>
        <CodeField
          label="Reset code"
          code={code}
          onChange={(next) => {
            task.setError("");
            setCode(next);
          }}
          autoFocus
        />
        <NewPasswordFields
          labels={["New password", "Confirm new password"]}
          password={password}
          repeat={repeat}
          onChange={(next) => {
            task.setError("");
            setPasswords((before) => ({ ...before, ...next }));
          }}
        />
        <SubmitButton ready={ready} busy={task.busy}>
          {task.busy ? "Resetting…" : "Reset password and sign in"}
        </SubmitButton>
        <Button disabled={task.busy} onClick={send}>
          Send a new code
        </Button>
      </Form>
    </Panel>
  );
}
