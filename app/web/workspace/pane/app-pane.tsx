/*
 * Renders the pane for one selected app: a header with tabs and actions above three views for the
 * app itself, its code and its connections. The app, tab and chat come from `choice`, and clicks
 * go back through its methods, so the pane decides none of these itself. Its own state covers the
 * published site, full screen, and whether the person has left the preview for the current
 * version. The app frame reports which version it shows, and that report drives the line above the
 * frame. Switching versions remounts the frame, while full screen must keep it mounted.
 */
import type { RpcStub } from "capnweb";
import { type ReactNode, useCallback, useEffect, useRef, useState } from "react";
import type { Brimlo, ConsoleLogEntry, Workpiece } from "../../../../server-api/index.ts";
import type { ChatReports } from "../../conversation/chat-reports.ts";
import { ExportMenu } from "../../exports/export-menu.tsx";
import { isConnectionError, isMissingMethodError } from "../../foundation/errors.ts";
import { isCoarsePointer } from "../../foundation/look/preferences.ts";
import type { WorkspaceStub } from "../../foundation/open-workspace.ts";
import { useRefetchOnFocus } from "../../foundation/use-refetch-on-focus.ts";
import {
  Columns2,
  ExternalLink,
  IconButton,
  Kbd,
  Maximize2,
  Pill,
  Tab,
  TabList,
  TabPanel,
  Tabs,
  TextButton,
  UnfoldHorizontal,
  X,
} from "../../ui/index.ts";
import { AppFrame } from "../app-frame/app-frame.tsx";
import { ConnectionsPane } from "../bindings/connections-pane.tsx";
import { CodeWorkspace } from "../code/code-workspace.tsx";
import type { SharedCode } from "../code/shared-code.ts";
import { SitePublishDialog, useSite } from "../publish/site-publish-dialog.tsx";
import { sendLater } from "../unsent-app-edits.ts";
import { AppIcon } from "./app-icon.tsx";
import { AppTabs } from "./app-tabs.tsx";
import { DataVersions } from "./data-versions.tsx";
import { FolderSiteLine } from "./folder-site-line.tsx";
import { SiteLink } from "./site-link.tsx";
import type { AppChoice } from "./use-app-choice.ts";
import { openInNewWindow, useFullScreen } from "./use-full-screen.ts";
import type { PaneTab } from "./view-mode.ts";

/** Interval in ms at which a preview checks whether the current version has newer entries. */
const NEWER_ENTRIES_INTERVAL = 10_000;

/**
 * `app` and `selected` describe the same app: the first is the remote object for calls, the second
 * holds plain data such as id, title and output. They have to change together, because keys use
 * `selected.id` while requests go through `app`.
 */
type Props = {
  workspaceId: string;
  /** Owner of a shared workspace. Null for the person's own workspace. */
  owner: string | null;
  overseer: WorkspaceStub;
  app: RpcStub<Brimlo>;
  selected: Workpiece;
  choice: AppChoice;
  code: SharedCode;
  chats: ChatReports;
  /**
   * The app frame and the connections both receive this value, whereas `documentRevision` goes to
   * the frame alone.
   */
  reloadTrigger: number;
  documentRevision: number;
  /**
   * Besides going to the frame, this count is part of the key that ends a look at the current
   * version, so a new count brings the preview back.
   */
  turns: number;
  maximized: boolean;
  /** Null if the window is too narrow to show chat and app side by side. */
  onMaximize: (() => void) | null;
  onConnectionsChange: () => void;
  onConsoleLog: (entry: ConsoleLogEntry) => void;
  onAskAgent: (wish: string) => void;
};

/** One app of the workspace with its tabs. Inactive tabs stay mounted. */
export function AppPane(props: Props) {
  const { workspaceId, app, selected, choice, maximized, onMaximize } = props;
  const { visible, chatId, draftChatId, tab } = choice;
  // The person may look at the current version instead of the preview, until the agent has changed the preview again.
  const preview = `${selected.id} ${draftChatId} ${props.turns}`;
  // Holds the key of the preview that the person left, or an empty string. With app 7, chat 3 and
  // 2 turns, leaving stores "7 3 2". When `turns` becomes 3 the key is "7 3 3", the comparison
  // fails and the preview returns, with no effect needed to reset the state. The key contains
  // spaces, so the empty string can't match it.
  const [leftPreview, setLeftPreview] = useState("");
  const showsCurrent = leftPreview === preview;
  // A null chat id makes the frame and the export use the current version. It is also null when
  // the open chat has no proposed changes, because `draftChatId` is null then.
  const shownChatId = showsCurrent ? null : draftChatId;
  const fullScreen = useFullScreen();
  // On phones, apps open in full screen.
  const opensFull = useRef(isCoarsePointer() && tab === "app" && !fullScreen.on);
  // Clearing the ref after the first run matters because the effect runs again whenever
  // `fullScreen` changes. Otherwise, leaving full screen could enter it again at once.
  useEffect(() => {
    if (opensFull.current) fullScreen.enter();
    opensFull.current = false;
  }, [fullScreen]);
  // Null until the frame reports through `onVersion`, then true for the chat's preview and false
  // for the current version. The version line waits for this report instead of guessing from
  // `shownChatId`.
  const [showsChats, setShowsChats] = useState<boolean | null>(null);
  const { activeFile, agentActive } = props.chats;
  // The publish dialog writes its result back through `setSite`, so the website address in the
  // version line follows without another request here. While there is no `site`, the header has no
  // publish dialog.
  const [site, setSite] = useSite(app, selected);
  const published = site?.published;
  /** URL of the published app. */
  const address = published && !published.suspended ? published.url : null;
  // Such an app gets the folder line in place of the version line, and the publish dialog isn't
  // told that a preview is shown, even if the frame reports one.
  const isFolder = selected.output?.id === "site";
  const noun = selected.output?.noun ?? "App";
  // Each view is a function of its visibility, because all three are rendered every time. The
  // hidden ones get false and can hold back work without losing their state. The order here is the
  // order of the tabs.
  const views: { tab: PaneTab; label: string; view: (shown: boolean) => ReactNode }[] = [
    {
      tab: "app",
      label: noun,
      // The frame's key joins app id and version, so going from "7 false" to "7 true" mounts a new
      // frame instead of changing the chat under a running one. A new turn isn't in that key and
      // reaches a frame on the preview as a prop. `NewerEntries` has the preview key instead, so
      // what it found is forgotten after each turn. Asking the agent is withheld while it works,
      // and Escape from inside the iframe is handled in full screen only.
      view: (shown) => (
        <div className="flex h-full flex-col">
          {isFolder && <FolderSiteLine workspaceId={workspaceId} address={address} owner={props.owner} />}
          {!isFolder && showsChats !== null && (
            <VersionLine key={selected.id} app={app} told={selected} isChats={showsChats} address={address}>
              {showsChats && !showsCurrent && (
                <NewerEntries key={preview} app={app} chatId={draftChatId} onOpen={() => setLeftPreview(preview)} />
              )}
              {showsCurrent && (
                <>
                  . <TextButton onClick={() => setLeftPreview("")}>Back to the preview</TextButton>
                </>
              )}
            </VersionLine>
          )}
          <div className="min-h-0 flex-1">
            <AppFrame
              key={`${selected.id} ${showsCurrent}`}
              brimlo={app}
              chatId={shownChatId}
              openChatId={chatId}
              reloadTrigger={props.reloadTrigger}
              documentRevision={props.documentRevision}
              turns={props.turns}
              isVisible={shown}
              onConsoleLog={props.onConsoleLog}
              onAskAgent={agentActive ? undefined : props.onAskAgent}
              onVersion={setShowsChats}
              {...sendLater(workspaceId, selected)}
              onIframeEscape={fullScreen.on ? fullScreen.leave : undefined}
            />
          </div>
        </div>
      ),
    },
    {
      tab: "code",
      label: "Code",
      // The agent may be writing a file of another app. Its name is passed on only if it belongs
      // to the selected app, so that the editor doesn't follow a file that isn't among the files
      // shown.
      view: (shown) => (
        <CodeWorkspace
          code={props.code}
          filesRoot={selected.filesRoot}
          streamingActiveFile={activeFile?.workpieceId === selected.id ? activeFile.filename : null}
          isAgentActive={agentActive}
          isVisible={shown}
        />
      ),
    },
    {
      tab: "connections",
      label: "Connections",
      // Takes the open chat rather than `shownChatId`, so looking at the current version in the
      // app tab doesn't change which chat the connections belong to.
      view: (shown) => (
        <ConnectionsPane
          key={selected.id}
          overseer={props.overseer}
          brimlo={app}
          app={selected}
          chatId={chatId}
          isVisible={shown}
          reloadTrigger={props.reloadTrigger}
          onConnectionsChange={props.onConnectionsChange}
        />
      ),
    },
  ];
  const openOutside = () => openInNewWindow(workspaceId, chatId, selected.id);
  // Panels are force-mounted and merely hidden, which is what keeps the frame and the editor alive
  // across tab changes. A key press inside a panel calls `keepTab` in the capture phase, before
  // the content can stop the event, so typing counts as choosing the tab. Export, new tab and full
  // screen act on the app itself and are disabled on the other tabs.
  return (
    <section
      data-app-pane=""
      aria-label={selected.title}
      className={`@container flex min-w-0 flex-1 flex-col pr-3 pb-3 ${maximized || !onMaximize ? "pl-3" : ""}`}
    >
      <Tabs value={tab} onValueChange={(next) => choice.chooseTab(next as PaneTab)} className="contents">
        {/* On a narrow pane, the app's name has its own line above the tabs. */}
        <header className="flex flex-none flex-wrap items-center gap-1 py-2">
          <div className={`flex min-w-0 items-center gap-2 ${visible.length > 1 ? "" : "flex-[1_1_130px] px-1 font-medium"}`}>
            {visible.length > 1 ? (
              <AppTabs apps={visible} activeId={selected.id} onSelect={choice.selectApp} />
            ) : (
              <>
                <AppIcon app={selected} className="hidden @[560px]:block" />
                <span className="truncate" title={selected.title}>
                  {selected.title}
                </span>
                {selected.chatId !== undefined && <Pill tone="outline">Draft</Pill>}
              </>
            )}
          </div>
          <div className="ml-auto flex min-w-0 flex-wrap items-center justify-end gap-1">
            <TabList aria-label="Views of this app" className="@max-[366px]:basis-full">
              {views.map((view) => (
                <Tab key={view.tab} value={view.tab}>
                  {view.label}
                </Tab>
              ))}
            </TabList>
            {site && selected.output?.id !== "document" && (
              <SitePublishDialog
                key={selected.id}
                brimlo={app}
                brimloTitle={selected.title || "App"}
                owner={props.owner}
                site={site}
                onSite={setSite}
                isDraft={selected.chatId !== undefined}
                isPreview={showsChats === true && !isFolder}
                kind={selected.output?.id}
              />
            )}
            <ExportMenu
              brimlo={app}
              brimloTitle={selected.title || "App"}
              chatId={shownChatId}
              disabled={tab !== "app"}
              output={selected.output}
            />
            <IconButton label="Open preview in new tab" disabled={tab !== "app"} onClick={openOutside}>
              <ExternalLink />
            </IconButton>
            {onMaximize && (
              <IconButton
                label={maximized ? "Show chat beside the preview" : "Maximize preview (hide chat)"}
                aria-pressed={maximized}
                onClick={onMaximize}
              >
                {maximized ? <Columns2 /> : <UnfoldHorizontal />}
              </IconButton>
            )}
            <IconButton
              label={tab === "app" ? "Enter full screen" : `Full screen is available in ${noun} view`}
              disabled={tab !== "app"}
              onClick={fullScreen.enter}
            >
              <Maximize2 />
            </IconButton>
            <IconButton label="Close app pane" onClick={choice.closePane}>
              <X />
            </IconButton>
          </div>
        </header>
        <FullScreen
          on={fullScreen.on}
          hint={fullScreen.hint}
          leadsTo={maximized || !onMaximize ? "exit full screen" : "return to chat"}
          onLeave={fullScreen.leave}
          onOpenOutside={openOutside}
        >
          {views.map((view) => (
            <TabPanel
              key={view.tab}
              value={view.tab}
              forceMount
              hidden={view.tab !== tab}
              tabIndex={-1}
              className="h-full"
              onKeyDownCapture={choice.keepTab}
            >
              {view.view(view.tab === tab)}
            </TabPanel>
          ))}
        </FullScreen>
      </Tabs>
    </section>
  );
}

/**
 * `isChats` tells whether the chat's preview is shown. `children` continue the sentence inside the
 * status paragraph, so they bring their own leading period.
 */
type VersionProps = { app: RpcStub<Brimlo>; told: Workpiece; isChats: boolean; address: string | null; children: ReactNode };

/** Says which version of the app is shown, and which version collaborators and visitors of its website see. */
function VersionLine({ app, told, isChats, address, children }: VersionProps) {
  // An app with a chat id exists only in that chat, so neither the other people nor a website can
  // be said to use it.
  const isNew = told.chatId !== undefined;
  // For an accepted app with a website, a preview reads "Preview of your changes. Others still use
  // the current version, as does your website". The website part is left out for a new app or a
  // null `address`.
  const [shown, others] = !isChats
    ? ["Current version.", "Everyone here uses it"]
    : ["Preview of your changes.", isNew ? "Others don’t see this app yet" : "Others still use the current version"];
  return (
    <div className="flex flex-none items-baseline gap-2 border-b border-line px-4 py-2 text-small text-ink-faint">
      {isChats && <span className="size-1.5 flex-none self-center rounded-full bg-warn" aria-hidden="true" />}
      <p role="status">
        <span className={isChats ? "font-medium text-ink" : "text-ink-soft"}>{shown}</span> {others}
        {address && !isNew && (
          <>
            , as does <SiteLink address={address}>your website</SiteLink>
          </>
        )}
        {children}
      </p>
      <DataVersions app={app} told={told} />
    </div>
  );
}

type NewerEntriesProps = { app: RpcStub<Brimlo>; chatId: number | null; onOpen: () => void };

/** Says that the current version has entries that the preview lacks, such as new orders. Renders nothing if there are none. */
function NewerEntries({ app, chatId, onOpen }: NewerEntriesProps) {
  // Stays as it was when a check fails, so a lost connection neither shows nor removes the
  // message.
  const [found, setFound] = useState(false);
  // Memoized because the effect below depends on its identity: a new function on each render would
  // send a request on each render. It must return nothing, since React would take a returned value
  // for the effect's cleanup.
  const look = useCallback(() => {
    app.hasNewerEntries(chatId).then(setFound, (error: unknown) => {
      // The next check retries the request.
      if (!isConnectionError(error) && !isMissingMethodError(error)) console.error("Failed to check for newer entries:", error);
    });
  }, [app, chatId]);
  // Checks at once on mount and again for another app or chat, without waiting for the first
  // interval.
  useEffect(look, [look]);
  // Once entries are found, no interval is passed. If a later check finds none, the interval of 10
  // seconds applies again.
  useRefetchOnFocus(look, found ? undefined : NEWER_ENTRIES_INTERVAL);
  if (!found) return null;
  return (
    <>
      . It has newer entries. <TextButton onClick={onOpen}>Show them</TextButton>
    </>
  );
}

type FullScreenProps = {
  on: boolean;
  hint: boolean;
  /**
   * End of the hint on touch devices, as in "Tap × to return to chat". The pane chooses the words
   * by whether the chat will be visible after leaving.
   */
  leadsTo: string;
  onLeave: () => void;
  onOpenOutside: () => void;
  children: ReactNode;
};

/**
 * Container of the app, either in the pane or in full screen. Uses the same element for both, because moving the app's frame would reload
 * it.
 */
function FullScreen({ on, hint, leadsTo, onLeave, onOpenOutside, children }: FullScreenProps) {
  const sheet = useRef<HTMLDivElement>(null);
  // Moves the keyboard focus from the page behind into the dialog. The container can take it
  // because of its `tabIndex` of -1, which keeps it out of the Tab order.
  useEffect(() => {
    if (on) sheet.current?.focus();
  }, [on]);
  // Only attributes and classes differ between the two modes. The bar above the app is a
  // conditional sibling that keeps its slot even when it is false, so React retains the element
  // around `children` and the iframe isn't reloaded.
  return (
    <div
      ref={sheet}
      tabIndex={-1}
      {...(on ? { role: "dialog", "aria-modal": true, "aria-label": "App full screen" } : {})}
      className={
        on
          ? "fixed inset-0 z-1000 flex flex-col bg-surface outline-none"
          : "flex min-h-0 flex-1 flex-col overflow-hidden rounded-card border border-line bg-surface"
      }
    >
      {on && (
        <div className="flex h-10 flex-none items-center justify-end gap-1 px-3">
          {hint && (
            <p role="status" className="mx-auto flex items-center gap-1.5 text-ink-soft">
              {isCoarsePointer() ? (
                `Tap × to ${leadsTo}`
              ) : (
                <>
                  Press <Kbd>Esc</Kbd> to exit full screen
                </>
              )}
            </p>
          )}
          <IconButton label="Open preview in new tab" size="small" onClick={onOpenOutside}>
            <ExternalLink />
          </IconButton>
          <IconButton label="Exit full screen" size="small" onClick={onLeave}>
            <X />
          </IconButton>
        </div>
      )}
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  );
}
