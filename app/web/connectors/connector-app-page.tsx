/*
 * Loads the app of a connected service and runs it in a sandboxed iframe, with an `AppSession`
 * handling the messages between app and studio. The page component counts the starts and puts the
 * count into the key of `LoadedApp`, so a restart or another app discards the loaded page, the
 * session and any error together. `LoadedApp` waits for the page, then `GatekeeperAppFrame`
 * creates one session for it and feeds it window messages and theme changes. When the session
 * reports that it has closed, a message with a restart button replaces the frame.
 */
import { Link, useNavigate, useParams } from "@tanstack/react-router";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { GATEKEEPER_FRAME_URL } from "../foundation/frames/frame-documents.ts";
import { useGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import { useTheme } from "../foundation/look/theme-provider.tsx";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { holdOpened } from "../foundation/subscriptions.ts";
import { PageBody, PageHead } from "../studio/page-head.tsx";
import { Button, EmptyState, Minimize2, Plug } from "../ui/index.ts";
import { type AppPage, AppSession, type Presented } from "./app-session.ts";

/** The page of `/gatekeepers/$appId`: the app of a connected service. */
export function GatekeeperAppPage() {
  const { appId } = useParams({ from: "/gatekeepers/$appId" });
  // Falls back to "App" as long as the list has no entry with this id.
  const title = useGatekeeperApps().find(({ id }) => id === appId)?.title ?? "App";
  useDocumentTitle(title);
  const [starts, setStarts] = useState(0);
  return (
    <div className="flex h-full flex-col">
      <PageHead title={title} />
      <LoadedApp key={`${appId} ${starts}`} appId={appId} onRestart={() => setStarts(starts + 1)} />
    </div>
  );
}

function LoadedApp({ appId, onRestart }: { appId: string; onRestart: () => void }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  // Without `page`, `missing` or `failure`, the app is still loading. `number` goes up with each
  // page received and is the key of the frame: if `api` changes and a second page arrives, it goes
  // from 1 to 2, and the frame starts afresh.
  const [shown, setShown] = useState<{ page?: AppPage; number: number; missing?: true; failure?: string }>({ number: 0 });
  // The return value of `holdOpened` becomes the effect's cleanup, so it runs on unmount and
  // before another load. An empty answer means that the account doesn't have this app, which is
  // kept apart from a failed call.
  useEffect(
    () =>
      holdOpened(
        api.getGatekeeperApp(appId),
        (page) => setShown(({ number }) => (page ? { page, number: number + 1 } : { number, missing: true })),
        (error) => {
          console.error("Failed to load gatekeeper app:", error);
          setShown(({ number }) => ({ number, failure: String(error) }));
        },
      ),
    [api, appId],
  );
  const { page, number, missing, failure } = shown;
  if (page) return <GatekeeperAppFrame key={number} appId={appId} api={api} page={page} onRestart={onRestart} />;
  if (!missing && !failure) {
    return (
      <p role="status" className="m-auto p-6 text-small text-ink-soft">
        Loading…
      </p>
    );
  }
  // Trying again is offered only after a failure. For a missing app, the link to all connectors
  // becomes the primary button instead.
  return (
    <PageBody role="status">
      <EmptyState
        gone={missing}
        icon={<Plug />}
        title={missing ? "This app isn’t available on your account." : "This app couldn’t be loaded."}
        description={failure}
        actionLabel="Try again"
        onAction={missing ? undefined : onRestart}
      >
        <Button variant={missing ? "primary" : "secondary"} asChild>
          <Link to="/gatekeepers">All connectors</Link>
        </Button>
      </EmptyState>
    </PageBody>
  );
}

/** The app's sandboxed iframe. Use a `key` per page. */
function GatekeeperAppFrame({
  appId,
  api,
  page,
  onRestart,
}: {
  appId: string;
  api: AccountStub;
  page: AppPage;
  onRestart: () => void;
}) {
  const navigate = useNavigate();
  const { resolvedThemeMode } = useTheme();
  const frame = useRef<HTMLIFrameElement>(null);
  const [full, setFull] = useState(false);
  const [closed, setClosed] = useState(false);
  // The session is created once, so its callbacks would keep seeing the theme of the first render.
  // They read this ref instead, which each render updates. `createTitles` is called on each render
  // too, but the ref keeps the first result and with it the cache.
  const now = useRef({ resolvedThemeMode, titles: createTitles(api) });
  now.current.resolvedThemeMode = resolvedThemeMode;

  // The initializer runs once per mount and uses the `page` of that moment. A later `page` prop
  // would be ignored, hence the need for a `key`.
  const [session] = useState(
    () =>
      new AppSession(page, {
        appId,
        openWorkspace: ({ workspaceId: id, brimloId: w }) =>
          void navigate({ to: "/workspace/$id", params: { id }, search: { w } }),
        openPrompt: (prompt) => void navigate({ to: "/", search: { prompt } }),
        titlesOf: (ids) => now.current.titles(ids),
        themeMode: () => now.current.resolvedThemeMode,
        present(next): Presented {
          // `flushSync` applies the new layout before the second measurement; otherwise both would
          // give the old size. A frame of 800 × 600 that goes fullscreen in a window of 1280 × 900
          // yields a `rect` of 800 × 600 and `willResize` true. On the way back `rect` is null.
          const before = frame.current?.getBoundingClientRect();
          flushSync(() => setFull(next));
          const after = frame.current?.getBoundingClientRect();
          if (!before || !after) return { rect: null, willResize: false };
          const { left, top, width, height } = before;
          return {
            rect: next ? { left, top, width, height } : null,
            willResize: width !== after.width || height !== after.height,
          };
        },
        closed: () => setClosed(true),
      }),
  );
  // A layout effect, so that the listener exists before the frame's first message.
  useLayoutEffect(() => {
    // The window receives messages from other senders too, so the session also gets the frame's
    // current window to tell them apart.
    const receive = (event: MessageEvent) => session.receive(event, frame.current?.contentWindow);
    window.addEventListener("message", receive);
    return () => {
      window.removeEventListener("message", receive);
      // Delayed, since the frame is removed with this component: closing at once would try to resize it.
      queueMicrotask(() => session.close());
    };
  }, [session]);
  // Also runs after mounting, not just on a change. `void` drops the result, since an effect may
  // return nothing but a cleanup.
  useEffect(() => void session.updateTheme(resolvedThemeMode), [session, resolvedThemeMode]);

  // Has to stay below the hooks, which must run in the same order on each render.
  if (closed) {
    return (
      <PageBody role="alert">
        <EmptyState icon={<Plug />} title="This app stopped working." actionLabel="Open it again" onAction={onRestart} />
      </PageBody>
    );
  }
  // Fullscreen changes only the classes of the wrapper. The iframe must keep its place in the
  // tree, because a remounted iframe would load again and lose the app's state.
  return (
    // Fullscreen covers the page, but stays below dialogs and toasts.
    <div className={full ? "fixed inset-0 z-900 bg-ground" : "min-h-0 flex-1"}>
      <iframe
        ref={frame}
        src={GATEKEEPER_FRAME_URL}
        title="Gatekeeper app"
        // No `allow-modals`: endless dialogs of the app would block the studio.
        sandbox="allow-scripts"
        allow="clipboard-write"
        className="block size-full border-0 bg-transparent"
        style={{ colorScheme: resolvedThemeMode }}
      />
      {full && (
        <Button size="small" className="absolute right-4 bottom-4 bg-raised shadow-float" onClick={() => session.endPresenting()}>
          <Minimize2 /> Exit full window
        </Button>
      )}
    </div>
  );
}

const TITLES_LAST = 10_000;
/** Resolves workspace titles. Caches the list of workspaces for ten seconds. */
function createTitles(api: AccountStub) {
  // Holds the promise, not the finished map, so calls made while the list is loading share one
  // request.
  let known: { at: number; titles: Promise<Map<unknown, string>> } | null = null;
  return async (ids: readonly unknown[]): Promise<(string | null)[]> => {
    // The age counts from the request, not from the answer: after 9,999 ms the list is reused,
    // after 10,000 ms it is fetched again.
    if (!known || Date.now() - known.at >= TITLES_LAST) {
      const asked = {
        at: Date.now(),
        titles: api.listBrimlos().then((list) => new Map<unknown, string>(list.map(({ id, title }) => [id, title]))),
      };
      known = asked;
      asked.titles.catch(() => {
        // Forgets a failed request, so that the next call asks again. The comparison keeps a late
        // failure from clearing a newer request. The waiting callers still get the rejection.
        if (known === asked) known = null;
      });
    }
    const titles = await known.titles;
    // The result has the order and length of `ids`, with null for an unknown id.
    return ids.map((id) => titles.get(id) ?? null);
  };
}
