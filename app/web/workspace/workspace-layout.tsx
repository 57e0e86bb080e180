/*
 * Builds the editing view of a workspace and holds the state that its chat panel and app pane
 * share. The chat panel reports its chats, the code it proposes and the code being streamed. These
 * reports decide which app is selected and when a counter rises that tells the pane to load the
 * app again. The order of the hooks matters: the shared code yields what was accepted, the app
 * choice needs that, and the app's stub needs the choice. Smoke tests run beside the rendering,
 * either to answer a request with a report or to give the chat panel a sentence about a broken
 * app.
 */
import type { RpcStub } from "capnweb";
import { type CSSProperties, useCallback, useEffect, useRef, useState } from "react";
import type { ActionRecord, Brimlo, BrimloMetadata, ConsoleLogEntry, Workpiece } from "../../../server-api/index.ts";
import { workspaceHooks } from "../connections/hooks.tsx";
import { type ChatCode, NO_CHAT_CODE } from "../conversation/chat-code.ts";
import { type ChatReports, NO_REPORTS } from "../conversation/chat-reports.ts";
import { ConsoleLogs } from "../conversation/console-logs.ts";
import { ConversationPanel } from "../conversation/conversation-panel.tsx";
import { callWorkspace, type WorkspaceStub, workspaceIdOf } from "../foundation/open-workspace.ts";
import { useQuery } from "../foundation/query-cache.ts";
import { useSetting } from "../foundation/setting.ts";
import { CHAT_AND_APP_WIDTH, useIsNarrow, useOwnPanelWidth } from "../studio/panel-layout.ts";
import { addToast, PanelResizeHandle, Progress, SegmentedControl } from "../ui/index.ts";
import { ActivityPanel, useAgentActions, waitingActions } from "./activity-panel.tsx";
import { toVerificationReport, tryApp } from "./app-frame/try-app.ts";
import { useDeletedAppNotice, useServerLogs } from "./app-notices.ts";
import { useSharedCode } from "./code/use-shared-code.ts";
import { AppPane } from "./pane/app-pane.tsx";
import { OutputsRail } from "./pane/outputs-rail.tsx";
import { useAppChoice } from "./pane/use-app-choice.ts";
import { usePaneSizes } from "./pane/use-pane-sizes.ts";
import { railExpandedSetting } from "./pane/view-mode.ts";
import { DocumentPreview } from "./preview/document-preview.ts";
import { useApp } from "./use-app.ts";
import { WorkspaceHeader } from "./workspace-header.tsx";

/** Apps with an enabled hook. Loaded again whenever a hook was created, switched or deleted. */
function useHookedApps(overseer: WorkspaceStub, actions: readonly ActionRecord[] | null): ReadonlySet<number> {
  const { value, reload } = useQuery(workspaceHooks, overseer, workspaceIdOf(overseer));
  // Condenses the hook records into one text, for example "7 true,9 false". Texts compare by
  // value, so the effect below runs when a hook is added or switched, but not merely because the
  // records arrive in a new array.
  const bound = (actions ?? []).flatMap(({ type, hookId, enabled }) => (type === "bindHook" ? `${hookId} ${enabled}` : []));
  const state = bound.join();
  // An empty text, as before the records have arrived, triggers no reload. `void` keeps the result
  // of `reload` from being returned, because React would take it for a cleanup function.
  useEffect(() => void (state && reload()), [state, reload]);
  return new Set((value ?? []).filter(({ enabled }) => enabled).map(({ brimloId }) => brimloId));
}

/** Runs the smoke test of an app. The lock lets only one window of this browser run it. */
async function checkApp(
  overseer: WorkspaceStub,
  { chatId, requestId, appId }: { chatId: number; requestId: string; appId: number },
) {
  // With `ifAvailable`, a window that comes second gets null at once instead of queuing to repeat
  // the test. The lock is held until the callback settles, so it also covers sending the report.
  // Its name contains the request, so different requests can be checked at the same time.
  await navigator.locks.request(`velmo:check:${requestId}`, { ifAvailable: true }, async (lock) => {
    if (!lock) return;
    const workspaceId = workspaceIdOf(overseer);
    const app = overseer.getBrimlo(appId) as unknown as RpcStub<Brimlo>;
    try {
      // Not awaited, so the test starts without waiting for the server's answer, and a failed
      // announcement is only logged.
      callWorkspace(workspaceId, (workspace) => workspace.beginAppVerification(chatId, requestId)).catch((error) =>
        console.warn("The server waits only half a minute for the app's smoke test:", error),
      );
      const report = await tryApp(app, chatId).catch((error) => {
        console.warn("The smoke test of the app failed to run:", error);
        // A test that throws still becomes a report, so the server gets an answer in this case
        // too.
        return toVerificationReport(null, []);
      });
      // The server waits for the result, also if the connection was lost in the meantime.
      await callWorkspace(workspaceId, (workspace) => workspace.reportAppVerification(chatId, requestId, report));
    } catch (error) {
      console.warn("The server doesn't take the result of the app's smoke test:", error);
    } finally {
      // A stub keeps its remote object referenced until it is disposed, so this must happen on
      // success and on failure.
      app[Symbol.dispose]();
    }
  });
}

/** Returns why the app doesn't start with the chat's changes. Null if it starts or can't be tested. */
async function findProblem(overseer: WorkspaceStub, { id, title }: Workpiece, chatId: number): Promise<string | null> {
  const app = overseer.getBrimlo(id) as unknown as RpcStub<Brimlo>;
  try {
    // Without a bundle that is marked `isChats` there is nothing of this chat to test, which
    // counts as no problem. The stub is still disposed, because `finally` also runs after this
    // return.
    if (!(await app.getUiBundle(chatId))?.isChats) return null;
    const { ran, ok, label, findings } = await tryApp(app, chatId);
    // A test that didn't run, passed or carries a label gives null. Otherwise only the first
    // finding is used: the title Budget and the findings "x is not defined" and "timeout" give
    // “Budget”: x is not defined.
    return ran && !ok && !label ? `“${title}”: ${findings[0]}` : null;
  } catch (error) {
    console.warn("The smoke test of the app failed to run:", error);
    return null;
  } finally {
    app[Symbol.dispose]();
  }
}

type Props = {
  overseer: WorkspaceStub;
  metadata: BrimloMetadata;
  apps: readonly Workpiece[];
  connectionLost: boolean;
  onRename: (title: string) => void;
};

/** Workspace page for people who may edit: chats on the left, apps on the right. */
export function WorkspaceLayout({ overseer, metadata, apps, connectionLost, onRename }: Props) {
  const [chats, setChats] = useState<ChatReports>(NO_REPORTS);
  // The pane gets this count plus the app's code version as its reload trigger. With 2 reloads and
  // version 5 it is 7, and a step of either number changes it. A missing version counts as 0.
  const [reloads, setReloads] = useState(0);
  // Must keep its identity between renders, because the effect and the callback below depend on
  // it. The updater form makes that possible, as it doesn't read `reloads`.
  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const { code, accepted } = useSharedCode({ workspaceId: metadata.id, overseer, apps, onCodeChange: reload });
  const choice = useAppChoice({ apps, metadata, chats, accepted });
  const { chatId, draftChatId, selected, paneOpen } = choice;
  const app = useApp(overseer, selected?.id);
  useDeletedAppNotice(choice.visible, selected);
  const sizes = usePaneSizes();
  const [railExpanded, setRailExpanded] = useSetting(railExpandedSetting);

  const [logs] = useState(() => new ConsoleLogs());
  const shownChat = useRef(chatId);
  // Updated on each render, so that the log callback below compares with the current chat even if
  // it was created in an earlier render.
  shownChat.current = chatId;
  useEffect(() => logs.clear(), [logs, chatId]);
  useServerLogs(overseer, (from, entries) => {
    // Entries with null as their source belong to no single chat and are kept. While chat 4 is
    // shown, entries from chat 7 are dropped.
    if (from === null || from === shownChat.current) logs.add("server", entries);
  });
  const onAppLog = useCallback((entry: ConsoleLogEntry) => logs.add("client", [entry]), [logs]);

  // Reloads the app after each turn, because the agent may have changed it. The current version keeps running during the load.
  const wasActive = useRef(false);
  // Reloads only on the step from active to inactive. The old value must be compared before it is
  // overwritten, and the first run never reloads because the ref starts as false.
  useEffect(() => {
    if (wasActive.current && !chats.agentActive) reload();
    wasActive.current = chats.agentActive;
  }, [chats.agentActive, reload]);
  // Also reloads the app after proposed changes were saved, discarded or accepted.
  const proposed = useRef(NO_CHAT_CODE);
  const showChatCode = useCallback(
    (next: ChatCode) => {
      // Compares the number of proposed changes within one chat. Going from 2 to 0 in chat 4
      // reloads the app; going from chat 4 with 2 to chat 5 with 0 doesn't, because nothing was
      // saved or discarded by that.
      const before = proposed.current;
      proposed.current = next;
      code.showChat(next);
      if (before.chatId === next.chatId && before.proposed.length !== next.proposed.length) reload();
    },
    [code, reload],
  );
  const [documentRevision, setDocumentRevision] = useState(0);
  const [turns, setTurns] = useState(0);
  // Does nothing until a function is assigned to the ref. The pane reads `current` at the time of
  // the call, so it uses the latest one without rendering again.
  const askAgent = useRef((_wish: string) => {});

  const [preview] = useState(() => new DocumentPreview());
  const documents = choice.visible.filter(({ output }) => output?.id === "document");
  // Code is previewed while it streams only if the selected app is the single visible document.
  // Two visible documents give null, even if one of them is selected. App 12 with draft chat 4 has
  // the key "12:4".
  const target =
    app && selected && documents.length === 1 && documents[0] === selected
      ? { key: `${selected.id}:${draftChatId}`, brimlo: app, chatId: draftChatId }
      : null;
  const previewTarget = useRef(target);
  previewTarget.current = target;
  // Only a cleanup: the preview is reset when the app, the draft chat or the connection changes,
  // and on unmount, so that text of one document doesn't carry over to the next.
  useEffect(() => () => preview.reset(), [preview, selected?.id, draftChatId, overseer]);

  async function renameApp(id: number, title: string) {
    // Uses a stub of its own, apart from the one of the selected app, because the rail can rename
    // an app that isn't open. A failure ends in a toast and doesn't reject, so the caller needn't
    // await it.
    const renamed = overseer.getBrimlo(id);
    try {
      await renamed.setTitle(title);
    } catch {
      addToast({ title: "Failed to rename app", variant: "error" });
    } finally {
      renamed[Symbol.dispose]();
    }
  }

  const activity = useAgentActions(overseer);
  const hooked = useHookedApps(overseer, activity.records);
  const waiting = waitingActions(activity.records).length;
  const [activityOpen, setActivityOpen] = useState(false);

  // An open pane whose stub isn't there yet counts as closed, so the chat keeps the full width
  // until then.
  const withPane = paneOpen && app && selected;
  const narrow = useIsNarrow();
  // Pane and chat aren't shown side by side in this case: the pane takes the whole width and the
  // chat is hidden.
  const alone = sizes.maximized || narrow;
  useOwnPanelWidth(Boolean(withPane) && !sizes.maximized, CHAT_AND_APP_WIDTH);
  return (
    <div className="flex h-full flex-col">
      <WorkspaceHeader
        metadata={metadata}
        overseer={overseer}
        connectionLost={connectionLost}
        waiting={waiting}
        app={app}
        outputId={selected?.output?.id}
        isFolderSite={apps.some(({ output }) => output?.id === "site")}
        onOpenActivity={() => setActivityOpen(true)}
        onRename={onRename}
      />
      {activityOpen && <ActivityPanel overseer={overseer} activity={activity} onClose={() => setActivityOpen(false)} />}
      {narrow && choice.ready && selected && (
        <SegmentedControl
          label="What is shown"
          className="mx-3 mb-2 flex-none self-center"
          value={withPane ? "app" : "chat"}
          options={[
            { value: "chat", label: "Chat" },
            { value: "app", label: selected.output?.noun ?? "App" },
          ]}
          onChange={(shown) => (shown === "app" ? choice.selectApp(selected.id) : choice.closePane())}
        />
      )}
      <div
        ref={sizes.container}
        className="relative flex min-h-0 flex-1"
        style={{ "--chat-width": `${sizes.chatWidth}px` } as CSSProperties}
      >
        {withPane && alone && chats.agentActive && (
          <Progress label="Velmo is working" tone="live" className="absolute inset-x-3 top-0 z-10 h-0.5!" />
        )}
        <div
          className={`min-w-0 ${withPane ? "w-(--chat-width) flex-none" : "flex-1"}`}
          // Hidden instead of unmounted, so that the draft isn't lost.
          hidden={Boolean(withPane && alone)}
        >
          <ConversationPanel
            workspaceId={metadata.id}
            overseer={overseer}
            selectedChatId={chatId}
            place={choice.chatPlace}
            focusSequence={choice.focusSequence}
            actions={activity.records}
            logs={logs}
            apps={apps}
            onReport={setChats}
            onChatCode={showChatCode}
            onNavigateToChat={choice.goToChat}
            onOpenBrimlo={choice.selectApp}
            onStreamingCode={(code) => preview.follow(code, previewTarget.current)}
            onBrimloPreviewStale={() => setDocumentRevision((revision) => revision + 1)}
            onAppsWorkedOn={() => {
              // Clears errors of the old code. Errors that remain will be logged again.
              logs.clear();
              setTurns((count) => count + 1);
            }}
            askAgent={askAgent}
            onVerifyAppRequested={(id, requestId, appId) => {
              // A check requested by a chat in the background doesn't change what the person sees,
              // but the test below runs all the same.
              if (id === chatId) choice.showForCheck(appId);
              void checkApp(overseer, { chatId: id, requestId, appId });
            }}
            findProblem={async (id) => {
              // The apps are tested in parallel. A test that fails to run gives null, so it
              // doesn't hide the problems of the others.
              const problems = await Promise.all(apps.map((each) => findProblem(overseer, each, id)));
              // Follows the order of the apps, not the order in which the tests finish: null, "B",
              // "C" gives "B".
              return problems.find(Boolean) ?? null;
            }}
          />
        </div>
        {withPane && (
          <>
            {!alone && (
              <PanelResizeHandle
                label="Resize chat and preview"
                className="[&:not(:hover,:focus-visible,[data-dragging])]:bg-transparent"
                {...sizes.handle}
              />
            )}
            <AppPane
              workspaceId={metadata.id}
              owner={metadata.owner?.name ?? null}
              overseer={overseer}
              app={app}
              selected={selected}
              choice={choice}
              code={code}
              chats={chats}
              reloadTrigger={reloads + (selected.codeVersion ?? 0)}
              documentRevision={documentRevision}
              turns={turns}
              maximized={sizes.maximized}
              onMaximize={narrow ? null : sizes.toggleMaximized}
              onConnectionsChange={reload}
              onConsoleLog={onAppLog}
              onAskAgent={(wish) => askAgent.current(wish)}
            />
          </>
        )}
        {choice.ready && apps.length > 0 && !withPane && !(narrow && selected) && (
          <OutputsRail
            apps={apps}
            agentEditingId={chats.activeFile?.workpieceId ?? null}
            hookedBrimloIds={hooked}
            expanded={railExpanded === "true"}
            onExpandedChange={(expanded) => setRailExpanded(expanded ? "true" : "false")}
            onSelect={choice.selectApp}
            onRename={(id, title) => void renameApp(id, title)}
          />
        )}
      </div>
    </div>
  );
}
