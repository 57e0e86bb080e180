/*
 * Finds the URL that the caret touches, opens a picker for it, and swaps the URL for a token once
 * a connection exists. `span` follows from the draft and the caret, and it decides whether the
 * picker is open and what `refine`, `goOn` and `choose` work on. The person may keep typing during
 * requests, so `choose` marks the URL with a place token and finds it again by id, while `mention`
 * reads the caret only after its request. Changes go through the box: `edit` can be undone, `mark`
 * adds no undo step.
 */
import type { RpcStub } from "capnweb";
import { type RefObject, useEffect, useMemo, useRef, useState } from "react";
import type { Gatekeeper } from "../../../server-api/index.ts";
import { normalizeResourceUrl, urlPlaceholders } from "../connections/resource-patterns.ts";
import type { VendorBranding } from "../foundation/vendors.ts";
import type { ComposerProps } from "./composer-props.ts";
import type { PickerKeys } from "./connection-picker.tsx";
import { type AccountItem, refinedUrl } from "./connection-rows.ts";
import type { TokenMirrorHandle } from "./token-mirror.tsx";
import { capsuleName, insertToken, newPlaceId, replaceRange, shownTokens, snapOutOfToken, tokensOf } from "./tokens.ts";
import type { TokenBox } from "./use-token-box.ts";

/**
 * A URL ends before whitespace, `)`, `>` or `]`, so the bracket that closes a Markdown link stays
 * outside. `matchAll` needs the `g` flag.
 */
const URL_IN_TEXT = /https?:\/\/[^\s)>\]]*/g;
type GatekeeperStub = RpcStub<Gatekeeper>;

/** Connection picker for the URL at the caret. Replaces the URL with a connection token. */
export function useConnectionPicker(
  box: TokenBox,
  mirror: RefObject<TokenMirrorHandle | null>,
  textBox: RefObject<HTMLTextAreaElement | null>,
  host: RefObject<ComposerProps>,
  branding: VendorBranding,
  enabled: boolean,
) {
  const { draft, caret } = box;
  const span = useMemo(() => {
    for (const { index, 0: url } of draft.text.matchAll(URL_IN_TEXT)) {
      // Both ends count as touching: a URL of 20 characters at index 4 matches carets 4 to 24.
      if (caret < index || caret > index + url.length) continue;
      const inToken = shownTokens(draft).some(({ start, length }) => start <= index && index < start + length);
      return inToken ? null : { url, start: index, end: index + url.length };
    }
    return null;
  }, [draft, caret]);
  // Holds the text and caret of the dismissal instead of a flag, so typing or moving the caret
  // opens the picker again. Tokens aren't compared: adding a place token doesn't reopen it.
  const [dismissed, setDismissed] = useState<{ text: string; caret: number } | null>(null);
  const isDismissed = dismissed?.text === draft.text && dismissed.caret === caret;
  const open = enabled && span !== null && !isDismissed;
  const keys = useRef<PickerKeys>(null);
  const [busy, setBusy] = useState<string | null>(null);
  const [bottom, setBottom] = useState(8);

  // The ref gives the window listeners the current text and caret without registering them again
  // after each key press.
  const dismiss = useRef(() => {});
  dismiss.current = () => setDismissed({ text: draft.text, caret });
  useEffect(() => {
    if (!open) return;
    const press = (event: globalThis.KeyboardEvent) => event.key === "Escape" && dismiss.current();
    const point = ({ target }: PointerEvent) => {
      if (!textBox.current?.parentElement?.contains(target as Node)) dismiss.current();
    };
    window.addEventListener("keydown", press);
    // Listens in the capture phase, so a press counts even if an element below stops the event.
    window.addEventListener("pointerdown", point, true);
    return () => {
      window.removeEventListener("keydown", press);
      window.removeEventListener("pointerdown", point, true);
    };
  }, [open, textBox]);
  const start = span?.start ?? 0;
  useEffect(() => {
    const top = open ? mirror.current?.topOf(start) : null;
    const edge = textBox.current?.getBoundingClientRect().bottom;
    // Distance from the bottom of the text box to 8 pixels above the URL's line. With the edge at
    // 700 and the line at 640 it is 68. It never falls below 8.
    if (typeof top === "number" && edge) setBottom(Math.max(8, edge - top + 8));
  }, [open, start, draft, mirror, textBox]);

  /** Returns the range of the next placeholder in the URL, or null. */
  function selectPlaceholder(url: string, from: number, after: number): { from: number; to: number } | null {
    // `after` is a position in the draft, but places count from the start of the URL. With the URL
    // at 10, a placeholder at 20 to 26 and `after` 30, the result is 30 to 36.
    const next = urlPlaceholders(url).find((place) => from + place.start >= after);
    return next ? { from: from + next.start, to: from + next.end } : null;
  }

  /** Creates the token for a connection. */
  async function tokenFor(gatekeeper: GatekeeperStub) {
    const [gatekeeperId, description, { vendorId }] = await Promise.all([
      gatekeeper.getId(),
      gatekeeper.describe(),
      gatekeeper.getCreationSpec(),
    ]);
    return {
      title: capsuleName(branding, description, vendorId),
      token: { kind: "capsule", gatekeeperId, description, vendorId } as const,
    };
  }
  /** Creates a connection and its token. Resolves with null if the account has no access to the URL. */
  async function connect({ account }: AccountItem, url: string) {
    const workspace = await host.current.getWorkspace();
    const gatekeeper = await workspace.newGatekeeper(account.id, normalizeResourceUrl(url));
    if (!gatekeeper) return null;
    try {
      // Without `await`, `finally` would dispose the stub while the requests of `tokenFor` are
      // still pending.
      return await tokenFor(gatekeeper);
    } finally {
      gatekeeper[Symbol.dispose]();
    }
  }

  return {
    open,
    url: span?.url ?? "",
    keys,
    busy,
    bottom,
    dismiss: () => dismiss.current(),
    /** Inserts a token for an existing connection at the caret. */
    async mention(gatekeeper: GatekeeperStub) {
      const made = await tokenFor(gatekeeper);
      box.edit((current) => {
        // The draft may have changed during the request, so the caret is read now and limited to
        // the current text. Snapping keeps the new token from splitting another one.
        const at = snapOutOfToken(Math.min(box.latest().caret, current.text.length), shownTokens(current), "nearest");
        return insertToken(current, at, at, made.title, made.token);
      });
    },
    goOn() {
      const element = textBox.current;
      // Searches from the end of the selection, so repeated calls step from one placeholder to the
      // next. When none is left, the picker's `activate` takes over.
      const next = span && element && selectPlaceholder(span.url, span.start, element.selectionEnd);
      if (next) element.setSelectionRange(next.from, next.to);
      else keys.current?.activate();
    },
    refine(item: Parameters<typeof refinedUrl>[1]) {
      if (!span) return;
      const url = refinedUrl(span.url, item);
      box.edit((current) => replaceRange(current, span.start, span.end, url), {
        // Starts at the first placeholder of the new URL. If it has none, the caret goes to the
        // position after the replacement.
        select: (end) => selectPlaceholder(url, span.start, 0) ?? { from: end, to: end },
      });
    },
    async choose(item: AccountItem) {
      // One connection is created at a time. A second choice is ignored until `busy` is null
      // again.
      if (!span || busy) return;
      const id = newPlaceId();
      const place = { kind: "place", id, start: span.start, length: span.url.length } as const;
      box.mark((current) => ({ ...current, tokens: [...current.tokens, place] }));
      setBusy(item.account.id);
      try {
        const made = await connect(item, span.url);
        if (!made) return console.error("Failed to create capsule gatekeeper");
        // The draft may have changed during the request. Without the placeholder, the URL was edited or deleted.
        const now = tokensOf(box.latest().draft, "place").find((token) => token.id === id);
        if (!now) return;
        const caretNow = box.latest().caret;
        const end = now.start + now.length;
        const before = box.latest().draft.text.length;
        box.edit((current) => insertToken(current, now.start, end, made.title, made.token), {
          select(after) {
            const moved = caretNow > end ? caretNow + box.latest().draft.text.length - before : caretNow;
            const at = caretNow >= now.start && caretNow <= end ? after : moved;
            return { from: at, to: at };
          },
        });
      } catch (error) {
        console.error("Failed to create capsule:", error);
      } finally {
        // Runs after the early returns and errors too, so neither the busy state nor the place
        // token outlives the request.
        setBusy(null);
        box.mark((current) => ({
          ...current,
          tokens: current.tokens.filter((token) => token.kind !== "place" || token.id !== id),
        }));
      }
    },
  };
}
