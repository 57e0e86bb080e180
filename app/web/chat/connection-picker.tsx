/*
 * Lists the resources that match a typed URL together with the person's accounts, and lets one be
 * chosen by click or from the message box. The URL, vendors and accounts become rows, and the rows
 * are flattened into one list of items in which a single index marks the active one. The message
 * box keeps the focus and moves that index through the handle in `keys`. Activating an item hands
 * it to the parent or, if an account has to be connected, renewed or given more access, opens a
 * page of the service.
 */
import { type RefObject, useEffect, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from "react";
import { missingGrants, patternHost, stripScheme, urlPlaceholders } from "../connections/resource-patterns.ts";
import { VendorLogo } from "../connections/vendor-logo.tsx";
import { openVendorPage } from "../connections/vendor-pages.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { addToast, ChevronRight, Kbd, Plus, Spinner, TriangleAlert } from "../ui/index.ts";
import {
  type AccountItem,
  type ConnectItem,
  connectionRows,
  firstAccountIndex,
  isRefine,
  itemsOf,
  type PickerItem,
  type RefineItem,
} from "./connection-rows.ts";
import { useConnections } from "./use-connections.ts";

/** Keyboard control of the picker from the message box, which keeps the focus. */
export type PickerKeys = { hasItems: () => boolean; move: (step: 1 | -1) => void; activate: () => void };

type Props = {
  api: AccountStub;
  /** The typed URL. */
  url: string;
  /** The account for which a connection is being created. Nothing else can be chosen until then. */
  busy: string | null;
  /**
   * Filled by the list while it is mounted and null otherwise, so callers have to allow for null.
   */
  keys: RefObject<PickerKeys | null>;
  onChoose: (item: AccountItem) => void;
  onRefine: (item: RefineItem) => void;
};

/** Resources that match the typed URL, and the person's accounts with access to them. */
export function ConnectionResourceList({ api, url, busy, keys, onChoose, onRefine }: Props) {
  const { vendors, accounts, ready } = useConnections(api);
  const rows = useMemo(() => connectionRows(url, vendors, accounts), [url, vendors, accounts]);
  // The items must be the same objects as in `rows`, because the active row is found below by
  // identity, with `items[active] === item`.
  const items = useMemo(() => itemsOf(rows), [rows]);
  // Storing the URL with the index makes an old choice lapse without an effect that resets it. The
  // index is limited because the list can shrink when accounts change: index 4 in a list of 3
  // becomes 2.
  const [moved, setMoved] = useState<{ url: string; index: number } | null>(null);
  // The row chosen with the arrow keys stays active until the URL changes.
  const active = moved?.url === url ? Math.min(moved.index, items.length - 1) : firstAccountIndex(items);
  const errands = useVendorPages(api, accounts);
  const hasPlaceholder = urlPlaceholders(url).length > 0;

  // The order matters. Refining and connecting also work while the URL has placeholders, but
  // choosing an account needs a complete URL. An expired account is renewed first; missing grants
  // are dealt with on a later activation, and `onChoose` is reached when neither problem is left.
  const activate = (item: PickerItem | undefined) => {
    // The item is undefined if the list is empty. While a connection is being created, clicks and
    // keys have no effect.
    if (!item || busy) return;
    if (item.kind === "refine") return onRefine(item);
    if (item.kind === "connect") return errands.connect(item);
    if (hasPlaceholder) return;
    if (!item.account.credentialsValid) return errands.reconnect(item);
    if (missingGrants(item.account.accountDescription, item.resource).length) return errands.grant(item);
    onChoose(item);
  };
  // Has no dependency list, so the handle is renewed after each render and works with the current
  // items and index.
  useImperativeHandle(keys, () => ({
    hasItems: () => items.length > 0,
    // Adding the length keeps the result from becoming negative: with 3 items, a step of -1 from
    // index 0 gives (0 - 1 + 3) % 3 = 2. Callers must check `hasItems` first, because a remainder
    // by 0 is NaN.
    move: (step) => setMoved({ url, index: (active + step + items.length) % items.length }),
    activate: () => activate(items[active]),
  }));
  const activeRow = useRef<HTMLButtonElement>(null);
  // Also runs when the items change, since the active row may then be at another position.
  // "nearest" doesn't scroll if the row is already in view.
  useEffect(() => {
    activeRow.current?.scrollIntoView({ block: "nearest" });
  }, [active, items]);

  // The early returns come after all hooks, because React needs the same hooks in the same order
  // on every render.
  if (!ready) {
    return (
      <p className="px-2.5 py-2 text-ink-soft" data-loading="">
        Loading connections…
      </p>
    );
  }
  if (!rows.length) return <p className="px-2.5 py-2 text-ink-soft">No matching resources.</p>;

  // Shared by the three kinds of buttons. `tabIndex` -1 keeps them out of the tab order, as the
  // focus stays in the message box and Tab chooses the active row there.
  const rowProps = (item: PickerItem) => {
    const isActive = items[active] === item;
    return {
      type: "button" as const,
      tabIndex: -1,
      ref: isActive ? activeRow : undefined,
      className: "ui-menu-item w-full text-left",
      "data-highlighted": isActive ? "" : undefined,
      "aria-current": isActive || undefined,
      // A button with `aria-disabled` still receives clicks, so `activate` has to do the check for
      // placeholders.
      onClick: () => activate(item),
    };
  };
  // A refine row is an item itself and becomes one button. Other rows are sections that hold
  // account and connect items.
  return rows.map((row) => {
    if (isRefine(row)) {
      return (
        <button key={`${row.vendor.id} ${row.resource.urlPattern}`} {...rowProps(row)}>
          <VendorLogo
            vendorId={row.vendor.id}
            name={row.vendor.description.displayName}
            logoUrl={row.vendor.description.logo?.url}
            color={row.vendor.description.color}
          />
          <span className="max-w-[70%] truncate">{row.resource.title}</span>
          <span className="min-w-0 flex-1 truncate text-right font-mono text-small text-ink-soft">
            {stripScheme(row.resource.urlPattern)}
          </span>
          {items[active] === row && <Kbd>Tab</Kbd>}
        </button>
      );
    }
    return (
      <section key={`${row.vendor.id} ${row.resource.urlPattern}`} aria-label={row.resource.title}>
        <p className="ui-section-label flex gap-2">
          <span className="text-ink [font-variant-caps:all-small-caps] text-base">{row.resource.title}</span>
          <span className="truncate">{row.resource.description}</span>
        </p>
        {row.items.map((item) =>
          item.kind === "account" ? (
            <button
              key={item.account.id}
              {...rowProps(item)}
              aria-disabled={hasPlaceholder || undefined}
              title={hasPlaceholder ? "Replace all placeholders in the URL before selecting an account" : undefined}
            >
              <AccountRow
                item={item}
                active={items[active] === item}
                dimmed={hasPlaceholder}
                isOpening={busy === item.account.id || errands.opening.has(item.account.id)}
              />
            </button>
          ) : (
            <button key="connect" {...rowProps(item)}>
              <span className="grid size-6 flex-none place-content-center rounded-[7px] border border-dashed border-line-strong text-ink-soft">
                {errands.opening.has(item.vendor.id) ? <Spinner /> : <Plus className="size-3.5" />}
              </span>
              <span className="flex-1">{errands.opening.has(item.vendor.id) ? "Opening…" : "Connect new account"}</span>
              {items[active] === item && <Kbd>Tab</Kbd>}
            </button>
          ),
        )}
      </section>
    );
  });
}

type RowProps = { item: AccountItem; active: boolean; dimmed: boolean; isOpening: boolean };

function AccountRow({ item: { account, resource, vendor }, active, dimmed, isOpening }: RowProps) {
  const { displayName, uniqueName } = account.accountDescription;
  const host = patternHost(resource.urlPattern);
  // Tests in the same order as `activate`, so the text names what a click will do. False if the
  // account can be used as it is.
  const trouble = !account.credentialsValid
    ? "Expired — click to re-authenticate"
    : missingGrants(account.accountDescription, resource).length > 0 && "Grant access";
  const { logo, color } = vendor.description;
  // The right edge shows one state: the spinner comes before a problem, a problem before the Tab
  // hint, and the arrow is left for usable rows that are not active. A row with a problem is not
  // dimmed for it while its page is opening.
  return (
    <span className={`flex min-w-0 flex-1 items-center gap-[9px] ${dimmed || (trouble && !isOpening) ? "opacity-65" : ""}`}>
      <span
        className="grid size-6 flex-none place-content-center rounded-[7px] bg-tint"
        style={logo?.url && color ? { background: color } : {}}
      >
        <VendorLogo vendorId={vendor.id} name={vendor.description.displayName} logoUrl={logo?.url} color={color} size={14} />
      </span>
      <span className="min-w-0 flex-1">
        <span className="block truncate">{uniqueName || displayName}</span>
        {host && <span className="block truncate text-small text-ink-soft">{host}</span>}
      </span>
      {isOpening ? (
        <Spinner />
      ) : trouble ? (
        <span className="flex items-center gap-1.5 text-small text-warn">
          <TriangleAlert className="size-3.5" /> {trouble}
        </span>
      ) : active ? (
        <Kbd>Tab</Kbd>
      ) : (
        <ChevronRight className="text-ink-faint" />
      )}
    </span>
  );
}

/** Opens pages of the service to connect an account, sign in again or grant access. */
function useVendorPages(api: AccountStub, accounts: readonly { id: string; credentialsValid: boolean }[]) {
  // Keys of requests in progress: the vendor's id when connecting, as there is no account yet, and
  // the account's id otherwise.
  const [opening, setOpening] = useState<ReadonlySet<string>>(new Set());
  // Accounts whose sign-in page was opened. Their request is over by then, but the person still
  // has to sign in.
  const [reconnecting, setReconnecting] = useState<ReadonlySet<string>>(new Set());
  // Works on a copy, because React compares state by identity and would not render again for a set
  // changed in place.
  const change = (from: ReadonlySet<string>, key: string, there: boolean) => {
    const next = new Set(from);
    if (there) next.add(key);
    else next.delete(key);
    return next;
  };

  // Keeps the key in `opening` while the page is requested. A second activation of the same key
  // gets "noop", while other accounts can be opened alongside; the updates therefore start from
  // the latest set. Callers use the answer to see whether a page was opened.
  async function open(key: string, page: () => PromiseLike<{ url: string }>, failure: { title: string; log: string }) {
    if (opening.has(key)) return "noop";
    setOpening((before) => change(before, key, true));
    const answer = await openVendorPage(page, failure);
    setOpening((before) => change(before, key, false));
    return answer;
  }

  return {
    // An expired account counts as opening until the server reports that it works again.
    opening: new Set([
      ...opening,
      ...accounts.filter(({ id, credentialsValid }) => !credentialsValid && reconnecting.has(id)).map(({ id }) => id),
    ]),
    connect({ vendor, resource }: ConnectItem) {
      // Undefined means that no patterns are requested, for a resource that can't be granted
      // individually.
      const patterns = resource.grantable ? [resource.urlPattern] : undefined;
      void open(vendor.id, () => api.connectAccount(vendor.id, patterns), {
        title: "Failed to start connection flow",
        log: "Failed to initiate connection:",
      });
    },
    async grant({ account, resource }: AccountItem) {
      // Requests just the patterns that the account still lacks.
      const patterns = missingGrants(account.accountDescription, resource);
      const answer = await open(account.id, () => api.ensureAccountResources(account.id, patterns), {
        title: "Failed to request additional access",
        log: "Failed to request additional access:",
      });
      // Shown because the person has to finish this step in another tab.
      if (answer === "opened") addToast({ title: "Grant the additional access in the new tab.", variant: "success" });
    },
    async reconnect({ account }: AccountItem) {
      const answer = await open(account.id, () => api.reconnectAccount(account.id), {
        title: "Failed to start re-authentication flow",
        log: "Failed to initiate reconnection:",
      });
      // Any answer but "opened" takes the account out again, so its row goes back to the expired
      // state and not to an endless spinner.
      setReconnecting((before) => change(before, account.id, answer === "opened"));
    },
  };
}

/**
 * Pixels kept free between the panel and the top of the window.
 */
const MARGIN = 24;

/** Shows the list above the line with the URL. `bottom` is the distance in pixels from the lower edge of the text. */
export function ConnectionPicker({ bottom, ...list }: Props & { bottom: number }) {
  const panel = useRef<HTMLDivElement>(null);
  const [maxHeight, setMaxHeight] = useState(220);
  // A layout effect measures before the browser paints, so the initial height of 220 doesn't flash
  // up. It runs again when `bottom` moves the panel.
  useLayoutEffect(() => {
    const measure = () => {
      const edge = panel.current?.getBoundingClientRect().bottom ?? 0;
      // The panel grows upwards from its lower edge, so the distance of that edge from the top of
      // the window is the room it has. The height stays between 160 and 220: an edge at 200 gives
      // 176, one at 300 gives 220 and one at 100 gives 160.
      setMaxHeight(Math.min(220, Math.max(160, edge - MARGIN)));
    };
    measure();
    window.addEventListener("resize", measure);
    return () => window.removeEventListener("resize", measure);
  }, [bottom]);
  return (
    <section
      ref={panel}
      aria-label="Connections"
      className="ui-menu composer-picker"
      style={{ bottom, maxHeight }}
      // Keeps the focus and the caret in the text.
      onMouseDown={(event) => event.preventDefault()}
    >
      <ConnectionResourceList {...list} />
    </section>
  );
}
