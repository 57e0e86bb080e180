/*
 * Shows one app's page and connects React to an `AppHost`, which does the loading, the sessions
 * and the decisions about reloads. Props flow to the host through effects: stubs and chats as
 * values, and the counters as signals whose change triggers one call. The host answers with a view
 * that `useSyncExternalStore` reads, and the component renders a placeholder, an error or the
 * sandboxed frame from it. The host lives as long as the component, and unmounting disposes of it.
 */
import type { RpcStub } from "capnweb";
import { useEffect, useLayoutEffect, useState, useSyncExternalStore } from "react";
import type { Brimlo } from "../../../../server-api/index.ts";
import { askToConfirm } from "../../foundation/dialogs.tsx";
import { BRIMLO_FRAME_URL } from "../../foundation/frames/frame-documents.ts";
import { AppWindow, addToast, Button, EmptyState, keyLabel, Notice, Spinner, TriangleAlert } from "../../ui/index.ts";
import { APP_SANDBOX, type AppEvents, AppHost, type Remedy } from "./app-host.ts";
import { guardFocus } from "./focus-guard.ts";

type Props = AppEvents & {
  brimlo: RpcStub<Brimlo>;
  /** The chat whose version of the app is shown. Null for the accepted version. */
  chatId?: number | null;
  /** The chat that is open, even if it doesn't change the app. */
  openChatId?: number | null;
  /** A new number loads the app's latest page. */
  reloadTrigger?: number;
  /** A new number means that the app's data was changed on the server. */
  documentRevision?: number;
  /** A new number means that an agent has finished its work on the app. */
  turns?: number;
  isVisible?: boolean;
  /** Sends a request to the agent of the open chat. Undefined if no agent can take it now. */
  onAskAgent?: (wish: string) => void;
};

/**
 * `label` is the button's text and `wish` is the start of the request sent to the agent, followed
 * by the error message.
 */
const REMEDIES: Record<Remedy, { label: string; wish: string }> = {
  combine: {
    label: "Combine both",
    wish: "Combine both edits, so that nothing of either is lost, and check that the app works.",
  },
  repair: { label: "Have it repaired", wish: "Repair the app." },
};

async function loadNew(host: AppHost) {
  const question = {
    title: "Load the new version?",
    message: "What you have written or chosen in the app and not saved yet will be lost. You can copy it first.",
    confirmLabel: "Load it",
  };
  // The question is asked only if input would be lost, and declining leaves the running page as it
  // is. `renew` itself doesn't ask, so the check has to come first.
  if (!host.wouldLose || (await askToConfirm(question))) host.renew();
}

/** The browser's own print menu prints only the first page of a frame. */
const tellOfPrinting = () =>
  addToast({
    title: "Printing from the browser’s menu ends after one page",
    description: `To print all of it, press ${keyLabel("Mod+P")}.`,
    variant: "info",
  });

/** Runs an app of a workspace. Use a `key` per app. */
export function AppFrame(props: Props) {
  // The counters default to 0, which the effects below treat as "no signal yet".
  const { brimlo, chatId = null, reloadTrigger = 0, documentRevision = 0, turns = 0, isVisible = true } = props;
  const { onConsoleLog, onIframeEscape: onEscape, onVersion, onWritten, savesAll, onLeft } = props;
  // The initializer function creates a single host, kept across renders. That is why another app
  // needs another `key`: this host would carry over the previous app's page and state.
  const [host] = useState(() => new AppHost(guardFocus));
  // Has no dependency list, so it runs after each render. Layout effects run before the effects
  // below, so a host call made there already finds the current callbacks.
  useLayoutEffect(() => {
    host.told = { onConsoleLog, onIframeEscape: onEscape, onVersion, onWritten, savesAll, onLeft };
  });
  useEffect(() => {
    window.addEventListener("message", host.receive);
    return () => {
      window.removeEventListener("message", host.receive);
      // Makes the host ignore a load still under way. The session itself stays open for another 2
      // seconds, so that the page's last calls can get through.
      host.dispose();
    };
  }, [host]);
  // Forgets the last bundle found for the previous chat. Otherwise, moving from a chat with its
  // own version to the accepted one could look like a discarded version, which replaces the page
  // despite unsaved input.
  useEffect(() => host.changeChat(), [host, props.openChatId]);
  // A new stub for the same app also arrives here after a lost session. The host then reconnects
  // the page and looks for new code, without tearing the page down first.
  useEffect(() => host.use(brimlo, chatId), [host, brimlo, chatId]);
  useEffect(() => {
    if (reloadTrigger) host.reload();
  }, [host, reloadTrigger]);
  useEffect(() => {
    if (turns) host.showWork();
  }, [host, turns]);
  // Comes after `use`: at mount the host isn't visible yet, so the calls above only mark it as
  // stale, and this one starts a single load. Hiding the tab later doesn't stop a running page.
  useEffect(() => host.setVisible(isVisible), [host, isVisible]);
  useEffect(() => {
    // Connects the page to the server again without loading its code, unlike `reloadTrigger`.
    if (documentRevision) host.reconnect();
  }, [host, documentRevision]);

  // The host replaces its view object only when something changes, as this hook requires: a fresh
  // object per read would render endlessly.
  const view = useSyncExternalStore(host.subscribe, host.view);
  // Without a visible, running app, the print shortcut keeps its usual meaning.
  const isPrinted = isVisible && view.kind === "running";
  useEffect(() => {
    if (!isPrinted) return;
    const press = (event: KeyboardEvent) => {
      if (event.key !== "p" || !(event.ctrlKey || event.metaKey)) return;
      // Stops the browser's own print dialog. `print` instead asks the page for a copy of itself,
      // which arrives later as a message and is printed from there.
      event.preventDefault();
      host.print();
    };
    window.addEventListener("keydown", press);
    window.addEventListener("afterprint", tellOfPrinting);
    return () => {
      window.removeEventListener("keydown", press);
      window.removeEventListener("afterprint", tellOfPrinting);
    };
  }, [host, isPrinted]);
  switch (view.kind) {
    case "asleep":
      return <EmptyState icon={<AppWindow />} className="h-full" title="Switch to this tab to load the app UI" />;
    case "loading":
      return (
        <div className="grid h-full place-items-center">
          <Spinner label="Loading the app" />
        </div>
      );
    case "failed": {
      const { remedy, message } = view;
      // Defined only if the failure has a remedy and an agent can take the request. For "repair",
      // the main button then reads "Have it repaired" and "Try again" becomes the second button;
      // otherwise "Try again" is the main one.
      const ask = remedy && props.onAskAgent;
      return (
        <EmptyState
          className="h-full"
          icon={<TriangleAlert />}
          title="This app couldn't load"
          description={message}
          actionLabel={ask ? REMEDIES[remedy].label : "Try again"}
          onAction={() => (ask ? ask(`${REMEDIES[remedy].wish}\n\n${message}`) : host.renew())}
        >
          {ask && <Button onClick={() => host.renew()}>Try again</Button>}
        </EmptyState>
      );
    }
    case "empty":
      return (
        <EmptyState
          className="h-full"
          icon={<AppWindow />}
          title="No app UI yet"
          description="When the app builds one, it will appear here."
        />
      );
    case "running":
      // The frame's `key` is the view's frame number, so a new number replaces the document, while
      // changed notices leave it running. `setFrame` must stay the same function between renders:
      // React would call a new one with null and then the frame, which restarts the focus guard
      // and drops the port for key presses.
      return (
        <div className="flex h-full flex-col">
          {view.isOld && (
            <Notice
              className="m-2 flex-none"
              action={
                <Button size="small" onClick={() => void loadNew(host)}>
                  Load it
                </Button>
              }
            >
              {view.isOld === "code" ? "There is a new version of this app." : "Velmo changed what this app shows."}
            </Notice>
          )}
          {view.isSlow && (
            <Notice
              className="m-2 flex-none"
              action={
                <Button size="small" onClick={() => host.renew()}>
                  Try again
                </Button>
              }
            >
              This app takes longer than usual to start.
            </Notice>
          )}
          <iframe
            key={view.frame}
            ref={host.setFrame}
            onLoad={host.loaded}
            src={BRIMLO_FRAME_URL}
            title="App UI"
            sandbox={APP_SANDBOX}
            className="block min-h-0 w-full flex-1 border-0 print:fixed print:inset-0 print:z-2000 print:h-full print:bg-white"
          />
        </div>
      );
  }
}
