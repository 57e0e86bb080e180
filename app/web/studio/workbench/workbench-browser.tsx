import { type FormEvent, useEffect, useRef, useState } from "react";
import type { BrowserCommand, BrowserTabState } from "../../../bridge/records.ts";
import { observeElementBounds, usePopupOverlap } from "../../foundation/frames/overlay-bounds.ts";
import {
  ArrowLeft,
  ArrowRight,
  Button,
  Globe,
  IconButton,
  Lock,
  MenuItem,
  Notice,
  RefreshCw,
  Search,
  Spinner,
  TextInput,
  TriangleAlert,
  useImageSource,
  X,
} from "../../ui/index.ts";
import { BrowserActionsMenu } from "./browser-actions.tsx";
import { getBrowserBridge, type PanelTab, useWorkbench } from "./workbench.ts";

const realAddress = (url?: string) => (url && url !== "about:blank" ? url : "");

const isOpenedByPage = (id: string) => id.startsWith("pop-");

/** Maximum length of a host name in the address bar, so that it fits at the minimum panel width. */
const LONGEST_HOST = 32;

/**
 * Formats a URL for the address bar. Long host names are truncated at the start: the registrable domain at the end shows who owns the site,
 * which prevents spoofing.
 */
export const addressForDisplay = (url: string) =>
  url
    .replace(/^https:\/\//, "")
    .replace(/^([^/]+)\/$/, "$1")
    .replace(/^[^/:?#]+/, (host) => (host.length > LONGEST_HOST ? `…${host.slice(1 - LONGEST_HOST)}` : host));

/** Formats a Chromium error code: ERR_NAME_NOT_RESOLVED becomes "name not resolved". */
export const loadErrorReason = (code: string) => code.replace(/^ERR_/, "").replaceAll("_", " ").toLowerCase();

/** Browser tab of the side panel with its address bar. The desktop shell draws the page itself above the placeholder element. */
export function BrowserTab({ tab }: { tab: PanelTab }) {
  const { id } = tab;
  const { pages } = useWorkbench();
  const page = pages[id];
  const browser = getBrowserBridge();
  /** URL that is loading, until the shell reports the page's URL. */
  const [ahead, setAhead] = useState("");
  const address = realAddress(page?.url) || realAddress(tab.url) || ahead;
  const [typed, setTyped] = useState<string | null>(null);
  const [refused, setRefused] = useState(false);
  /** The person is typing on the start page. If the agent opens a page in this tab, that page stays hidden until they finish. */
  const [isAsking, setIsAsking] = useState(false);
  const field = useRef<HTMLInputElement>(null);

  // A tab restored after a restart has no page yet, so load its URL.
  useEffect(() => {
    let current = true;
    const { url } = tab;
    if (!browser || !url) return;
    void browser.state(id).then((now) => {
      // Pages opened by another page load on their own, perhaps with form data. Loading the URL again would lose that data.
      const isEmpty = now && !now.loading && !realAddress(now.url) && !isOpenedByPage(id);
      if (current && (!now || isEmpty)) void browser.navigate(id, url);
    });
    return () => {
      current = false;
    };
  }, [id]);

  async function go(event: FormEvent, text: string | null) {
    event.preventDefault();
    if (!text?.trim()) return;
    const form = event.currentTarget;
    const url = await browser?.navigate(id, text);
    const isOutside = !url && (await browser?.openVelmoPage(text));
    setRefused(!url && !isOutside);
    if (isOutside) setTyped(null);
    if (!url) return;
    // Move the focus to the tab, where the panel's shortcuts work, unless the person has started typing elsewhere.
    if (form.contains(document.activeElement))
      field.current?.closest("[data-side-panel]")?.querySelector<HTMLElement>("[role=tab][aria-selected=true]")?.focus();
    setAhead(url);
    setTyped(null);
    setIsAsking(false);
  }

  const command = (name: BrowserCommand) => () => browser?.command(id, name);
  return (
    <div className="@container flex h-full flex-col">
      <form onSubmit={(event) => go(event, typed)} className="flex h-11 flex-none items-center gap-0.5 px-2.5">
        <IconButton type="button" label="Back" size="small" disabled={!page?.canGoBack} onClick={command("back")}>
          <ArrowLeft />
        </IconButton>
        <IconButton type="button" label="Forward" size="small" disabled={!page?.canGoForward} onClick={command("forward")}>
          <ArrowRight />
        </IconButton>
        <IconButton
          type="button"
          label={page?.loading ? "Stop" : "Reload"}
          size="small"
          disabled={!address}
          onClick={command(page?.loading ? "stop" : "reload")}
        >
          {page?.loading ? <X /> : <RefreshCw />}
        </IconButton>
        <label className="mx-1 flex h-7.5 min-w-8 flex-1 @min-[480px]:min-w-28 items-center gap-2 rounded-control bg-tint px-2.5 text-small text-ink-soft">
          {page?.loading ? <Spinner /> : <PageSign icon={page?.favicon} />}
          {address && !page?.error && <ConnectionSecurityIcon url={address} />}
          <input
            ref={field}
            aria-label="Address"
            placeholder="Search Google or enter a URL"
            spellCheck={false}
            autoCapitalize="off"
            autoCorrect="off"
            className="min-w-0 flex-1 bg-transparent text-ink outline-none"
            value={typed ?? (addressForDisplay(address) || (isOpenedByPage(id) ? "about:blank" : ""))}
            onFocus={({ currentTarget }) => {
              setTyped(address);
              requestAnimationFrame(() => currentTarget.select());
            }}
            onChange={(event) => setTyped(event.target.value)}
            onBlur={() => !refused && setTyped(null)}
            onKeyDown={(event) => {
              if (event.key !== "Escape") return;
              setRefused(false);
              setTyped(null);
              event.currentTarget.blur();
            }}
          />
        </label>
        {page && <PageStatus page={page} />}
        <BrowserActionsMenu>
          {page?.written && (
            <>
              <MenuItem onSelect={command("copywritten")}>Copy what I wrote here</MenuItem>
              <MenuItem onSelect={command("forgetwritten")}>Forget what I wrote here</MenuItem>
            </>
          )}
        </BrowserActionsMenu>
      </form>
      {refused && (
        <Notice tone="bad" className="mx-2.5 mb-2.5 flex-none">
          Velmo’s browser opens web pages only (http and https).
        </Notice>
      )}
      {page?.error && (
        <Notice tone="bad" className="mx-2.5 mb-2.5 flex-none">
          The page could not be loaded ({loadErrorReason(page.error)}). Check the address and your connection, then reload.
        </Notice>
      )}
      {/* A popup may have no URL, because the page that opened it can write its content. */}
      {(address || isOpenedByPage(id)) && !isAsking ? (
        <NativeBrowserView id={id} />
      ) : (
        <BrowserStartPage onSubmit={go} onWriting={setIsAsking} />
      )}
    </div>
  );
}

/** Elements that keep the focus when a start page opens: text fields, dialogs, and tabs during keyboard navigation. */
const IN_USE = "input, textarea, select, [contenteditable], [role=dialog] *, [role=tab]:focus-visible";

type StartPageProps = { onSubmit: (event: FormEvent, text: string) => void; onWriting: (isWriting: boolean) => void };
function BrowserStartPage({ onSubmit, onWriting }: StartPageProps) {
  const [text, setText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Deferred: a click focuses its target, and a closing menu restores the focus, only after this effect.
    const asked = setTimeout(() => {
      if (!document.activeElement?.matches(IN_USE)) field.current?.focus({ preventScroll: true });
    });
    return () => clearTimeout(asked);
  }, []);
  return (
    <div className="m-auto grid w-full max-w-110 gap-4 p-6">
      <form onSubmit={(event) => onSubmit(event, text)} className="relative">
        <Search className="pointer-events-none absolute top-3 left-3 text-ink-faint" />
        <TextInput
          ref={field}
          aria-label="Search or address"
          placeholder="Search Google or enter a URL"
          autoCapitalize="off"
          autoCorrect="off"
          className="h-10 pl-9"
          value={text}
          onChange={({ target }) => {
            setText(target.value);
            onWriting(target.value !== "");
          }}
          // Ignore the blur if the whole window lost the focus: the person will continue typing.
          onBlur={() => document.hasFocus() && onWriting(false)}
        />
      </form>
      <p className="text-center text-small text-balance text-ink-soft">
        Sites you sign in to here stay signed in, separately from your Velmo account.
      </p>
    </div>
  );
}

const PAGE_STATUS: Record<
  NonNullable<BrowserTabState["agent" | "written"]>,
  [says: string, command: BrowserCommand, label: string]
> = {
  working: ["Velmo Code is working in this tab.", "takeover", "Take over"],
  paused: ["You have taken over this tab. Velmo Code will not act in it.", "handback", "Hand back"],
  kept: ["What you wrote here was kept.", "putback", "Put text back"],
  // No message: the text was most likely submitted.
  left: ["", "putback", "Put text back"],
  homeless: ["What you wrote can only be copied.", "copywritten", "Copy text"],
};

/**
 * Shows whether the agent controls the tab and whether typed text can be restored, with a button for each. Part of the address bar's row,
 * because an extra row would move the page under the pointer.
 */
function PageStatus({ page: { id, agent, written } }: { page: BrowserTabState }) {
  const all = [agent, written].flatMap((status) => (status ? [PAGE_STATUS[status]] : []));
  return all.map(([says, command, label], at) => (
    <div
      key={command}
      role={says ? "status" : undefined}
      title={says}
      className="mr-1 flex min-w-0 flex-initial items-center gap-1.5 text-small text-ink-soft"
    >
      {/* Only the last message fits. The others are available to screen readers, and their buttons are clear enough. */}
      {says && <span className={at === all.length - 1 ? "min-w-0 truncate @max-[480px]:sr-only" : "sr-only"}>{says}</span>}
      <Button
        type="button"
        size="small"
        variant={says ? "secondary" : "quiet"}
        className="flex-none"
        onClick={() => getBrowserBridge()?.command(id, command)}
      >
        {label}
      </Button>
    </div>
  ));
}

function ConnectionSecurityIcon({ url }: { url: string }) {
  if (!URL.canParse(url)) return null;
  const { protocol, hostname } = new URL(url);
  if (protocol === "https:") {
    return (
      <span title="Secure connection (https)">
        <Lock role="img" aria-label="Secure connection" className="size-3" />
      </span>
    );
  }
  if (/^(localhost|127\.0\.0\.1|\[::1\])$|\.localhost$/.test(hostname)) return null;
  return (
    <span title="Not secure: this page does not use https">
      <TriangleAlert role="img" aria-label="Not secure" className="size-3 text-warn" />
    </span>
  );
}

/** Placeholder that determines the position of the native page view. The view is hidden while a menu or dialog overlaps it. */
function NativeBrowserView({ id }: { id: string }) {
  const place = useRef<HTMLDivElement>(null);
  const covered = usePopupOverlap(place);
  useEffect(() => {
    const browser = getBrowserBridge();
    if (!browser || !place.current || covered) return;
    const stop = observeElementBounds(place.current, (rect) => {
      if (rect.width >= 1 && rect.height >= 1) browser.show(id, rect);
      else browser.hide();
    });
    return () => {
      stop();
      browser.hide();
    };
  }, [id, covered]);
  return <div ref={place} data-browser-page="" className="min-h-0 flex-1 border-t border-line bg-white" />;
}

/** Favicon of the page, or a default icon. */
export function PageSign({ icon }: { icon?: string | null }) {
  const image = useImageSource(icon);
  return image ? <img {...image} alt="" className="size-3.5 flex-none" /> : <Globe className="size-3.5 flex-none" />;
}
