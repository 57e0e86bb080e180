/*
 * Shows the person's servers beside one open terminal and the recent activity, or an introduction
 * while there are none. One query supplies both the servers and the activity, and `reload` is
 * handed down so that a card, a saved form, an opened terminal or a terminal's exit can refresh
 * them together. Which terminal is shown is kept twice: in React state for drawing, and in the
 * `openTerminals` object, from which the next mount picks it up. The setting about connecting
 * without asking has its own query, so it loads and fails apart from the list.
 */
import { Navigate } from "@tanstack/react-router";
import { useEffect, useState } from "react";
import type { ServerView } from "../../bridge/records.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import { getRemoteBridge, type Remote } from "../foundation/remote-bridge.ts";
import { PageBody, PageHead } from "../studio/page-head.tsx";
import {
  addToast,
  Button,
  Card,
  Checkbox,
  EmptyState,
  type Icon,
  IconButton,
  KeyRound,
  Notice,
  Plus,
  Server,
  ShieldCheck,
  SquareTerminal,
  X,
} from "../ui/index.ts";
import { confirmEndTerminal } from "./end-terminal.ts";
import { openTerminals } from "./open-terminals.ts";
import { RecentActivity } from "./recent-activity.tsx";
import { RoleBadge, SERVER_TERMINAL_ID, ServerCard } from "./server-card.tsx";
import { ServerForm } from "./server-form.tsx";
import { ServerTerminal } from "./server-terminal.tsx";

/**
 * Both requests run side by side and succeed or fail as one: if either rejects, there is no value
 * and the page treats the servers as not loaded. `toReversed` makes a reversed copy, so the array
 * the bridge returned keeps its order.
 */
const page = defineQuery(
  async (remote: Remote) => {
    const [servers, activity] = await Promise.all([remote.list(), remote.activity()]);
    return { servers, activity: activity.toReversed() };
  },
  { what: "the servers", freshFor: 0, everybodys: true },
);

export function ServersPage() {
  // The function itself is passed, not its result, so React calls it once on mount and the page
  // keeps that same bridge until it unmounts. Without a bridge the person is sent to the start
  // page, and `Servers` can rely on having one.
  const [remote] = useState(getRemoteBridge);
  return remote ? <Servers remote={remote} /> : <Navigate to="/" replace />;
}

/**
 * `remote` must stay the same object between renders, since the query, the exit listener and the
 * terminal store are all looked up with it.
 */
function Servers({ remote }: { remote: Remote }) {
  useDocumentTitle("Servers");
  const { value, failed, reload } = useQuery(page, remote);
  // The connection may have ended with the terminal.
  useEffect(() => remote.onTerminalExit(reload), [remote, reload]);
  const servers = value?.servers ?? [];
  // True only once a list has arrived and has no entries. While loading, or after a failed first
  // load, `value` is undefined and the comparison gives false, so "No servers yet" isn't claimed
  // too early. Testing `servers.length` instead would do just that, because `servers` falls back
  // to an empty array.
  const isEmpty = value?.servers.length === 0;
  // Three states in one: null means no form, "new" an empty one, and a server the form for editing
  // it.
  const [form, setForm] = useState<ServerView | "new" | null>(null);
  const add = () => setForm("new");
  // Null until a card is toggled, and for that time the first card is shown open. Opening the
  // third card stores its id, which closes the first. Closing a card stores something other than
  // null, so the first one doesn't spring open again.
  const [openId, setOpenId] = useState<string | null>(null);
  const terminals = openTerminals(remote);
  // On mount, returns to the terminal shown last, but only if the store still has it. An id whose
  // terminal has ended meanwhile gives null, and the pane stays away.
  const [terminalId, setTerminalId] = useState(() =>
    terminals.shown && terminals.has(terminals.shown) ? terminals.shown : null,
  );
  // Change the shown terminal through this function only. Setting the state alone would leave a
  // stale id for the next mount, and setting the store alone would draw nothing new.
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
    // Nothing has been changed up to here, so a refusal leaves the terminal running and on screen.
    // The steps below come after the answer: end the terminal, take its pane away, then fetch the
    // list and activity again.
    if (!(await confirmEndTerminal(remote, id, request))) return;
    terminals.close(id);
    showTerminal(null);
    reload();
  }
  // Looked up in the current list on each render, so a renamed server or a changed role shows in
  // the terminal's header after a reload. If the server is no longer listed, this is undefined and
  // the pane disappears, even though `terminalId` still holds the id.
  const terminal = servers.find(({ id }) => id === terminalId);
  return (
    <div className="@container flex h-full flex-col">
      <PageHead title="Servers">
        {!isEmpty && (
          <Button variant="primary" onClick={add}>
            <Plus />
            Add server
          </Button>
        )}
      </PageHead>
      {isEmpty ? (
        <PageBody>
          <div className="mx-auto w-[min(520px,100%)]">
            <EmptyState
              icon={<Server />}
              title="No servers yet"
              description="Add one to let Velmo work on it over SSH."
              actionLabel={
                <>
                  <Plus />
                  Add server
                </>
              }
              onAction={add}
            />
            <Card className="overflow-hidden">
              <ul className="grid gap-3 p-5 text-ink-soft [&>li]:flex [&>li]:gap-3 [&_svg]:mt-0.5">
                {PROMISES.map(([text, Sign]) => (
                  <li key={text}>
                    <Sign />
                    {text}
                  </li>
                ))}
              </ul>
              <div className="border-t border-line p-5 pt-4">
                <WithoutAsking remote={remote} />
              </div>
            </Card>
            <RecentActivity remote={remote} records={value.activity} onChanged={reload} />
          </div>
        </PageBody>
      ) : (
        <div className="min-h-0 flex-1 overflow-y-auto @[860px]:grid @[860px]:grid-cols-[minmax(320px,400px)_minmax(0,1fr)] @[860px]:overflow-hidden">
          <div className="flex flex-col gap-3 px-3 pb-6 @[860px]:overflow-y-auto">
            {!value && failed && (
              <EmptyState icon={<Server />} title="The servers couldn’t be loaded." actionLabel="Try again" onAction={reload} />
            )}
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
            <div className="mt-auto grid gap-3 border-t border-line px-3 pt-4 text-small text-ink-soft">
              <p>{PROMISES.map(([text]) => text).join(" ")}</p>
              <WithoutAsking remote={remote} />
            </div>
          </div>
          <div className="flex min-w-0 flex-col border-line @[860px]:overflow-y-auto @[860px]:border-l">
            {terminal && (
              <section
                key={terminal.id}
                id={SERVER_TERMINAL_ID}
                ref={scrollIntoViewOnResize}
                aria-label={`Terminal: ${terminal.name}`}
              >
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
            <RecentActivity remote={remote} records={value?.activity ?? []} onChanged={reload} />
          </div>
        </div>
      )}
      {form && (
        <ServerForm
          remote={remote}
          server={form === "new" ? null : form}
          onClose={() => setForm(null)}
          onSaved={() => {
            // Runs after a save: the form closes at once, and the list behind it shows the change
            // when the reload arrives.
            setForm(null);
            reload();
          }}
        />
      )}
    </div>
  );
}

/** In a small window the terminal is below the server list: scroll it into view when it opens, and on resize while it has the focus. */
function scrollIntoViewOnResize(section: HTMLElement) {
  // "nearest" scrolls by the least amount needed, and not at all if the section is already fully
  // in view.
  const show = () => section.scrollIntoView({ block: "nearest" });
  // Without the focus test, resizing the window would pull someone who is reading the server list
  // down to the terminal.
  const resized = () => section.contains(document.activeElement) && show();
  // Used as a ref callback, so this runs when React attaches the section. The section is keyed by
  // server id, so switching servers attaches a new one and scrolls again. The function must stay
  // at module level: one created during render would count as a new ref each time, and the page
  // would scroll on every render.
  show();
  window.addEventListener("resize", resized);
  // React calls the returned function when the section is removed. Otherwise the window would hold
  // on to a listener for each terminal ever shown.
  return () => window.removeEventListener("resize", resized);
}

const rules = defineQuery((remote: Remote) => remote.settings(), {
  what: "the rules for servers",
  freshFor: 0,
  everybodys: true,
});

/**
 * Used in two ways: as a list with icons when there are no servers, and joined with spaces into
 * one paragraph under the cards. Each text therefore has to be complete sentences that also read
 * well in this order.
 */
const PROMISES: readonly [text: string, sign: Icon][] = [
  [
    "Velmo Code works on a server the way you do in a terminal: it reads and changes files and runs commands as the account it signs in with, in any folder. A website that people visit is changed in a copy, which you put live.",
    SquareTerminal,
  ],
  ["It never shows a password or key to the AI.", KeyRound],
  ["You can set a server to ask first.", ShieldCheck],
];

/**
 * The checkbox appears only when the setting has been read, so it doesn't show a guessed state.
 * The notice needs both a failure and no value.
 */
function WithoutAsking({ remote }: { remote: Remote }) {
  const { value, failed, reload } = useQuery(rules, remote);
  const change = (connectWithoutAsking: boolean) =>
    rules.change([], {
      now: () => ({ connectWithoutAsking }),
      send: () => remote.setSettings({ connectWithoutAsking }),
      // The setting is a boolean, so its earlier value is simply the opposite of the new one.
      // Ticking the box gives true for `now` and `send`, and false for `undo`.
      undo: () => ({ connectWithoutAsking: !connectWithoutAsking }),
    });
  return (
    <div>
      {value && (
        <Checkbox
          label="Connect to a server I name in a task without asking"
          description="Off by default. Velmo still checks the server’s identity, and uses your SSH keys and known servers like the ssh command does."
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
    </div>
  );
}
