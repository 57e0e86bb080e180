/*
 * Puts together the providers that the whole application runs in and renders the router inside
 * them. The connection store supplies the current RPC session; its stub loads the deployment's
 * settings, which are then handed down through context and applied to the page as accent colour
 * and favicon. A new session therefore flows through the same path again without remounting the
 * tree.
 */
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

/** The providers around every screen, outermost first. Add new application-wide providers here. */
export function AppRoot({ router }: { router: AnyRouter }) {
  // Subscribes to the connection outside React, so that replacing the session renders this
  // component again with the new stub.
  const rpc = useSyncExternalStore(connection.subscribe, connection.get);
  // The stub is passed as an argument because this component itself provides `RpcContext` and so
  // cannot read it from there.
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
    // Only the logo's URL is rewritten. Without a logo, `&&` passes the missing value through
    // instead of building an object around it.
    return { ...config, siteLogo: siteLogo && { ...siteLogo, url: cacheBustUrl(siteLogo.url) } };
  },
  { what: "how this site is set up", everybodys: true },
);

/** Loads the deployment's settings on each new session, and applies its accent colour and favicon. */
function useDeployment(stub: RootStub) {
  // `config` is null until a value exists, so readers of the context can tell unloaded settings
  // from loaded ones.
  const { value: config = null, failed } = useQuery(deployment, stub);
  const accent = config?.accentColor ?? null;
  // Until the first response, the colour stays that `main.tsx` applied from storage.
  useEffect(() => applySiteAccentColor(accent), [accent]);
  useEffect(() => applySiteFavicon(config?.siteLogo?.url), [config]);
  // Keeps the same object until `config` or `failed` changes. A new object on every render would
  // make all consumers of the context render again.
  return useMemo(() => ({ config, failed }), [config, failed]);
}
