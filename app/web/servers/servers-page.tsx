import { Navigate } from "@tanstack/react-router";
import { useEffect, useRef, useState } from "react";
import type { VelmoDesktop } from "../../bridge/channels.ts";
import type { DeployAction, ServerView } from "../../bridge/records.ts";
import { defineAnswer, useAnswer } from "../foundation/answers.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { getRemoteBridge } from "../foundation/remote-bridge.ts";
import { StudioTopBar } from "../studio/top-bar.tsx";
import {
  addToast,
  Button,
  Checkbox,
  ChevronDown,
  CircleAlert,
  CircleCheck,
  Copy,
  EmptyState,
  Folder,
  IconButton,
  Link,
  Notice,
  Pill,
  Plus,
  ShieldCheck,
  SquareTerminal,
  Undo2,
  X,
} from "../ui/index.ts";
import { type ActivityRecord, describeActivity } from "./describe-activity.ts";
import { mayEndTerminal } from "./end-terminal.ts";
import { openTerminals } from "./open-terminals.ts";
import { profileOf, SERVER_ENVIRONMENT_LABELS, ServerForm } from "./server-form.tsx";
import { ServerTerminal } from "./server-terminal.tsx";

type Remote = VelmoDesktop["remote"];
const MOST_ACTIVITY = 50;
const TUNNELS_EVERY = 4_000;

const page = defineAnswer(
  async (remote: Remote) => {
    const [servers, activity] = await Promise.all([remote.list(), remote.activity()]);
    return { servers, activity: activity.toReversed() };
  },
  { what: "the servers", freshFor: 0, everybodys: true },
);

export function ServersPage() {
  const [remote] = useState(getRemoteBridge);
  return remote ? <Servers remote={remote} /> : <Navigate to="/" replace />;
}

function Servers({ remote }: { remote: Remote }) {
  useDocumentTitle("Servers");
  const { value, failed, reload } = useAnswer(page, remote);
  // The connection may have ended with it.
  useEffect(() => remote.onTerminalExit(reload), [remote, reload]);
  const servers = value?.servers ?? [];
  const [form, setForm] = useState<ServerView | "new" | null>(null);
  const [openId, setOpenId] = useState<string | null>(null);
  const terminals = openTerminals(remote);
  const [terminalId, setTerminalId] = useState(() =>
    terminals.shown && terminals.has(terminals.shown) ? terminals.shown : null,
  );
  const showTerminal = (id: string | null) => {
    terminals.shown = id;
    setTerminalId(id);
  };
  async function closeTerminal({ id, name }: ServerView) {
    const request = {
      title: "Close this terminal?",
      message: `Something is still running in it on ${name}. Closing the terminal ends it.`,
      confirmLabel: "Close terminal",
    };
    if (!(await mayEndTerminal(remote, id, request))) return;
    terminals.close(id);
    showTerminal(null);
    reload();
  }
  const terminal = servers.find(({ id }) => id === terminalId);
  return (
    <div className="@container flex h-full flex-col">
      <StudioTopBar
        left={<h1 className="font-semibold">Servers</h1>}
        right={
          <Button variant="primary" onClick={() => setForm("new")}>
            <Plus />
            Add server
          </Button>
        }
      />
      <div className="min-h-0 flex-1 overflow-y-auto @[860px]:grid @[860px]:grid-cols-[minmax(320px,400px)_minmax(0,1fr)] @[860px]:overflow-hidden">
        <div className="flex flex-col gap-3 px-3 pb-6 @[860px]:overflow-y-auto">
          {value && !servers.length && <EmptyState title="No servers yet. Add one to let Velmo work on it over SSH." />}
          {!value && failed && <EmptyState title="The servers couldn’t be loaded." actionLabel="Try again" onAction={reload} />}
          {servers.map((server, index) => (
            <ServerCard
              key={server.id}
              remote={remote}
              server={server}
              open={openId === server.id || (openId === null && index === 0)}
              hasTerminal={terminalId === server.id}
              onToggle={(open) => setOpenId(open ? server.id : "")}
              onTerminal={() => showTerminal(server.id)}
              onEdit={() => setForm(server)}
              onChanged={reload}
            />
          ))}
          <Rules remote={remote} />
        </div>
        <div className="flex min-w-0 flex-col border-line @[860px]:overflow-y-auto @[860px]:border-l">
          {terminal && (
            <section key={terminal.id} ref={keepInView} aria-label={`Terminal: ${terminal.name}`}>
              <header
                className={`flex h-12 items-center gap-2 border-b-2 px-4 ${terminal.role === "production" ? "border-bad" : "border-line"}`}
              >
                <SquareTerminal />
                <h2 className="truncate font-medium">Terminal: {terminal.name}</h2>
                <RoleBadge role={terminal.role} />
                <span className="flex-1" />
                <IconButton label="Close terminal" onClick={() => void closeTerminal(terminal)}>
                  <X />
                </IconButton>
              </header>
              <div className="h-[min(27.5rem,calc(100dvh-7rem))]">
                <ServerTerminal remote={remote} server={terminal} onOpened={reload} />
              </div>
            </section>
          )}
          <Activity remote={remote} records={value?.activity ?? []} onChanged={reload} />
        </div>
      </div>
      {form && (
        <ServerForm
          remote={remote}
          server={form === "new" ? null : form}
          onClose={() => setForm(null)}
          onSaved={() => {
            setForm(null);
            reload();
          }}
        />
      )}
    </div>
  );
}

/** In a small window the terminal stands below the servers: it is shown whole when it opens, and while somebody types in it. */
function keepInView(section: HTMLElement) {
  const show = () => section.scrollIntoView({ block: "nearest" });
  const resized = () => section.contains(document.activeElement) && show();
  show();
  window.addEventListener("resize", resized);
  return () => window.removeEventListener("resize", resized);
}

const TONES = { dev: "neutral", staging: "warn", production: "bad" } as const;
const RoleBadge = ({ role }: Pick<ServerView, "role">) => <Pill tone={TONES[role]}>{SERVER_ENVIRONMENT_LABELS[role]}</Pill>;
const addressOf = ({ username, host, port }: ServerView) => `${username}@${host}${port === 22 ? "" : `:${port}`}`;

type CardProps = {
  remote: Remote;
  server: ServerView;
  open: boolean;
  hasTerminal: boolean;
  onToggle: (open: boolean) => void;
  onTerminal: () => void;
  onEdit: () => void;
  onChanged: () => void;
};
type Tested = { ok: true; text: string } | { ok: false; text: string; keyRefused: boolean };
type Shown = Tested & {
  /** What it was said of: it says nothing about another address. */
  address: string;
};

function ServerCard({ remote, server, open, hasTerminal, onToggle, onTerminal, onEdit, onChanged }: CardProps) {
  const { id, name, askBeforeChanges, defaultDir } = server;
  const [testing, setTesting] = useState(false);
  const address = addressOf(server);
  const [shown, setShown] = useState<Shown | null>(null);
  const tested = shown?.address === address ? shown : null;
  const setTested = (next: Tested | null) => setShown(next && { ...next, address });
  // A failure is over once the server is connected, whoever did it.
  useEffect(() => {
    if (server.connected) setShown((before) => (before?.ok ? before : null));
  }, [server.connected]);
  const [removing, setRemoving] = useState(false);
  const fingerprint = (server.hostKey as { fingerprint?: string } | null)?.fingerprint;

  async function test() {
    setTesting(true);
    setTested(null);
    try {
      const result = await remote.test(id);
      if (result.ok) setTested({ ok: true, text: `Connected as ${result.user} (${result.system}).` });
      else setTested({ ok: false, text: result.error, keyRefused: result.keyRefused ?? false });
    } catch {
      setTested({ ok: false, text: "The test could not run.", keyRefused: false });
    }
    setTesting(false);
    onChanged();
  }
  async function signInWithPassword() {
    const saved = await remote.save(id, { ...profileOf(server), auth: { type: "password" } });
    setTested(saved.ok ? null : { ok: false, text: saved.error, keyRefused: false });
    onChanged();
  }
  const mayEnd = (title: string, what: string, confirmLabel: string) =>
    mayEndTerminal(remote, id, {
      title,
      message: `Something is still running in its terminal. ${what} ends it.`,
      confirmLabel,
    });
  async function forgetPassword() {
    if (!(await mayEnd(`Forget the password of ${name}?`, "Forgetting the password", "Forget password"))) return;
    await remote.forgetPassword(id);
    onChanged();
  }
  async function remove() {
    if (!(await mayEnd(`Remove ${name}?`, "Removing the server", "Remove server"))) return;
    if (server.staging && !(await askToConfirm(endOfStaging(name, server.staging)))) return;
    const { ok } = await remote.remove(id).catch(() => ({ ok: false }));
    if (!ok) setTested({ ok: false, text: "The server could not be removed.", keyRefused: false });
    onChanged();
  }

  return (
    <section aria-label={name} className={open ? "rounded-card border border-line bg-surface" : "border-b border-line"}>
      <button
        type="button"
        aria-expanded={open}
        className="grid w-full grid-cols-[minmax(0,1fr)_auto] items-center gap-x-2 gap-y-1 p-3 text-left"
        onClick={() => onToggle(!open)}
      >
        <span className="truncate font-semibold">{name}</span>
        <RoleBadge role={server.role} />
        <span className="truncate font-mono text-small text-ink-soft">{address}</span>
        {server.connected ? (
          <span className="flex items-center gap-1.5 text-small text-good">
            <span className="size-1.5 rounded-full bg-good" aria-hidden="true" />
            connected
          </span>
        ) : (
          <ChevronDown className={`size-3.5 justify-self-end text-ink-faint ${open ? "rotate-180" : ""}`} />
        )}
      </button>
      {open && (
        <div className="grid gap-2 px-3 pb-3 text-small text-ink-soft">
          <p className="flex gap-2">
            <Folder className="mt-0.5 size-3.5" />
            <span>
              {askBeforeChanges
                ? "Velmo Code asks before changing anything here"
                : "Velmo Code works here as the account it signs in with"}
              {defaultDir && `, starting in ${defaultDir}`}.
            </span>
          </p>
          <p className="flex min-w-0 gap-2">
            <ShieldCheck className="mt-0.5 size-3.5" />
            <span className="min-w-0 [overflow-wrap:anywhere]">
              {fingerprint ? (
                <>
                  Identity verified: <code>{fingerprint}</code>
                </>
              ) : (
                "Identity not verified yet: you will be asked to compare it on first connection."
              )}
            </span>
          </p>
          <div className="flex flex-wrap items-center gap-2 pt-1">
            <Button size="small" busy={testing} onClick={() => void test()}>
              {testing ? "Testing…" : "Test"}
            </Button>
            <Button size="small" aria-pressed={hasTerminal} onClick={onTerminal}>
              Terminal
            </Button>
            <Button size="small" onClick={onEdit}>
              Edit
            </Button>
            {server.passwordSaved && (
              <Button size="small" onClick={() => void forgetPassword()}>
                Forget password
              </Button>
            )}
            <span className="flex-1" />
            <Button
              size="small"
              variant={removing ? "danger" : "quiet"}
              onBlur={() => setRemoving(false)}
              onClick={() => (removing ? void remove() : setRemoving(true))}
            >
              {removing ? "Remove?" : "Remove"}
            </Button>
          </div>
        </div>
      )}
      {tested && (
        <p
          role={tested.ok ? "status" : "alert"}
          className={`flex items-center gap-2 border-t border-line px-3 py-2 ${tested.ok ? "text-good" : "text-bad"}`}
        >
          {tested.ok ? <CircleCheck /> : <CircleAlert />}
          <span className="min-w-0 flex-1">{tested.text}</span>
          {!tested.ok && tested.keyRefused && (
            <Button size="small" onClick={() => void signInWithPassword()}>
              Use a password instead
            </Button>
          )}
        </p>
      )}
      {open && server.staging && <StagingCopy remote={remote} id={id} staging={server.staging} onChanged={onChanged} />}
      {open && <Tunnels remote={remote} server={server} />}
    </section>
  );
}

/** What the person gives up with a server whose live site is protected by a copy. */
const endOfStaging = (name: string, { liveDir, saved }: NonNullable<ServerView["staging"]>) => ({
  title: `Remove ${name}?`,
  message: [
    `Staging of ${liveDir} ends with it. The copy stays on the server, with whatever in it is not live yet.`,
    saved && `“Undo deploy” ends as well: the live versions that it would put back stay in ${saved} there.`,
  ]
    .filter(Boolean)
    .join(" "),
  confirmLabel: "Remove server",
});

type Staged = { remote: Remote; id: string; staging: NonNullable<ServerView["staging"]>; onChanged: () => void };
/** The way to what waits in a copy, and back from what was deployed, whatever the Preview shows. */
function StagingCopy({ remote, id, staging: { liveDir, saved }, onChanged }: Staged) {
  const [busy, setBusy] = useState<DeployAction | null>(null);
  async function act(action: DeployAction) {
    setBusy(action);
    await remote.deployAction(id, action).catch(() => {});
    setBusy(null);
    onChanged();
  }
  const button = (action: DeployAction) => ({
    size: "small" as const,
    busy: busy === action,
    disabled: busy !== null && busy !== action,
    onClick: () => void act(action),
  });
  return (
    <div className="flex flex-wrap items-center gap-2 border-t border-line px-3 py-2 text-small text-ink-soft">
      <Copy className="size-3.5" />
      <span className="min-w-40 flex-1 [overflow-wrap:anywhere]">
        Velmo edits a staging copy of {liveDir}. The live site is unchanged until you deploy.
      </span>
      <Button {...button("deploy")}>Deploy…</Button>
      {saved && <Button {...button("undo-deploy")}>Undo deploy</Button>}
    </div>
  );
}

/** The ports of the server that the agent opened on this computer. */
function Tunnels({ remote, server }: { remote: Remote; server: ServerView }) {
  const [tunnels, setTunnels] = useState<Awaited<ReturnType<Remote["tunnels"]>>>([]);
  useEffect(() => {
    let over = false;
    const look = () =>
      remote.tunnels().then(
        (all) => !over && setTunnels(all.filter(({ hostId }) => hostId === server.id)),
        () => {},
      );
    void look();
    const timer = setInterval(look, TUNNELS_EVERY);
    return () => {
      over = true;
      clearInterval(timer);
    };
  }, [remote, server.id]);
  return tunnels.map(({ url, remotePort }) => (
    <p key={remotePort} className="flex items-center gap-2 border-t border-line px-3 py-2 text-small text-ink-soft">
      <Link className="size-3.5" />
      <span className="min-w-0 flex-1">
        Tunnel: {url} reaches port {remotePort} on {server.name}
      </span>
      <Button
        size="small"
        variant="quiet"
        onClick={async () => {
          await remote.closeTunnel(server.id, remotePort);
          setTunnels((before) => before.filter((tunnel) => tunnel.remotePort !== remotePort));
        }}
      >
        Close
      </Button>
    </p>
  ));
}

const rules = defineAnswer((remote: Remote) => remote.settings(), {
  what: "the rules for servers",
  freshFor: 0,
  everybodys: true,
});

function Rules({ remote }: { remote: Remote }) {
  const { value, failed, reload } = useAnswer(rules, remote);
  const change = (connectWithoutAsking: boolean) =>
    rules.change([], {
      now: () => ({ connectWithoutAsking }),
      send: () => remote.setSettings({ connectWithoutAsking }),
      undo: () => ({ connectWithoutAsking: !connectWithoutAsking }),
    });
  return (
    <div className="mt-auto grid gap-3 border-t border-line px-3 pt-4 text-small text-ink-soft">
      <p>
        Velmo Code works on a server the way you do in a terminal: it reads and changes files and runs commands as the account it
        signs in with, in any folder, on any server you set up, production included. It never shows a password or key to the AI.
        You can set a server to ask first.
      </p>
      <div>
        {value && (
          <Checkbox
            label="Connect to a server I name in a task without asking"
            checked={value.connectWithoutAsking}
            onCheckedChange={(next) =>
              void change(next).catch(() => addToast({ title: "The setting could not be saved.", variant: "error" }))
            }
          />
        )}
        {!value && failed && (
          <Notice tone="bad" action={<Button onClick={reload}>Try again</Button>}>
            Whether Velmo asks before it connects couldn’t be read.
          </Notice>
        )}
        <p className="mt-1 ml-6">
          Off by default. Velmo still checks the server’s identity, and uses your SSH keys and known servers like the ssh command
          does.
        </p>
      </div>
    </div>
  );
}

const moment = new Intl.DateTimeFormat(undefined, { day: "numeric", month: "short", hour: "2-digit", minute: "2-digit" });

/** What happened lately, and every change that can still be taken back, however long ago it was. */
function Activity({ remote, records, onChanged }: { remote: Remote; records: readonly ActivityRecord[]; onChanged: () => void }) {
  const [error, setError] = useState<string | null>(null);
  const [note, setNote] = useState<string | null>(null);
  const [busy, setBusy] = useState<unknown>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  const shown = records.filter(({ canUndo }, index) => index < MOST_ACTIVITY || canUndo);
  if (!shown.length) return null;
  async function undo(backupId: string, button: HTMLElement) {
    setError(null);
    setNote(null);
    setBusy(backupId);
    const result = await remote
      .undo(backupId)
      .catch(() => ({ ok: false as const, error: "The change could not be taken back." }));
    if (!result.ok) setError(result.error);
    else setNote(result.note ?? null);
    // The button goes: whoever uses the keyboard goes on from the top of the list, where the latest change is.
    if (result.ok && document.activeElement === button) heading.current?.focus({ preventScroll: true });
    setBusy(null);
    onChanged();
  }
  return (
    <section aria-label="Recent activity" className="px-4 py-3">
      <h2 ref={heading} tabIndex={-1} className="mb-2 font-medium outline-none">
        Recent activity
      </h2>
      {error && (
        <p role="alert" className="mb-2 text-bad">
          {error}
        </p>
      )}
      {note && (
        <Notice tone="warn" className="mb-2">
          {note}
        </Notice>
      )}
      <ul>
        {shown.map((record, index) => (
          <li key={`${record.at}-${index}`} className="flex min-h-8 items-center gap-3 text-small">
            <time className="w-28 flex-none whitespace-nowrap text-ink-faint tabular-nums">
              {moment.format(new Date(String(record.at)))}
            </time>
            <span className="min-w-0 flex-1 text-ink-soft [overflow-wrap:anywhere]">{describeActivity(record)}</span>
            {record.canUndo === true && (
              <Button
                size="small"
                variant="quiet"
                busy={busy === record.backupId}
                onClick={({ currentTarget }) => void undo(String(record.backupId), currentTarget)}
              >
                <Undo2 className="size-3.5" />
                Undo
              </Button>
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
