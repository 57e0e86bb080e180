/*
 * Shows a website from one of the person's servers below a toolbar for navigation and staging. The
 * toolbar keeps no copy of the site's state: buttons send actions over the remote bridge, and what
 * is shown follows from the `site` record passed in. The page itself isn't rendered by React here.
 * An empty element reserves its place and reports its bounds to the bridge, and the page is
 * withdrawn when an error or a popup needs that place.
 */
import { type ReactNode, useEffect, useRef } from "react";
import type { LiveSiteAction, RemotePreviewState } from "../../../../bridge/records.ts";
import { observeElementBounds, usePopupOverlap } from "../../../foundation/frames/overlay-bounds.ts";
import { getRemoteBridge } from "../../../foundation/remote-bridge.ts";
import { BrowserActionsMenu } from "../../../studio/workbench/browser-actions.tsx";
import {
  ArrowLeft,
  ArrowRight,
  Button,
  Copy,
  ExternalLink,
  Globe,
  Lock,
  Notice,
  RefreshCw,
  Tooltip,
  X,
} from "../../../ui/index.ts";
import { useStillPicture } from "./still-picture.tsx";
import { Failure, PickButton, PinButton, type Pinning, ToolButton, Toolbar } from "./toolbar.tsx";
import { useElementPicker } from "./use-element-picker.ts";

/**
 * Does nothing if there is no remote bridge. The result isn't used by the buttons, so an outcome
 * becomes visible only through a new `site`.
 */
const act = (action: LiveSiteAction) => getRemoteBridge()?.previewAction(action);
const STAGE = "Stage changes: edit a copy, keep the live site as it is until you deploy";

/** Preview of a website on one of the person's servers. */
export function LiveSitePreview({ site, pin }: { site: RemotePreviewState; pin: Pinning }) {
  return (
    <div className="flex h-full flex-col">
      <LivePreviewToolbar site={site} pin={pin} />
      <LiveSiteSurface site={site} />
    </div>
  );
}

/**
 * The bar below the tools depends on the first match in this order: `staging`, `deployed`,
 * `endedCopy`, then the plain live site. The order matters because the fields can be set together:
 * a deployed site with an `endedCopy` must get the text about the deploy, not the one about ended
 * staging. The button to stage is offered only if `staging`, `tunnel` and `stages` are all unset.
 */
function LivePreviewToolbar({ site, pin }: { site: RemotePreviewState; pin: Pinning }) {
  // `busy` names the running staging action or is null. While it is "deploy", the Deploy button is
  // marked busy and the other staging buttons are disabled. Navigation buttons don't depend on it.
  const { url, title, staging, tunnel, deployed, stages, busy } = site;
  /** Only one staging action runs at a time. */
  const stagingButton = (action: LiveSiteAction) => ({
    busy: busy === action,
    disabled: busy !== null && busy !== action,
    onClick: () => act(action),
  });
  // Shared by two bars. During staging it appears only if `canUndo` is set, after a deploy without
  // staging it appears in any case.
  const undo = (
    <Button size="small" {...stagingButton("undo-deploy")}>
      Undo deploy
    </Button>
  );
  // Without `staging` and `stages` this is a falsy value instead of a button, and the bar of the
  // plain live site then leaves out its row of actions.
  const stop = (staging || stages) && (
    <Button size="small" variant="quiet" {...stagingButton("unstage")}>
      Stop staging
    </Button>
  );
  // Shared by the pick button and the failure message below the toolbar, so that dismissing the
  // message clears the picker's own state.
  const picker = useElementPicker();
  // Depends only on the start of the address: `https:` gets the lock, anything else, such as
  // `http:`, the globe.
  const Sign = url.startsWith("https:") ? Lock : Globe;
  return (
    <>
      <Toolbar>
        <ToolButton label="Back" disabled={!site.canGoBack} onClick={() => act("back")}>
          <ArrowLeft />
        </ToolButton>
        <ToolButton label="Forward" disabled={!site.canGoForward} onClick={() => act("forward")}>
          <ArrowRight />
        </ToolButton>
        <ToolButton label="Hard reload (bypass the cache)" onClick={() => act("hard-reload")}>
          <RefreshCw className={site.loading ? "animate-[ui-turn_0.9s_steps(8)_infinite]" : ""} />
        </ToolButton>
        <Tooltip label={<span className="whitespace-pre-line">{title ? `${title}\n${url}` : url}</span>}>
          <span className="mx-1 flex h-7.5 min-w-0 flex-1 items-center gap-2 rounded-control bg-tint px-2.5 text-small text-ink-soft">
            <Sign className="size-3.5 flex-none" />
            <input
              readOnly
              aria-label="Live page address"
              value={url}
              className="min-w-0 flex-1 truncate bg-transparent outline-none"
            />
          </span>
        </Tooltip>
        <PickButton picker={picker} />
        {!staging && !tunnel && !stages && (
          <ToolButton label={STAGE} {...stagingButton("stage")}>
            <Copy />
          </ToolButton>
        )}
        <ToolButton label="Open in browser" onClick={() => act("external")}>
          <ExternalLink />
        </ToolButton>
        <ToolButton label="Close live page" onClick={() => act("close")}>
          <X />
        </ToolButton>
        <BrowserActionsMenu />
        <PinButton {...pin} />
      </Toolbar>
      <Failure text={picker.failure} onDismiss={picker.forget} />
      {staging ? (
        <Bar
          action={
            <>
              <Button size="small" variant="primary" {...stagingButton("deploy")}>
                Deploy…
              </Button>
              {staging.canUndo && undo}
              {stop}
            </>
          }
        >
          {tunnel || site.error ? (
            <>
              <strong>Staging copy</strong>
              {staging.site && ` of ${staging.site}`} on {site.hostName}: Velmo edits the copy and the live site is unchanged
              until you deploy.
            </>
          ) : (
            <>
              <strong>Live site</strong> of {site.hostName}: Velmo edits a staging copy of {staging.site ?? staging.liveDir}, so
              its changes show here once you deploy.
            </>
          )}
        </Bar>
      ) : deployed ? (
        <Bar
          action={
            <>
              {undo}
              {stop}
            </>
          }
        >
          {site.endedCopy ? (
            <>
              <strong>Deployed</strong> on {site.hostName}: visitors see these changes. This page is the copy they were made in.
            </>
          ) : (
            <>
              <strong>Live site</strong> of {site.hostName}: visitors see your last deploy. Velmo makes its next change in a copy.
            </>
          )}
        </Bar>
      ) : site.endedCopy ? (
        <Bar>
          <strong>Staging copy</strong> on {site.hostName}, as it was when staging ended. This is not the live site.
        </Bar>
      ) : (
        <Bar action={stop}>
          Live site of {site.hostName}
          {tunnel && `, through an SSH tunnel to its port ${tunnel.remotePort}`}.{" "}
          {stages ? "Velmo makes its next change in a copy." : "It reloads when Velmo changes a file there."}
        </Bar>
      )}
    </>
  );
}

/**
 * The text grows to fill the row, and the actions wrap below it when the panel is too narrow for
 * both.
 */
function Bar({ action, children }: { action?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex flex-none flex-wrap items-center gap-2 px-4 pb-2.5 text-small text-ink-soft">
      <p className="min-w-50 flex-1">{children}</p>
      {action && <div className="flex gap-2">{action}</div>}
    </div>
  );
}

/**
 * An `error` takes the page away and offers to try again. An HTTP status from 400 on, such as 404,
 * only adds a warning above the page, since the server did send an answer that can be shown. A
 * null `status` gives no warning.
 */
function LiveSiteSurface({ site: { error, status } }: { site: RemotePreviewState }) {
  // This element is rendered in every state, also with an error, so the effect below finds it when
  // the page may return.
  const placeholder = useRef<HTMLDivElement>(null);
  const overlapped = usePopupOverlap(placeholder);
  const { picture, makesWay } = useStillPicture(overlapped, placeholder);
  // An overlapping popup alone isn't enough: the page stays in place until `makesWay` is true as
  // well. An error withdraws it at once.
  const covered = (overlapped && makesWay) || error !== null;
  // Runs again only when `covered` changes. When it becomes true, the cleanup of the previous run
  // withdraws the page and the new run returns early. When it becomes false, the bounds are
  // observed again.
  useEffect(() => {
    const remote = getRemoteBridge();
    if (!remote || !placeholder.current || covered) return;
    const stop = observeElementBounds(placeholder.current, remote.placePreview);
    // Observing stops first, so that no later bounds can put the page back after null has
    // withdrawn it. This also runs when the component is removed, which keeps the page from
    // staying on top of other content.
    return () => {
      stop();
      remote.placePreview(null);
    };
  }, [covered]);
  // With an error, the element also loses its white background and the still picture, so only the
  // message is left.
  return (
    <>
      {!error && status !== null && status >= 400 && (
        <Notice tone="warn" className="mx-3 mb-3 flex-none">
          The server answered this page with an error ({status}).
        </Notice>
      )}
      {error && (
        <Notice tone="bad" className="mx-3 flex-none" action={<Button onClick={() => act("hard-reload")}>Try again</Button>}>
          {error}
        </Notice>
      )}
      <div ref={placeholder} className={`mx-3 mb-3 min-h-0 flex-1 overflow-hidden rounded-card ${error ? "" : "bg-white"}`}>
        {!error && picture}
      </div>
    </>
  );
}
