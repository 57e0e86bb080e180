import { type AnyRouter, RouterProvider } from "@tanstack/react-router";
import { useEffect, useMemo, useSyncExternalStore } from "react";
import { CodeHighlightProvider } from "./chat/markdown/code-highlight.tsx";
import { applySiteFavicon } from "./foundation/look/site-logo.tsx";
import { applySiteAccentColor } from "./foundation/look/theme.ts";
import { ThemeProvider } from "./foundation/look/theme-provider.tsx";
import { defineQuery, useQuery } from "./foundation/query-cache.ts";
import { ServerBanner } from "./foundation/server-banner.tsx";
import { cacheBustUrl, ServerConfigContext } from "./foundation/server-config.tsx";
import { connection } from "./foundation/session/connection.ts";
import { RpcContext } from "./foundation/session/rpc-context.tsx";
import type { RootStub } from "./foundation/session/rpc-session.ts";
import { SessionAuthProvider } from "./foundation/session/session-context.tsx";
import { UiProvider } from "./ui/index.ts";

/** What every screen stands in, outermost first. A new provider for the whole studio joins here. */
export function AppRoot({ router }: { router: AnyRouter }) {
  const rpc = useSyncExternalStore(connection.subscribe, connection.get);
  const server = useDeployment(rpc.stub);
  return (
    <ThemeProvider>
      <RpcContext value={rpc}>
        <ServerConfigContext value={server}>
          <UiProvider>
            <div className="flex h-full flex-col">
              <ServerBanner />
              <div className="min-h-0 flex-1">
                <SessionAuthProvider>
                  <CodeHighlightProvider>
                    <RouterProvider router={router} />
                  </CodeHighlightProvider>
                </SessionAuthProvider>
              </div>
            </div>
          </UiProvider>
        </ServerConfigContext>
      </RpcContext>
    </ThemeProvider>
  );
}

const deployment = defineQuery(
  async (stub: RootStub) => {
    const { siteLogo, ...config } = await stub.getServerConfig();
    return { ...config, siteLogo: siteLogo && { ...siteLogo, url: cacheBustUrl(siteLogo.url) } };
  },
  { what: "how this site is set up", everybodys: true },
);

/** Asks each new session how the deployment is set up, and dresses the page accordingly. */
function useDeployment(stub: RootStub) {
  const { value: config = null, failed } = useQuery(deployment, stub);
  const accent = config?.accentColor ?? null;
  // Before the first answer the boot has already applied what is known.
  useEffect(() => applySiteAccentColor(accent), [accent]);
  useEffect(() => applySiteFavicon(config?.siteLogo?.url), [config]);
  return useMemo(() => ({ config, failed }), [config, failed]);
}
