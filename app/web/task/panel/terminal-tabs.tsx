/*
 * Shows the shells of one folder as closable tabs. `TerminalTabs` looks up the desktop bridge and
 * renders `Shells` only if there is one, so `useShells` can rely on it. `useShells` loads the
 * folder's shells once per mount, and after that `open`, `close` and exit events change its state,
 * from which the tabs and panes are drawn. A shell that has ended keeps its tab, with its exit in
 * the label, until the person closes it.
 */
import { useEffect, useState } from "react";
import type { VelmoDesktop } from "../../../bridge/channels.ts";
import { getLocalBridge } from "../../engine/engine-client.ts";
import { baseName } from "../../engine/paths.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { useDoubleClickGuard } from "../../foundation/use-double-click-guard.ts";
import { TerminalPane } from "../../terminal/terminal-pane.tsx";
import { localTerminalSource, type TerminalSource } from "../../terminal/terminal-source.ts";
import { IconButton, Notice, Plus, Tab, TabList, TabPanel, Tabs, X } from "../../ui/index.ts";

type Terminals = VelmoDesktop["local"]["terminal"];
type Shown = { id: string; title: string; source: TerminalSource };

/** Returns null if this version of the shell application has no terminals. */
export function getLocalTerminalBridge(): Terminals | null {
  const terminals = getLocalBridge()?.terminal;
  return typeof terminals?.open === "function" ? terminals : null;
}

/** `visible`: the terminal itself is visible, not only its panel. */
export type TerminalTabsProps = { folder: string; visible: boolean };

/** The person's shells in the task's folder. They keep running after this component unmounts. Use a new `key` for another folder. */
export function TerminalTabs(props: TerminalTabsProps) {
  const bridge = getLocalTerminalBridge();
  if (!bridge) return <p className="p-4 text-ink-soft">The terminal is part of the desktop app.</p>;
  // The hooks live in a separate component, so they run only when a bridge exists.
  return <Shells {...props} bridge={bridge} />;
}

function Shells({ folder, visible, bridge }: TerminalTabsProps & { bridge: Terminals }) {
  const { shells, selected, select, exits, opening, error, open, close } = useShells(bridge, folder);
  const labelOf = ({ id, title }: Shown, at: number) => {
    // The number is the position in the list, not part of the shell: the second of two shells
    // titled "zsh" is "zsh 2", and becomes plain "zsh" once the other is closed.
    const name = shells && shells.length > 1 ? `${title} ${at + 1}` : title;
    if (!exits.has(id)) return name;
    // An exit code of 0 must show as "exit 0", so the check below compares with null instead of
    // testing for a falsy value.
    const code = exits.get(id) ?? null;
    return `${name} · ${code === null ? "closed" : `exit ${code}`}`;
  };
  return (
    // Manual activation: with automatic activation, the selected shell would take the focus and the arrow keys.
    <Tabs value={selected ?? ""} onValueChange={select} activationMode="manual" className="flex h-full flex-col">
      <div className="flex h-10 flex-none items-center gap-1 border-b border-line px-2.5">
        <TabList closable aria-label="Terminals" title={folder} className="min-w-0">
          {shells?.map((shell, at) => {
            const label = labelOf(shell, at);
            return (
              <span key={shell.id} className="relative flex flex-none">
                <Tab value={shell.id} className="pr-7!">
                  {label}
                </Tab>
                <IconButton
                  label="Close this terminal (ends its shell)"
                  aria-label={`Close ${label}`}
                  size="small"
                  className="absolute top-1 right-1 size-5.5! rounded-md!"
                  onClick={() => close(shell.id)}
                >
                  <X className="size-3!" />
                </IconButton>
              </span>
            );
          })}
        </TabList>
        <IconButton
          label={`New terminal in ${baseName(folder)}`}
          aria-label="New terminal"
          size="small"
          disabled={opening}
          onClick={open}
        >
          <Plus />
        </IconButton>
      </div>
      {error && (
        <Notice tone="bad" className="m-3">
          {error}
        </Notice>
      )}
      {shells?.length === 0 && !opening && !error && (
        <p className="p-4 text-ink-soft">No terminal is open. Use + to start one in this folder.</p>
      )}
      {shells?.map(({ id, source }) => (
        <TabPanel key={id} value={id} forceMount className="flex-1 data-[state=inactive]:hidden">
          <TerminalPane source={source} connecting="Starting the shell…" active={visible && id === selected} />
        </TabPanel>
      ))}
    </Tabs>
  );
}

function useShells(bridge: Terminals, folder: string) {
  /** Null until loaded. */
  const [shells, setShells] = useState<readonly Shown[] | null>(null);
  const [selected, select] = useState<string | null>(null);
  /** Exit codes of ended shells. Null if a shell ended without an exit code. */
  const [exits, setExits] = useState<ReadonlyMap<string, number | null>>(new Map());
  const [opening, setOpening] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const shown = ({ id, title }: { id: string; title: string }): Shown => ({
    id,
    title,
    source: localTerminalSource(bridge, folder, id),
  });
  // Copies the map, because React ignores a state update that returns the same object. Building on
  // `known` keeps every exit when several are noted in one loop.
  const noteExit = (id: string, code: number | null) => setExits((known) => new Map(known).set(id, code));

  const open = useDoubleClickGuard(async () => {
    setOpening(true);
    setError(null);
    try {
      const answer = await bridge.open(folder, 80, 24);
      // A refusal arrives as an answer, not as an exception. `finally` still runs after this
      // return and enables the button again.
      if (!answer.ok) return setError(answer.error);
      setShells((list) => [...(list ?? []), shown(answer)]);
      select(answer.id);
    } catch (thrown) {
      // The view shows that no terminal is open.
      console.error("Could not open a terminal", thrown);
    } finally {
      setOpening(false);
    }
  });
  function close(id: string) {
    // Not awaited: the tab disappears at once, whatever the bridge does.
    bridge.close(id);
    // Closing a shell may free the slot whose lack caused the error.
    setError(null);
    const left = (shells ?? []).filter((shell) => shell.id !== id);
    setShells(left);
    // Closing an unselected shell leaves the selection alone. With shells a, b and c and b
    // selected, closing b selects c, the last one left; closing the only shell selects none.
    if (selected === id) select(left.at(-1)?.id ?? null);
  }

  useEffect(() => {
    let current = true;
    // Subscribed before the list is requested, so that a shell ending while the list loads is
    // noted.
    const stop = bridge.onExit(({ id, exit }) => noteExit(id, exit.code));
    bridge.list(folder).then(
      (listed) => {
        if (!current) return;
        setShells(listed.map(shown));
        select(listed[0]?.id ?? null);
        // Shells that ended before this mount send no new exit event here, so their exits come
        // from the list.
        for (const { id, exit } of listed) if (exit) noteExit(id, exit.code);
        // Ended shells count as listed, so a new shell starts only if the folder has none at all.
        if (!listed.length) void open();
      },
      (thrown) => {
        if (!current) return;
        // The empty list ends the loading state, and the error set next keeps the hint about an
        // empty list hidden.
        setShells([]);
        setError(errorMessageOr(thrown, "The terminal could not start."));
      },
    );
    // Ends only the subscription and drops a late list answer; the shells are not closed.
    return () => {
      current = false;
      stop();
    };
    // Runs once per mount.
  }, []);

  return { shells, selected, select, exits, opening, error, open, close };
}
