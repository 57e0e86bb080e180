import {
  type FormEvent,
  type KeyboardEvent,
  type MouseEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { isApple } from "../ui/index.ts";
import { createDraftHistory, type Moment } from "./draft-history.ts";
import type { MessageDraft } from "./message-draft.ts";
import type { TokenMirrorHandle } from "./token-mirror.tsx";
import { type Draft, type Edited, reconcileEdit, removeToken, shownTokens, snapOutOfToken } from "./tokens.ts";

const atEnd = (draft: Draft): Moment => ({ draft, caret: draft.text.length });
export type TokenBox = ReturnType<typeof useTokenBox>;
export const hasCommandKey = ({ metaKey, ctrlKey }: Pick<globalThis.KeyboardEvent, "metaKey" | "ctrlKey">) =>
  isApple() ? metaKey && !ctrlKey : ctrlKey && !metaKey;

/**
 * Draft editing in a `textarea`: typing, undo, and tokens that behave like single characters. Pass `boxProps` to the textarea, and render a
 * `TokenMirror` below it.
 */
export function useTokenBox(
  box: RefObject<HTMLTextAreaElement | null>,
  mirror: RefObject<TokenMirrorHandle | null>,
  message: MessageDraft,
) {
  const [shown, setShown] = useState<Moment>(() => atEnd(message.get().draft));
  // Async functions read the latest draft from this ref.
  const latest = useRef(shown);
  const selection = useRef<{ from: number; to: number } | null>({ from: shown.caret, to: shown.caret });
  const [history] = useState(() => createDraftHistory());
  const arrow = useRef<"left" | "right" | null>(null);

  function show(next: Moment) {
    latest.current = next;
    setShown(next);
    message.set({ draft: next.draft });
  }
  // The draft may change from outside, for example when the message was sent by a component that has unmounted.
  useEffect(
    () =>
      message.subscribe(() => {
        const { draft } = message.get();
        const { draft: before, caret } = latest.current;
        if (draft === before) return;
        history.record(latest.current, "from outside");
        latest.current = atEnd(draft);
        const element = box.current;
        // Text that is appended doesn't move the caret of a person who edits earlier text.
        if (element && caret < before.text.length && draft.text.startsWith(before.text.slice(0, caret))) {
          latest.current = { draft, caret };
          selection.current = { from: element.selectionStart, to: element.selectionEnd };
        }
        setShown(latest.current);
      }),
    [message, box, history],
  );
  const moveCaret = (caret: number) => caret !== latest.current.caret && show({ ...latest.current, caret });

  /** Edits the draft. The caret moves to the position returned by `change`, or to the range returned by `select`. */
  function edit(change: (draft: Draft) => Edited, { select }: { select?: (caret: number) => { from: number; to: number } } = {}) {
    const { draft, caret } = change(latest.current.draft);
    history.record(latest.current, null);
    selection.current = select?.(caret) ?? { from: caret, to: caret };
    show({ draft, caret: selection.current.to });
    box.current?.focus();
  }
  /** Replaces the draft. `gone`: the message was sent, so this can't be undone. */
  function put(draft: Draft, { gone = false } = {}) {
    if (gone) history.clear();
    else history.record(latest.current, null);
    const next = atEnd(draft);
    selection.current = { from: next.caret, to: next.caret };
    show(next);
  }
  /** Adds or removes a placeholder, without an undo step. */
  const mark = (change: (draft: Draft) => Draft) => show({ ...latest.current, draft: change(latest.current.draft) });

  function travel(direction: "undo" | "redo") {
    const moment = history[direction](latest.current);
    if (!moment) return;
    selection.current = { from: moment.caret, to: moment.caret };
    show(moment);
  }
  const travelNow = useRef(travel);
  travelNow.current = travel;
  useEffect(() => {
    const element = box.current;
    // The Undo and Redo items of the application menu fire `beforeinput` events.
    const before = (event: InputEvent) => {
      if (event.inputType !== "historyUndo" && event.inputType !== "historyRedo") return;
      event.preventDefault();
      travelNow.current(event.inputType === "historyUndo" ? "undo" : "redo");
    };
    element?.addEventListener("beforeinput", before);
    return () => element?.removeEventListener("beforeinput", before);
  }, [box]);

  useLayoutEffect(() => {
    const wanted = selection.current;
    selection.current = null;
    const element = box.current;
    if (!element) return;
    if (wanted && (element.selectionStart !== wanted.from || element.selectionEnd !== wanted.to)) {
      element.setSelectionRange(wanted.from, wanted.to);
    }
    mirror.current?.scrollTo(element.scrollLeft, element.scrollTop);
  });

  function handleChange(event: FormEvent<HTMLTextAreaElement>) {
    const { value, selectionStart, selectionEnd } = event.currentTarget;
    const { inputType = "", isComposing = false } = event.nativeEvent as InputEvent;
    const { draft, caret } = reconcileEdit(latest.current.draft, value, selectionStart, isComposing);
    const kind = /^(insert(Text|CompositionText)|delete)/.exec(inputType)?.[1] ?? null;
    history.record(latest.current, kind && inputType.startsWith("insert") ? "typing" : kind && "deleting");
    const follows = draft.text === value;
    if (!follows) selection.current = { from: caret, to: caret };
    show({ draft, caret: follows ? selectionEnd : caret });
  }

  function handleSelect() {
    const element = box.current;
    if (!element) return;
    const { selectionStart, selectionEnd } = element;
    let caret = selectionEnd;
    if (selectionStart === selectionEnd) {
      // Moving by word would stop inside a token of two words and never get past it.
      caret = snapOutOfToken(caret, shownTokens(latest.current.draft), arrow.current ?? "nearest");
      if (caret !== selectionEnd) element.setSelectionRange(caret, caret);
    }
    moveCaret(caret);
  }

  const handleSelectNow = useRef(handleSelect);
  handleSelectNow.current = handleSelect;
  useEffect(() => {
    const element = box.current;
    // React's `onSelect` doesn't fire if the caret moves without a key press or click.
    const follow = () => handleSelectNow.current();
    element?.addEventListener("selectionchange", follow);
    return () => element?.removeEventListener("selectionchange", follow);
  }, [box]);

  /** Handles undo, redo, and keys next to a token. Returns whether the key was handled. */
  function handleKey(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
    const { key, shiftKey, altKey, currentTarget } = event;
    const letter = key.toLowerCase();
    arrow.current = key === "ArrowLeft" ? "left" : key === "ArrowRight" ? "right" : null;
    if (hasCommandKey(event) && !altKey && (letter === "z" || (letter === "y" && !shiftKey && !isApple()))) {
      travel(letter === "y" || shiftKey ? "redo" : "undo");
      return true;
    }
    const { selectionStart: at, selectionEnd } = currentTarget;
    if (at !== selectionEnd || shiftKey || altKey || event.ctrlKey || event.metaKey) return false;
    const { draft } = latest.current;
    const tokens = shownTokens(draft);
    if (key === "Backspace" || key === "Delete") {
      const token = tokens.find(({ start, length }) => (key === "Delete" ? start : start + length) === at);
      if (token) edit((current) => removeToken(current, token));
      return token !== undefined;
    }
    if (!arrow.current) return false;
    const next = at + (arrow.current === "left" ? -1 : 1);
    const edge = snapOutOfToken(next, tokens, arrow.current);
    if (edge === next) return false;
    currentTarget.setSelectionRange(edge, edge);
    moveCaret(edge);
    return true;
  }

  function handleMouseDown(event: MouseEvent<HTMLTextAreaElement>) {
    arrow.current = null;
    const hit = event.button === 0 && !event.shiftKey && mirror.current?.tokenAt(event.clientX, event.clientY);
    if (!hit) return;
    event.preventDefault();
    event.currentTarget.focus();
    event.currentTarget.setSelectionRange(hit.edge, hit.edge);
    moveCaret(hit.edge);
  }
  function handleMouseMove({ clientX, clientY, currentTarget }: MouseEvent<HTMLTextAreaElement>) {
    const hit = latest.current.draft.tokens.length ? mirror.current?.tokenAt(clientX, clientY) : null;
    mirror.current?.setHovered(hit?.start ?? null);
    currentTarget.style.cursor = hit ? "default" : "";
  }

  return {
    draft: shown.draft,
    caret: shown.caret,
    latest: () => latest.current,
    edit,
    put,
    mark,
    handleKey,
    boxProps: {
      value: shown.draft.text,
      onChange: handleChange,
      onSelect: handleSelect,
      onMouseDown: handleMouseDown,
      onMouseMove: handleMouseMove,
      onMouseLeave: () => mirror.current?.setHovered(null),
      onScroll: ({ currentTarget }: { currentTarget: HTMLTextAreaElement }) =>
        mirror.current?.scrollTo(currentTarget.scrollLeft, currentTarget.scrollTop),
    },
  };
}
