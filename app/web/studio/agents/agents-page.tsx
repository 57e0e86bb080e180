/*
 * Chooses between a waiting screen, a hint and the embedded coworkers service. The server
 * configuration has to arrive first, then the service's URL and the desktop application are
 * checked. Only if both are present does the frame load, at the page of the agent named in the
 * URL.
 */
import { Link, useSearch } from "@tanstack/react-router";
import { isDesktop } from "../../foundation/desktop.ts";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { useServerConfig, useServerConfigFailed } from "../../foundation/server-config.tsx";
import { Bot, Button, EmptyState } from "../../ui/index.ts";
import { coworkersPage, useCoworkersUrl } from "./coworkers.ts";
import { CoworkersFrame, CoworkersWaiting } from "./coworkers-frame.tsx";

/** Page of the route `/agents`: the coworkers service in the whole window, without the studio's sidebar. */
export function AgentsPage() {
  useDocumentTitle("Agents");
  const { agent } = useSearch({ from: "/agents" });
  const config = useServerConfig();
  const failed = useServerConfigFailed();
  const coworkers = useCoworkersUrl();
  // Must come before the next check: the coworkers URL is also null while the configuration is
  // missing, and the page would claim that coworkers aren't turned on.
  if (!config) return <CoworkersWaiting failed={failed} />;
  if (!coworkers || !isDesktop()) {
    const title = coworkers ? "Open Velmo coworkers in the desktop app." : "Coworkers aren't turned on for your account yet.";
    return (
      <EmptyState page icon={<Bot />} title={title}>
        <Button variant="primary" asChild>
          <Link to="/agent">Start a channel</Link>
        </Button>
      </EmptyState>
    );
  }
  // Without `agent` in the URL, the frame opens the service's start page. The hint lies over the
  // frame, and `pointer-events-none` lets clicks through to it.
  return (
    <div className="relative h-full">
      <CoworkersFrame title="Velmo coworkers" src={coworkersPage(coworkers, agent)} />
      <p className="pointer-events-none absolute inset-x-0 bottom-2 text-center text-small text-ink-faint scheme-light">
        Sign in on the Home tab first if coworkers do not load.
      </p>
    </div>
  );
}
