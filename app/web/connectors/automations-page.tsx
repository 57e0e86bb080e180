/*
 * Lets the person pick a kind of automation and takes them to the start page with the beginning of
 * a request already written. Nothing is scheduled here: the choice only selects a text, which
 * travels in the `prompt` search parameter. If the list of gatekeeper apps lacks the scheduler, an
 * attempt to add it comes before the navigation. A failed attempt is logged and doesn't hold the
 * person back.
 */
import { Link, Navigate, useNavigate } from "@tanstack/react-router";
import { type ReactNode, useState } from "react";
import { isDesktop } from "../foundation/desktop.ts";
import { useDocumentTitle } from "../foundation/document-title.ts";
import { invalidateGatekeeperApps, useGatekeeperApps } from "../foundation/frames/gatekeeper-apps.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useMaybeAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { AUTOMATION_PROMPT_PREFIX } from "../studio/home/task-place.ts";
import { PageHead } from "../studio/page-head.tsx";
import { Button, Check, Pill } from "../ui/index.ts";
import { ConditionArt, ConditionBrief, ScheduleArt, ScheduleBrief, TriggerArt, TriggerBrief } from "./automation-art.tsx";

/**
 * Used as the id that is looked up and provisioned, and also as the `appId` in the link to the
 * scheduled tasks.
 */
const SCHEDULER = "scheduler";

/**
 * `begin` is appended to the common prefix and ends with a space, so that the person can type on
 * directly.
 */
type Kind = { id: string; title: string; body: string; begin: string; isBeta?: boolean; art: ReactNode; brief: ReactNode };
/**
 * Made once at module level, so the objects keep their identity and `kind === chosen` can compare
 * them by reference.
 */
const KINDS: readonly Kind[] = [
  {
    id: "schedule",
    title: "Schedule",
    body: "Automate recurring work by choosing when and how often Velmo should run.",
    begin: "every Monday at 9 AM, ",
    art: <ScheduleArt />,
    brief: <ScheduleBrief />,
  },
  {
    id: "trigger",
    title: "Trigger",
    body: "Choose an event and define what Velmo should do when it happens.",
    begin: "whenever a new issue is opened in my GitHub repository, ",
    art: <TriggerArt />,
    brief: <TriggerBrief />,
  },
  {
    id: "advanced",
    title: "Advanced automation",
    body: "Describe when Velmo should act and what it should do in your own words.",
    begin: "watch for ",
    isBeta: true,
    art: <ConditionArt />,
    brief: <ConditionBrief />,
  },
];

/** The page of `/automations`, where recurring tasks are created. Desktop application only. */
export function AutomationsPage() {
  // `replace` keeps `/automations` out of the history, otherwise Back would return here and
  // redirect again. The hooks are in `Automations`, so none of them run outside the desktop
  // application.
  return isDesktop() ? <Automations /> : <Navigate to="/" replace />;
}

function Automations() {
  useDocumentTitle("Automations");
  // May be undefined. `start` then skips the scheduler and goes straight to the prompt.
  const api = useMaybeAuthenticatedApi()?.authenticatedApi;
  // Decides both whether the link to the tasks is shown and whether `start` tries to add the
  // scheduler.
  const hasScheduler = useGatekeeperApps().some(({ id }) => id === SCHEDULER);
  const navigate = useNavigate();
  const [chosen, setChosen] = useState(KINDS[0]!);
  const [busy, setBusy] = useState(false);

  async function start() {
    // Disables the button for the whole wait, so that a second click can't add the scheduler
    // twice.
    setBusy(true);
    if (api && !hasScheduler) await addScheduler(api);
    // With "Schedule" chosen, the prompt is the prefix followed by "every Monday at 9 AM, ".
    await navigate({ to: "/", search: { prompt: AUTOMATION_PROMPT_PREFIX + chosen.begin } });
  }
  // Each card contains both pictures, and the width of the container picks one. From 760px on,
  // `art` stands above the text; below that, `brief` stands beside it and a check mark shows the
  // choice as well.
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
        <div className="m-auto grid w-full max-w-250 justify-items-center gap-5 pt-8 @min-[760px]:gap-8">
          <header className="text-center">
            <h2 className="text-title">Create your first automation</h2>
            <p className="mt-1 max-w-130 text-balance text-ink-soft">
              Use schedules for recurring work, triggers for specific events, or describe when Velmo should act in your own words.
            </p>
          </header>
          <div className="grid w-full gap-2 @min-[760px]:gap-4 @min-[760px]:grid-cols-3">
            {KINDS.map((kind) => (
              <button
                key={kind.id}
                type="button"
                aria-pressed={kind === chosen}
                className="group ui-card flex min-h-26 overflow-hidden text-left hover:border-line-strong aria-pressed:border-accent aria-pressed:ring-1 aria-pressed:ring-accent @min-[760px]:flex-col"
                onClick={() => setChosen(kind)}
              >
                <span
                  aria-hidden="true"
                  className="hidden h-[322px] w-full content-center justify-items-center gap-2 bg-sunken px-5 @min-[760px]:grid"
                >
                  {kind.art}
                </span>
                <span aria-hidden="true" className="grid flex-none place-items-center bg-sunken px-4 @min-[760px]:hidden">
                  {kind.brief}
                </span>
                <span className="my-auto block flex-1 px-5 py-4 @min-[760px]:my-0 @min-[760px]:px-4">
                  <span className="flex items-center gap-2 font-medium">
                    {kind.title} {kind.isBeta && <Pill tone="outline">Beta</Pill>}
                  </span>
                  <span className="mt-1 block text-ink-soft">{kind.body}</span>
                </span>
                <Check className="invisible m-auto mr-5 flex-none group-aria-pressed:visible @min-[760px]:hidden" />
              </button>
            ))}
          </div>
          <div className="sticky bottom-0 w-full bg-ground pb-8 text-center">
            <Button variant="primary" disabled={busy} onClick={() => void start()}>
              {busy ? "Getting ready…" : "Get started"}
            </Button>
          </div>
        </div>
      </div>
    </div>
  );
}

/** Adds the scheduler's account. If that fails, the person can still write the request, and the agent reports the missing connection. */
async function addScheduler(api: AccountStub) {
  // Catches every failure itself, so `start` can await it without error handling and still
  // navigate.
  try {
    const addable = await api.listAddableGatekeepers();
    // A scheduler that isn't on offer is no error: the function ends without provisioning or
    // invalidating anything.
    if (!addable.some(({ id }) => id === SCHEDULER)) return;
    await api.provisionAmbientAccount(SCHEDULER);
    // Has to follow the provisioning, since a list fetched earlier wouldn't contain the new app
    // yet.
    invalidateGatekeeperApps(api);
  } catch (error) {
    console.error("Failed to add the scheduler:", error);
  }
}
