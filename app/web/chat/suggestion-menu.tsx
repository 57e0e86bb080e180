import { type RefObject, useEffect, useId, useMemo, useRef, useState } from "react";
import { pluralize } from "../../common/pluralize.ts";
import { containsPrivateKey } from "../../common/private-keys.ts";
import { Kbd, Sparkles } from "../ui/index.ts";
import { FloatingMenu } from "./floating-menu.tsx";
import { inlineCompletion, MAX_SUGGESTIONS, matchCatalog, type SuggestionQuery, suggestionQuery } from "./prompt-suggestions.ts";

const SUGGEST_DEBOUNCE_MS = 120;
/** Debounce in ms for the server's suggestions. Longer, because each one is a request. */
const SUGGEST_SERVER_DELAY_MS = 300;
const SUGGEST_CACHE_SIZE = 24;

export type SuggestPrompts = (query: string) => PromiseLike<readonly { prompt: string }[]>;
type Options = {
  inputValue: string;
  cursorPosition: number;
  disabled: boolean;
  anchorRef: RefObject<HTMLElement | null>;
  suggestPrompts?: SuggestPrompts;
  onSelect: (prompt: string, start: number, end: number) => void;
};

/** Prompt suggestions of the server. Empty until they are loaded. */
function useServerSuggestions(query: string | null, suggestPrompts?: SuggestPrompts) {
  const kept = useRef(new Map<string, readonly string[]>());
  const ask = useRef(suggestPrompts);
  ask.current = suggestPrompts;
  const [answered, setAnswered] = useState<{ query: string; prompts: readonly string[] } | null>(null);
  useEffect(() => {
    // Doesn't send private keys to the server.
    if (query === null || !ask.current || containsPrivateKey(query)) return;
    const known = kept.current.get(query);
    if (known) return setAnswered({ query, prompts: known });
    const request = new AbortController();
    const timer = setTimeout(async () => {
      try {
        const list = await ask.current?.(query);
        if (request.signal.aborted || !list) return;
        const prompts = list.map(({ prompt }) => prompt);
        const oldest = kept.current.keys().next().value;
        if (kept.current.size >= SUGGEST_CACHE_SIZE && oldest !== undefined) kept.current.delete(oldest);
        kept.current.set(query, prompts);
        setAnswered({ query, prompts });
      } catch {
        // The suggestions of the local catalog are still shown.
      }
    }, SUGGEST_SERVER_DELAY_MS);
    return () => {
      clearTimeout(timer);
      request.abort();
    };
  }, [query]);
  return answered?.query === query ? answered.prompts : [];
}

/** Prompt suggestions for the first line of a new chat. The text box handles the keys; `popup` is the menu element. */
export function usePromptSuggestions(options: Options) {
  const { inputValue, cursorPosition, disabled, anchorRef, suggestPrompts, onSelect } = options;
  const listboxId = useId();
  const query: SuggestionQuery | null = disabled ? null : suggestionQuery(inputValue, cursorPosition);
  const current = query?.text ?? null;
  const [settled, setSettled] = useState<string | null>(null);
  useEffect(() => {
    if (current === null) return setSettled(null);
    const timer = setTimeout(() => setSettled(current), SUGGEST_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [current]);
  // An empty query clears the matches immediately, without debouncing.
  const matched = current === null ? null : settled;

  const fromServer = useServerSuggestions(matched !== null && matched === current ? matched : null, suggestPrompts);
  const list = useMemo(() => {
    const prompts = new Map<string, string>();
    const local = matched === null ? [] : matchCatalog(matched).map(({ prompt }) => prompt);
    for (const prompt of [...fromServer, ...local]) {
      if (!prompts.has(prompt.toLowerCase())) prompts.set(prompt.toLowerCase(), prompt);
    }
    return [...prompts.values()].slice(0, MAX_SUGGESTIONS);
  }, [fromServer, matched]);

  const [dismissed, setDismissed] = useState<string | null>(null);
  const [moved, setMoved] = useState<{ query: string; index: number; byKey: boolean } | null>(null);
  const hasMoved = moved !== null && moved.query === matched;
  const index = hasMoved ? Math.min(moved.index, list.length - 1) : 0;
  const open = query !== null && list.length > 0 && dismissed !== current;
  const ghost = open && query ? inlineCompletion(query.text) : "";

  const choose = (prompt: string | undefined) => {
    if (prompt === undefined) return;
    onSelect(prompt, query?.start ?? 0, query?.end ?? inputValue.length);
    // Don't offer the chosen prompt again.
    setDismissed(prompt.trim());
  };
  const dismiss = () => setDismissed(current);
  const count = list.length;

  const popup = open && (
    <FloatingMenu
      anchor={anchorRef}
      heading="Are you looking for…"
      listId={listboxId}
      label="Prompt suggestions"
      active={index}
      onDismiss={dismiss}
    >
      {list.map((prompt, position) => {
        const highlighted = position === index;
        const typed = matched && prompt.toLowerCase().startsWith(matched.toLowerCase()) ? matched.length : 0;
        return (
          // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the message
          // biome-ignore lint/a11y/useKeyWithClickEvents: the message box's keys choose
          <div
            key={prompt}
            id={`${listboxId}-option-${position}`}
            role="option"
            aria-selected={highlighted}
            data-highlighted={highlighted ? "" : undefined}
            className="ui-menu-item"
            title={prompt}
            onPointerMove={() => matched && !highlighted && setMoved({ query: matched, index: position, byKey: false })}
            onClick={() => choose(prompt)}
          >
            <Sparkles />
            <span className="min-w-0 flex-1 truncate">
              {typed > 0 && <b>{prompt.slice(0, typed)}</b>}
              <span className={typed > 0 ? "text-ink-soft" : ""}>{prompt.slice(typed)}</span>
            </span>
            {highlighted && <Kbd>Tab</Kbd>}
          </div>
        );
      })}
    </FloatingMenu>
  );
  return {
    open,
    popup,
    count,
    ghost,
    /** Returns the text with the completion. Null if there is none. */
    acceptInlineCompletion: () =>
      ghost && query ? inputValue.slice(0, query.end) + ghost + inputValue.slice(query.end).trimEnd() : null,
    /** Does nothing if the person has typed since, because the list is outdated then. */
    select: () => choose(matched === current ? list[index] : undefined),
    navigate(step: 1 | -1) {
      if (matched !== null && count) setMoved({ query: matched, index: (index + step + count) % count, byKey: true });
    },
    /** Whether a suggestion was chosen with the arrow keys. Only then does Enter select it instead of sending the message. */
    navigated: hasMoved && moved.byKey,
    dismiss,
    listboxId,
    activeDescendant: open ? `${listboxId}-option-${index}` : undefined,
    status: open ? `${pluralize(count, "prompt suggestion")} available` : "",
  };
}
