/*
 * Shows an account its agents as HTML pages and keeps an open list up to date over a WebSocket. A
 * page arrives with its list already rendered; its script then opens the socket. Each message
 * carries the whole list, so the browser replaces all items and merges nothing. Both ways read
 * `agents.list` with the session's account id, which keeps accounts apart.
 */
import type { ServerResponse } from "node:http";
import type { WebSocket } from "ws";
import type { Agent } from "../../server-api/index.ts";
import type { Agents } from "../chats/agents.ts";
import { escapeHtml, sendPage } from "../pages.ts";
import type { Session } from "./sessions.ts";

/** Renders the list again whenever the server sends a change. */
const SCRIPT = `
const list = document.querySelector("ul");
const socket = new WebSocket(location.origin.replace("http", "ws") + "/coworkers/events");
socket.onmessage = ({ data }) => {
  const { agents } = JSON.parse(data);
  list.replaceChildren(...agents.map(({ id, name }) => {
    const link = Object.assign(document.createElement("a"), { textContent: name, href: "/coworkers/bot?agent=" + encodeURIComponent(id) });
    const item = document.createElement("li");
    item.append(link);
    return item;
  }));
  document.querySelector("#none").hidden = agents.length > 0;
};`;

/**
 * The page's script builds the same items in the browser, so a change to this markup belongs in
 * both. Here the name needs escaping; there `textContent` makes that unnecessary.
 */
const items = (agents: Agent[]) =>
  agents
    .map(({ id, name }) => `<li><a href="/coworkers/bot?agent=${encodeURIComponent(id)}">${escapeHtml(name)}</a></li>`)
    .join("");

/** Serves the pages of an account's coworkers. The application adds its session token in a header; a plain browser can't, and gets 401. */
export function answerCoworkers(agents: Agents, session: Session | null, url: URL, response: ServerResponse) {
  const framedBy = ["velmo://app", "http://velmo-app.localhost", "'self'"];
  if (!session) {
    const body = "<p>These pages open inside Velmo, once you’re signed in there.</p>";
    return sendPage(response, { title: "Sign in to Velmo first", body, status: 401, framedBy });
  }
  const known = agents.list(session.accountId);
  if (url.pathname === "/coworkers/bot") {
    // Searches only the account's own agents, so another account's id gets the same 404 as an
    // unknown or absent one.
    const agent = known.find(({ id }) => id === url.searchParams.get("agent"));
    const back = '<p><a href="/coworkers/">All agents</a></p>';
    if (!agent) return sendPage(response, { title: "No such agent", body: back, status: 404, framedBy });
    const body = `<p>${escapeHtml(agent.name)} has no channel on this server yet.</p>${back}`;
    return sendPage(response, { title: agent.name, body, framedBy });
  }
  if (!/^\/coworkers(\/|\/agents)?$/.test(url.pathname)) {
    return sendPage(response, { title: "Nothing here", body: "<p>No page has this address.</p>", status: 404, framedBy });
  }
  // Rendered even when hidden, because the script looks up `#none` on every message to toggle it.
  const none = `<p id="none"${known.length ? " hidden" : ""}>No agents yet. An agent is a named assistant you can hand work to.</p>`;
  sendPage(response, { title: "Your agents", body: `${none}<ul>${items(known)}</ul>`, script: SCRIPT, framedBy });
}

/** Sends the account's agents to a page, now and after every change, until the page closes or the session ends. */
export function followCoworkers(agents: Agents, { accountId, signal }: Session, socket: WebSocket) {
  const tell = (changed: string) => {
    if (changed === accountId) socket.send(JSON.stringify({ type: "agents", agents: agents.list(accountId) }));
  };
  const leave = () => socket.close();
  agents.changed.on("changed", tell);
  signal.addEventListener("abort", leave, { once: true });
  // A closed page and an ended session both arrive here. Without this, `agents.changed` would keep
  // a listener for each closed socket.
  socket.once("close", () => {
    agents.changed.off("changed", tell);
    signal.removeEventListener("abort", leave);
  });
  // Without a listener, an `error` event would be thrown and could end the process.
  socket.on("error", leave);
  // Sent after subscribing, to cover changes made between rendering the page and opening the
  // socket.
  tell(accountId);
}
