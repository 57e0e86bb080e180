/*
 * Shows one server as a card that folds open, with its actions, the result of the last test, its
 * staging copy and its tunnels. The parent owns the server's data and whether the card is open;
 * the card holds only passing state, such as a running test. Actions go through the remote and
 * then call onChanged, so that the parent can supply fresh data. Those that would end a terminal
 * first pass through confirmEndTerminal.
 */
import { useEffect, useState } from "react";
import type { DeployAction, ServerView } from "../../bridge/records.ts";
import { askToConfirm } from "../foundation/dialogs.tsx";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { Remote } from "../foundation/remote-bridge.ts";
import { Button, ChevronDown, CircleAlert, CircleCheck, Copy, Folder, Link, Pill, ShieldCheck } from "../ui/index.ts";
import { confirmEndTerminal } from "./end-terminal.ts";
import { profileOf, SERVER_ENVIRONMENT_LABELS } from "./server-form.tsx";

/**
 * Milliseconds between two looks at the open tunnels.
 */
const TUNNELS_EVERY = 4_000;

const TONES = { dev: "neutral", staging: "warn", production: "bad" } as const;
export const RoleBadge = ({ role }: Pick<ServerView, "role">) => (
  <Pill tone={TONES[role]}>{SERVER_ENVIRONMENT_LABELS[role]}</Pill>
);
/**
 * Port 22 is left out: "me@web" for port 22, "me@web:2222" for port 2222. The card also compares
 * this text to tell whether a test result still belongs to the server.
 */
const formatServerAddress = ({ username, host, port }: ServerView) => `${username}@${host}${port === 22 ? "" : `:${port}`}`;

type CardProps = {
  remote: Remote;
  server: ServerView;
  open: boolean;
  hasTerminal: boolean;
  onToggle: (open: boolean) => void;
  onTerminal: () => void;
  onEdit: () => void;
  /**
   * Called after a test, a change of sign-in, a forgotten password or a removal, also if the
   * action reported a failure.
   */
  onChanged: () => void;
};
/**
 * A failed result also says whether the key was refused, which decides whether the offer to use a
 * password appears.
 */
type Tested = { ok: true; text: string } | { ok: false; text: string; keyRefused: boolean };
type Shown = Tested & {
  /** The address that was tested. The result is hidden if the address changes. */
  address: string;
};

/** Id of the terminal beside the list of servers. */
export const SERVER_TERMINAL_ID = "server-terminal";

/** A server in the list: its state and its actions. */
export function ServerCard({ remote, server, open, hasTerminal, onToggle, onTerminal, onEdit, onChanged }: CardProps) {
  const { id, name, askBeforeChanges, defaultDir } = server;
  const [testing, setTesting] = useState(false);
  const address = formatServerAddress(server);
  const [shown, setShown] = useState<Shown | null>(null);
  // Derived on each render, so a result for "me@web" disappears at once when the server is edited
  // to "me@web2", without anything having to clear it.
  const tested = shown?.address === address ? shown : null;
  // Stamps the result with the address of the render in which the action began. If the server is
  // edited during a test, the late result carries the old address and stays hidden.
  const setTested = (next: Tested | null) => setShown(next && { ...next, address });
  // Hide the error of a failed test as soon as the server is connected.
  useEffect(() => {
    // A successful result is kept; only a failed one is dropped.
    if (server.connected) setShown((before) => (before?.ok ? before : null));
  }, [server.connected]);
  // Removing takes two clicks: the first turns the button into "Remove?", the second calls remove.
  // Moving focus away from the button resets it.
  const [removing, setRemoving] = useState(false);
  // Undefined until a host key is known; the card then says that the identity is not verified yet.
  const fingerprint = (server.hostKey as { fingerprint?: string } | null)?.fingerprint;

  // Clears the previous result before starting, so that an old success is not on screen during the
  // new test. A call that rejects gets a general message, while a test that ran and failed shows
  // the error it returned.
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
  // Sends the whole saved profile with only the sign-in method replaced, which also drops a key
  // path stored in it. Success clears the error that offered this button; it does not run a new
  // test.
  async function signInWithPassword() {
    const saved = await remote.save(id, { ...profileOf(server), auth: { type: "password" } });
    setTested(saved.ok ? null : { ok: false, text: saved.error, keyRefused: false });
    onChanged();
  }
  // Resolves to true without a question when the terminal is idle or there is none. The caller
  // must stop on false, since the action that follows ends the terminal.
  const mayEnd = (title: string, what: string, confirmLabel: string) =>
    confirmEndTerminal(remote, id, {
      title,
      message: `Something is still running in its terminal. ${what} ends it.`,
      confirmLabel,
    });
  async function forgetPassword() {
    if (!(await mayEnd(`Forget the password of ${name}?`, "Forgetting the password", "Forget password"))) return;
    await remote.forgetPassword(id);
    onChanged();
  }
  // Up to two questions come first: one if a program is running in the terminal, one if the server
  // has a staging copy. Declining either leaves everything as it is.
  async function remove() {
    if (!(await mayEnd(`Remove ${name}?`, "Removing the server", "Remove server"))) return;
    if (server.staging && !(await askToConfirm(removalWarning(name, server.staging)))) return;
    // A rejected call is treated like a refused one, so both lead to the same message and the card
    // is still refreshed.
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
            <Button
              size="small"
              aria-pressed={hasTerminal}
              aria-controls={hasTerminal ? SERVER_TERMINAL_ID : undefined}
              onClick={onTerminal}
            >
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
            <Button
              size="small"
              className="ml-auto"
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
      <Tunnels remote={remote} server={server} />
    </section>
  );
}

/** The confirmation for removing a server with a staging copy. */
const removalWarning = (name: string, { liveDir, saved, ended }: NonNullable<ServerView["staging"]>) => ({
  title: `Remove ${name}?`,
  message: [
    !ended && `Staging of ${liveDir} ends with it. The copy stays on the server, with whatever in it is not live yet.`,
    saved && `“Undo deploy” ends as well: the live versions that it would put back stay in ${saved} there.`,
  ]
    .filter(Boolean)
    .join(" "),
  confirmLabel: "Remove server",
});

/**
 * The staging copy is required here; the card renders this part only if the server has one.
 */
type Staged = { remote: Remote; id: string; staging: NonNullable<ServerView["staging"]>; onChanged: () => void };
/** Buttons to deploy a staging copy and to undo the last deploy, also without an open Preview tab. */
function StagingCopy({ remote, id, staging: { liveDir, saved, ended }, onChanged }: Staged) {
  // The action in progress, or null. One value for both buttons is enough because they can't run
  // at the same time.
  const [busy, setBusy] = useState<DeployAction | null>(null);
  async function act(action: DeployAction) {
    setBusy(action);
    // A rejection is swallowed so that the buttons become usable again and the parent is told to
    // refresh. No error is shown here.
    await remote.deployAction(id, action).catch(() => {});
    setBusy(null);
    onChanged();
  }
  // Props shared by both buttons. While "deploy" runs, its own button is busy and the undo button
  // is disabled, and the other way round.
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
        {ended
          ? `The last deploy to ${liveDir} is live.`
          : `Velmo edits a staging copy of ${liveDir}. The live site is unchanged until you deploy.`}
      </span>
      {!ended && <Button {...button("deploy")}>Deploy…</Button>}
      {saved && <Button {...button("undo-deploy")}>Undo deploy</Button>}
    </div>
  );
}

/** Ports of all servers that the agent forwards to this computer. */
const openTunnels = defineQuery((remote: Remote) => remote.tunnels(), { what: "the tunnels", freshFor: 0, everybodys: true });

/**
 * Lists this server's tunnels with a button to close each. It is rendered outside the folded part,
 * so tunnels stay visible while the card is closed.
 */
function Tunnels({ remote, server }: { remote: Remote; server: ServerView }) {
  // Until the first answer arrives the list is empty, so nothing is rendered.
  const { value = [], reload, look } = useQuery(openTunnels, remote);
  // Looks again every 4 seconds, since a tunnel can be opened without any action in this card. The
  // timer is cleared when the card goes away; otherwise it would keep asking for a card that is no
  // longer shown.
  useEffect(() => {
    const timer = setInterval(look, TUNNELS_EVERY);
    return () => clearInterval(timer);
  }, [look]);
  // The query returns the tunnels of all servers, so each card picks out its own by id.
  const tunnels = value.filter(({ hostId }) => hostId === server.id);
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
          // The list is reloaded only after the tunnel was closed; reloading earlier could still
          // return it.
          await remote.closeTunnel(server.id, remotePort);
          reload();
        }}
      >
        Close
      </Button>
    </p>
  ));
}
