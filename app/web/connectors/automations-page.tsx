import { Link, Navigate, useNavigate } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { invalidateGatekeeperApps, useGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { AUTOMATION_PROMPT_PREFIX } from "../studio/home/task-place.ts";
import { PageHead } from "../studio/page-head.tsx";
import { Button, Pill } from "../ui/index.ts";
import { ConditionArt, ScheduleArt, TriggerArt } from "./automation-art.tsx";

const SCHEDULER = "scheduler";

type Kind = { id: string; title: string; body: string; begin: string; isBeta?: boolean; art: ReactNode };
const KINDS: readonly Kind[] = [
  {
    id: "schedule",
    title: "Schedule",
    body: "Automate recurring work by choosing when and how often Velmo should run.",
    begin: "every Monday at 9 AM, ",
    art: <ScheduleArt />,
  },
  {
    id: "trigger",
    title: "Trigger",
    body: "Choose an event and define what Velmo should do when it happens.",
    begin: "whenever a new issue is opened in my GitHub repository, ",
    art: <TriggerArt />,
  },
  {
    id: "advanced",
    title: "Advanced automation",
    body: "Describe when Velmo should act and what it should do in your own words.",
    begin: "watch for ",
    isBeta: true,
    art: <ConditionArt />,
  },
];

/** The page of `/automations`, where recurring work begins. It belongs to the desktop studio. */
export function AutomationsPage() {
  return isDesktop() ? <Automations /> : <Navigate to="/" replace />;
}

function Automations() {
  useDocumentTitle("Automations");
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  const hasScheduler = useGatekeeperApps().some(({ id }) => id === SCHEDULER);
  const navigate = useNavigate();
  const [chosen, setChosen] = useState(KINDS[0]!);
  const [busy, setBusy] = useState(false);

  async function start() {
    setBusy(true);
    if (api && !hasScheduler) await addScheduler(api);
    await navigate({ to: "/", search: { prompt: AUTOMATION_PROMPT_PREFIX + chosen.begin } });
  }
  return (
    <div className="flex h-full flex-col">
      <PageHead title="Automations">
        {hasScheduler && (
          <Button asChild variant="quiet">
            <Link to="/gatekeepers/$appId" params={{ appId: SCHEDULER }}>
              View scheduled tasks
            </Link>
          </Button>
        )}
      </PageHead>
      <div className="@container flex min-h-0 flex-1 flex-col overflow-auto px-6">
        <div className="m-auto grid w-full max-w-250 justify-items-center gap-8 py-8">
          <header className="text-center">
            <h2 className="text-title">Create your first automation</h2>
            <p className="mt-1 max-w-130 text-balance text-ink-soft">
              Use schedules for recurring work, triggers for specific events, or describe when Velmo should act in your own words.
            </p>
          </header>
          <div className="grid w-full gap-4 @min-[760px]:grid-cols-3">
            {KINDS.map((kind) => (
              <button
                key={kind.id}
                type="button"
                aria-pressed={kind === chosen}
                className="ui-card flex flex-col overflow-hidden text-left hover:border-line-strong aria-pressed:border-ink"
                onClick={() => setChosen(kind)}
              >
                <span
                  aria-hidden="true"
                  className="grid h-[322px] w-full content-center justify-items-center gap-2 bg-sunken px-5 @max-[760px]:h-auto @max-[760px]:py-6"
                >
                  {kind.art}
                </span>
                <span className="block p-4">
                  <span className="flex items-center gap-2 font-medium">
                    {kind.title} {kind.isBeta && <Pill tone="outline">Beta</Pill>}
                  </span>
                  <span className="mt-1 block text-ink-soft">{kind.body}</span>
                </span>
              </button>
            ))}
          </div>
          <Button variant="primary" disabled={busy} onClick={() => void start()}>
            {busy ? "Getting ready…" : "Get started"}
          </Button>
        </div>
      </div>
    </div>
  );
}

/** Without it the person still gets to say what they want, and the agent says what is missing. */
async function addScheduler(api: AccountStub) {
  try {
    const addable = await api.listAddableGatekeepers();
    if (!addable.some(({ id }) => id === SCHEDULER)) return;
    await api.provisionAmbientAccount(SCHEDULER);
    invalidateGatekeeperApps(api);
  } catch (error) {
    console.error("Failed to add the scheduler:", error);
  }
}
