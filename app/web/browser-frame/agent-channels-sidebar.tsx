/*
 * Draws a sidebar that presents workspaces as channels and searches them in two ways at once: by
 * name in the browser and by message through the chat search. Both searches share one text field,
 * and their results are merged into one list without duplicates. A message hit also changes its
 * row, which then shows the snippet and opens the chat concerned. Links to agents and outputs sit
 * below the list.
 */
import { Link, useNavigate, useRouterState } from "@tanstack/react-router";
import { useMemo } from "react";
import { shortRelativeTime } from "../../common/amounts.ts";
import { getDesktopBridge, isAgentSurfacePath } from "../foundation/desktop.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { useList } from "../foundation/use-list.ts";
import { useCoworkersUrl } from "../studio/agents/coworkers.ts";
import { useChatSearch } from "../studio/palette/chat-search.ts";
import { useSidebarWorkspaces, workspacesByName } from "../studio/workspaces.tsx";
import { Avatar, agentGradient, IconButton, LayoutGrid, Plus, Row, Sparkles, TextInput } from "../ui/index.ts";

/** Lists workspaces as channels, most recently active first. The search covers their names and messages. */
export function AgentChannelsSidebar() {
  const { authenticatedApi } = useAuthenticatedApi();
  const { favorites, recent, brimlosLoading } = useSidebarWorkspaces();
  // Spreading into a new array keeps the in-place `sort` away from the provider's own lists.
  // Larger `lastActive` values come first: 300 against 100 gives a negative result for the 300.
  const workspaces = useMemo(
    () => [...favorites, ...recent].sort((a, b) => Number(b.lastActive) - Number(a.lastActive)),
    [favorites, recent],
  );
  const { found: named, search, setSearch, narrowed } = useList(workspacesByName, workspaces);
  const { hits, searching, limit } = useChatSearch(authenticatedApi, workspaces, search);
  const path = useRouterState({ select: ({ location }) => location.pathname });
  const navigate = useNavigate();
  // Name matches keep their order and come first; workspaces found just by their messages follow.
  // With names matching A and B and hits in B and C, the result is A, B, C. `includes` compares by
  // identity, so both lists must hold the same objects; a workspace listed twice would also repeat
  // its React key.
  const channels = [...named, ...workspaces.filter((item) => hits.has(item.id) && !named.includes(item))];
  // Shown when no channel is left to draw. Loading is tested first, so an unfinished load isn't
  // announced as having no channels, and a running chat search comes before the final verdict that
  // nothing matches.
  const nothing = brimlosLoading
    ? "Loading…"
    : !narrowed
      ? "No channels yet. Start one above."
      : searching
        ? "Searching chats…"
        : "No channels or messages match that.";
  return (
    <nav aria-label="Agent channels" className="flex h-full w-65 flex-col bg-sunken">
      <div className="flex h-14 flex-none items-center justify-between pr-2.5 pl-4">
        <Link to="/" className="font-semibold text-inherit no-underline">
          Velmo
        </Link>
        <IconButton label="New channel" onClick={() => void navigate({ to: isAgentSurfacePath(path) ? "/agent" : "/" })}>
          <Plus />
        </IconButton>
      </div>
      <div className="px-3 pb-2">
        <TextInput
          type="search"
          placeholder="Search chats…"
          aria-label="Search channels and chat messages"
          value={search}
          onChange={(event) => setSearch(event.target.value)}
        />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto px-2">
        {channels.map(({ id, title, lastActive }) => {
          // A workspace matched by name can have a message hit as well. The snippet then takes the
          // place of the time, and the click passes the chat's id along; without a hit, the
          // workspace opens with no chat selected.
          const hit = hits.get(id);
          const { from, to } = agentGradient(id);
          return (
            <Row
              key={id}
              className="h-auto py-1.5"
              icon={<Avatar name={title || "Untitled"} size={28} background={`linear-gradient(140deg, ${from}, ${to})`} />}
              onClick={() => void navigate({ to: "/workspace/$id", params: { id }, search: hit ? { chat: hit.chatId } : {} })}
            >
              <span className="block truncate">{title || "Untitled workspace"}</span>
              <span className="block truncate text-small text-ink-soft">{hit?.snippet ?? shortRelativeTime(lastActive)}</span>
            </Row>
          );
        })}
        {!channels.length && (
          <p role="status" className="px-2.25 py-1.5 text-ink-faint">
            {nothing}
          </p>
        )}
        {limit && <p className="px-2.25 py-1.5 text-small text-ink-faint">{limit}</p>}
      </div>
      <AgentPlaces />
    </nav>
  );
}

function AgentPlaces() {
  const navigate = useNavigate();
  const coworkers = useCoworkersUrl();
  // Without a coworkers URL there is nothing to open, so Explore serves as the destination, even
  // in the desktop app. With one, the desktop bridge is preferred if it offers the function, and a
  // browser gets a new tab that has no access to this window.
  function openAgents() {
    // The function is taken off the bridge and called by itself, so it runs without the bridge as
    // its `this`.
    const openCoworkers = getDesktopBridge()?.openCoworkers;
    if (!coworkers) void navigate({ to: "/explore" });
    else if (openCoworkers) openCoworkers();
    else window.open(`${coworkers}/agents`, "_blank", "noopener,noreferrer");
  }
  return (
    <div className="flex-none border-line border-t p-2">
      <Row icon={<Sparkles />} onClick={openAgents}>
        Agents
      </Row>
      <Row icon={<LayoutGrid />} onClick={() => void navigate({ to: "/outputs" })}>
        Outputs
      </Row>
    </div>
  );
}
