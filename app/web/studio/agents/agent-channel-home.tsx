/*
 * Lays out the start page of a channel for both signed-in people and visitors. It keeps no state:
 * the caller supplies the message box, the agents and the callbacks, and decides through `notice`
 * whether cards appear at all. A click on a card only reports the agent to the caller, and the
 * highlight changes when a new `boundAgent` comes back.
 */
import type { ReactNode } from "react";
import type { Agent } from "../../../../server-api/index.ts";
import { useSiteName } from "../../foundation/server-config.tsx";
import { agentGradient, Button } from "../../ui/index.ts";

/**
 * Only the three content slots are required. A caller without agents can leave out the list, the
 * bound agent and both callbacks.
 */
type Props = {
  /**
   * Shown as given, between the line about the bound agent and the list. Its state and its sending
   * belong to the caller.
   */
  composer: ReactNode;
  /** Replaces the cards below the heading "Your agents". Null if there are agents. */
  notice: ReactNode;
  /**
   * Rendered only while `notice` is falsy. If both are passed, the notice wins.
   */
  agents?: readonly Agent[];
  /** The agent that the channel will run as. */
  boundAgent?: Agent;
  /**
   * Also called for the card that is already bound, so the caller decides whether a second click
   * clears the choice.
   */
  onPick?: (agent: Agent) => void;
  /**
   * Called by the "Clear" button, which exists only while `boundAgent` is set.
   */
  onUnbind?: () => void;
  /** Content next to the heading "Your agents". */
  action: ReactNode;
};

/**
 * Shared by the signed-in page, for an empty list, and the visitors' page, which has no list to
 * show.
 */
export const NO_AGENTS =
  "No agents yet. An agent is a named assistant you can hand work to — make one to start a channel with it.";

/** Start page of a channel: message box, and the agent that the channel runs as. */
export function AgentChannelHome({ composer, notice, agents = [], boundAgent: bound, onPick, onUnbind, action }: Props) {
  const siteName = useSiteName();
  return (
    <div className="mx-auto flex min-h-full w-[min(760px,100%-48px)] flex-col justify-center gap-8 py-8">
      <header className="text-center">
        <p className="font-medium text-ink-soft">{siteName}</p>
        <h1 className="mt-1 font-serif text-display font-normal tracking-[-0.025em]">Start a new channel</h1>
      </header>
      <div>
        {bound && (
          <p className="flex min-h-8 items-center gap-2 px-1.5 pb-1 text-ink-soft">
            <span className="size-2 flex-none rounded-full" style={{ background: agentGradient(bound.id).to }} />
            <span className="truncate">
              This channel runs as <b className="font-semibold text-ink">{bound.name}</b>
            </span>
            <Button variant="quiet" size="small" onClick={onUnbind}>
              Clear
            </Button>
          </p>
        )}
        {composer}
      </div>
      <section aria-labelledby="your-agents">
        <div className="flex min-h-8 items-center justify-between pb-2">
          <h2 id="your-agents" className="font-medium">
            Your agents
          </h2>
          <span className="-mr-2.5">{action}</span>
        </div>
        {notice ? (
          <div className="text-ink-soft">{notice}</div>
        ) : (
          <ul className="grid gap-3 sm:grid-cols-3">
            {agents.map((agent) => (
              <li key={agent.id} className="flex">
                <AgentCard agent={agent} isBound={agent.id === bound?.id} onPick={() => onPick?.(agent)} />
              </li>
            ))}
          </ul>
        )}
      </section>
    </div>
  );
}

/**
 * `aria-pressed` tells assistive technology which card is bound and also drives the accent border,
 * so the two can't disagree.
 */
function AgentCard({ agent, isBound, onPick }: { agent: Agent; isBound: boolean; onPick: () => void }) {
  // Derived from the ID, as is the dot beside "This channel runs as", which uses the end color
  // `to`. Renaming an agent therefore leaves its colors alone.
  const { from, to } = agentGradient(agent.id);
  return (
    <button
      type="button"
      aria-pressed={isBound}
      onClick={onPick}
      className="min-w-0 flex-1 overflow-hidden rounded-card border border-line bg-surface text-left hover:border-line-strong aria-pressed:border-accent"
    >
      <span className="block h-9" style={{ background: `linear-gradient(140deg, ${from}, ${to})` }} />
      <span className="block px-3 py-2.5">
        <span className="block truncate font-medium" dir="auto">
          {agent.name}
        </span>
        {agent.description && <span className="line-clamp-3 text-small text-ink-soft">{agent.description}</span>}
      </span>
    </button>
  );
}
