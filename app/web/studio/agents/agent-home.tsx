/*
 * Connects the start page of a channel to the account: it loads the agents, keeps the selected one
 * in the new-task draft and adds agents through a dialog. The selection is stored as an ID and
 * looked up in the loaded list on each render. Both the page and the composer work with the result
 * of that lookup. What a click on a card does depends on whether the deployment has a coworkers
 * service.
 */
import { useNavigate } from "@tanstack/react-router";
import { useState } from "react";
import type { Agent } from "../../../../server-api/index.ts";
import { isDesktop } from "../../foundation/desktop.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { addToast, Button, Plus, TextButton } from "../../ui/index.ts";
import { StudioKindComposer } from "../home/kind-composer.tsx";
import { useChoices, useNewTaskDraft } from "../home/new-task-draft.ts";
import { useHomeSeed } from "../home/studio-home.tsx";
import { StudioTopBar } from "../top-bar.tsx";
import { AgentChannelHome, NO_AGENTS } from "./agent-channel-home.tsx";
import { coworkersPage, useCoworkersUrl } from "./coworkers.ts";
import { NewAgentDialog } from "./new-agent-dialog.tsx";

const agentList = defineQuery((api: AccountStub): PromiseLike<Agent[]> => api.listAgents(), { what: "agents", freshFor: 0 });

/** Home page of the agents section for signed-in people. */
export function AgentHome({ prompt }: { prompt?: string }) {
  const { authenticatedApi: api } = useAuthenticatedApi();
  const seed = useHomeSeed(prompt);
  const { value: agents, failed, reload } = useQuery(agentList, api);
  // The selected agent is part of the draft and persisted with it.
  const task = useNewTaskDraft(api);
  const { agentId } = useChoices(task);
  // Without an argument this stores `undefined`, which clears the selection.
  const bind = (id?: string) => task.choose({ agentId: id });
  // Undefined while the list is loading, and also if the stored ID isn't in it. The composer then
  // gets `null` as its agent, not the stale ID.
  const bound = agents?.find(({ id }) => id === agentId);
  const [creating, setCreating] = useState(false);
  const coworkers = useCoworkersUrl();
  const navigate = useNavigate();

  function pick({ id }: Agent) {
    // Without the service a card works as a toggle: clicking "a1" binds it, and clicking it again
    // clears it.
    if (!coworkers) bind(id === agentId ? undefined : id);
    else if (isDesktop()) void navigate({ to: "/agent", search: { agent: id } });
    else window.open(coworkersPage(coworkers, id), "_blank", "noopener,noreferrer");
  }
  async function create(name: string) {
    try {
      const made = await api.createAgent({ name });
      // Puts the new agent first without another request. The filter drops an entry with the same
      // ID, so the list never holds it twice.
      agentList.update([], (known) => [made, ...known.filter(({ id }) => id !== made.id)]);
    } catch (error) {
      console.error("Failed to create agent:", error);
      addToast({ title: errorMessageOr(error, "Could not create the agent"), variant: "error" });
      // The dialog relies on the rejection to stay open. Swallowing the error here would look like
      // success.
      throw error;
    }
  }
  // A loaded list is tested before `failed`, so agents that are already there stay visible if a
  // later load fails. An empty list gives the `NO_AGENTS` text. A list of two gives `false`, which
  // makes `AgentChannelHome` show the cards.
  const notice = agents ? (
    !agents.length && NO_AGENTS
  ) : failed ? (
    <p>
      Your agents didn’t load. <TextButton onClick={reload}>Try again</TextButton>
    </p>
  ) : (
    <p role="status">Loading…</p>
  );
  return (
    <div className="flex h-full flex-col">
      {isDesktop() && <StudioTopBar />}
      <div className="min-h-0 flex-1 overflow-y-auto">
        <AgentChannelHome
          composer={<StudioKindComposer channel={{ agentId: bound?.id ?? null }} hasModelMenu={!isDesktop()} seed={seed} />}
          notice={notice}
          agents={agents}
          boundAgent={bound}
          onPick={pick}
          onUnbind={() => bind()}
          action={
            <Button variant="quiet" size="small" onClick={() => setCreating(true)}>
              <Plus />
              New agent
            </Button>
          }
        />
      </div>
      {creating && <NewAgentDialog create={create} onClose={() => setCreating(false)} />}
    </div>
  );
}
