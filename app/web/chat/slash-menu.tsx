/*
 * Finds the slash command being typed at the caret, loads the workspace's commands and offers the
 * matching ones in a floating menu. Text and caret give a token, whose query filters the list and
 * whose key ties a dismissal or an arrow-key choice to that token. Loading starts with the first
 * token, and answers for a different `getWorkspace` are ignored. A command is selected by click,
 * by the caller through `select`, or automatically when text follows a name that exactly one
 * command has.
 */
import { type RefObject, useEffect, useId, useLayoutEffect, useMemo, useState } from "react";
import type { SlashCommand } from "../../../server-api/index.ts";
import { pluralize } from "../../common/pluralize.ts";
import { errorMessageOr } from "../foundation/errors.ts";
import { Kbd } from "../ui/index.ts";
import { FloatingMenu } from "./floating-menu.tsx";
import {
  exactSlashMatches,
  filterSlashCommands,
  type GetWorkspace,
  loadSlashCommands,
  offeredCommands,
  slashSelectionKey,
} from "./slash-commands.ts";
import { findSlashToken, slashTokenKey } from "./tokens.ts";

type Options = {
  inputValue: string;
  cursorPosition: number;
  /** The message already has a command, or the message box is disabled. */
  disabled: boolean;
  anchorRef: RefObject<HTMLElement | null>;
  /**
   * Its identity is the cache key of the loaded list and a dependency of the loading effect. A
   * function created anew on each render would miss the cache and start loading again.
   */
  getWorkspace: GetWorkspace;
  chatExists: boolean;
  /**
   * The two numbers delimit the typed token in `inputValue`, so the caller can replace exactly
   * that part.
   */
  onSelect: (command: SlashCommand, tokenStart: number, tokenEnd: number) => void;
};
/**
 * An answer holds either `commands` or `error`, and `from` tells which workspace function it
 * belongs to.
 */
type Loaded = { from: GetWorkspace; commands?: readonly SlashCommand[]; error?: string };

/** Menu for the slash command at the caret. The text box handles the keys; `popup` is the menu element. */
export function useSlashCommandMenu({
  inputValue,
  cursorPosition,
  disabled,
  anchorRef,
  getWorkspace,
  chatExists,
  onSelect,
}: Options) {
  // Prefix for the option ids, so that two message boxes on one page don't share ids.
  const listboxId = useId();
  // When disabled there is no token, which makes `key` and `query` null and closes the menu.
  const word = disabled ? null : findSlashToken(inputValue, cursorPosition);
  const key = word && slashTokenKey(inputValue, cursorPosition);
  // Null means that there is no token. An empty string is a token without a name yet and lists all
  // offered commands, so checks must compare with null.
  const query = word?.query ?? null;
  const [answer, setAnswer] = useState<Loaded | null>(null);
  // Holds the key of the dismissed token instead of a flag, so the menu can open again as soon as
  // the key changes.
  const [dismissed, setDismissed] = useState<string | null>(null);
  // Option chosen with the arrow keys. Valid while the typed command stays the same.
  const [moved, setMoved] = useState<{ key: string; index: number } | null>(null);

  useEffect(() => {
    // Without a token `getWorkspace` must not be called, because on the home page that first call
    // creates the workspace.
    if (query === null) return;
    let current = true;
    // Runs again for each change of the query. After a success this costs no request, because the
    // list is cached. After a failure the cache entry is gone, so typing another character tries
    // again.
    loadSlashCommands(getWorkspace).then(
      (commands) => current && setAnswer({ from: getWorkspace, commands }),
      (error) => {
        if (!current) return;
        console.error("Failed to list slash commands:", error);
        setAnswer({ from: getWorkspace, error: errorMessageOr(error, "The commands could not be loaded.") });
      },
    );
    return () => {
      // Runs when the query or workspace changes and on unmount. An answer that arrives later is
      // then ignored, and the next run waits for the same cached promise with its own handlers.
      current = false;
    };
  }, [getWorkspace, query]);

  // After a change of workspace the old answer is still in the state. This check hides it in the
  // same render, before the effect has loaded the new list.
  const loaded = answer?.from === getWorkspace ? answer : null;
  const commands = loaded?.commands;
  const [choices, exact] = useMemo(() => {
    const offered = offeredCommands(commands ?? [], chatExists);
    // Both lists hold the same command objects, and an exact name also passes the filter. That is
    // why `indexOf` below can find the exact match among the choices.
    return query === null ? [[], []] : [filterSlashCommands(offered, query), exactSlashMatches(offered, query)];
  }, [commands, chatExists, query]);

  // Doesn't depend on the commands, so the menu also shows the loading and error messages.
  const open = key !== null && key !== dismissed;
  // An empty loaded list counts as selectable, while loading or a failure doesn't.
  const selectable = open && commands !== undefined;
  const hasMoved = moved !== null && moved.key === key;
  const only = exact.length === 1 ? exact[0] : undefined;
  // A moved index is limited to the end of the list, which may have become shorter: 5 with three
  // choices becomes 2. Otherwise a single exact match is preselected, even below longer names:
  // with "plan-all" and "plan", the query "plan" gives 1. Without an exact match it is 0. A moved
  // index in an empty list becomes -1, for which `activeChoice` is null.
  const index = hasMoved ? Math.min(moved.index, choices.length - 1) : Math.max(0, only ? choices.indexOf(only) : 0);
  // If two commands have this name, none is preselected.
  const activeChoice = exact.length < 2 || hasMoved ? (choices[index] ?? null) : null;

  const select = (command: SlashCommand) => {
    // Nothing is selected if the caret is no longer at a token.
    const at = findSlashToken(inputValue, cursorPosition);
    if (at) onSelect(command, at.tokenStart, at.tokenEnd);
    // Forgets an earlier dismissal, so that typing the same command again opens the menu.
    setDismissed(null);
  };
  const dismiss = () => setDismissed(key);

  // True once the text goes on after the token, for example when the token ends at 5 and the text
  // has 6 characters.
  const typedOn = word !== null && word.tokenEnd < inputValue.length;
  // Layout effect: must run before the next key press is handled.
  useLayoutEffect(() => {
    // Selects a fully typed command without a key press. It also runs when the commands arrive
    // after the person has typed on. With two commands of the same name `only` is undefined, and
    // after a dismissal `selectable` is false, so neither case selects anything. `select` is left
    // out of the dependencies because it is new on each render and would run the effect every
    // time.
    if (selectable && typedOn && only) select(only);
  }, [selectable, typedOn, only]);

  // The error must be checked before the missing commands: a failed answer has no commands either
  // and would otherwise be reported as loading.
  const status = !open
    ? ""
    : loaded?.error
      ? `Slash commands unavailable: ${loaded.error}`
      : !commands
        ? "Loading slash commands"
        : `${pluralize(choices.length, "slash command")} found`;

  const popup = open && (
    <FloatingMenu
      anchor={anchorRef}
      heading="Commands"
      listId={listboxId}
      label="Slash commands"
      busy={!loaded}
      active={index}
      onDismiss={dismiss}
    >
      {choices.map((command, position) => {
        // Compares with `activeChoice` instead of the index, which is 0 even when several commands
        // share the typed name and none may be highlighted.
        const highlighted = selectable && command === activeChoice;
        // Missing labels are removed first, so a single label appears without a separator.
        const labels = [command.providerLabel, command.resourceLabel].filter(Boolean).join(" · ");
        return (
          // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the message
          // biome-ignore lint/a11y/useKeyWithClickEvents: the message box's keys choose
          <div
            key={slashSelectionKey(command.selection)}
            id={`${listboxId}-option-${position}`}
            role="option"
            aria-selected={highlighted}
            aria-disabled={!selectable || undefined}
            data-highlighted={highlighted ? "" : undefined}
            className="ui-menu-item"
            title={[`/${command.name}`, command.description, labels].filter(Boolean).join("\n")}
            onPointerMove={() => key && !highlighted && setMoved({ key, index: position })}
            onClick={() => selectable && select(command)}
          >
            <span className="flex-none font-medium">/{command.name}</span>
            <span className="min-w-0 flex-1 truncate text-ink-soft">{command.description}</span>
            <span className="flex-none text-small text-ink-faint">{command.providerLabel}</span>
            {highlighted && <Kbd>Tab</Kbd>}
          </div>
        );
      })}
      {!choices.length && (
        <p className="px-[9px] pb-2 text-ink-soft">
          {loaded?.error
            ? `Couldn’t load commands. ${loaded.error}`
            : !commands
              ? "Loading commands…"
              : query
                ? "No commands match your search."
                : "No commands are available."}
        </p>
      )}
    </FloatingMenu>
  );
  // `activeDescendant` must have the same format as the option ids in the popup. It depends on
  // `activeChoice`, because `index` alone would point to the first option when none is active.
  return {
    open,
    popup,
    choices,
    activeChoice,
    selectable,
    select,
    move(step: 1 | -1) {
      // Wraps around at both ends. Adding the length keeps the remainder from being negative: from
      // 0 a step of -1 with three choices gives (0 - 1 + 3) % 3 = 2. Storing the key also makes an
      // option active when several commands share the typed name.
      if (key && choices.length) setMoved({ key, index: (index + step + choices.length) % choices.length });
    },
    dismiss,
    listboxId,
    activeDescendant: selectable && activeChoice ? `${listboxId}-option-${index}` : undefined,
    status,
  };
}
