/** The tool `hosts`: lists the servers, or describes one. */
import { ago } from "../server-context.ts";
import { type ServerRecord, serverLabel } from "../server-profile.ts";
import { sitesOf } from "./known-sites.ts";
import type { ServerAccess } from "./server-access.ts";
import { fail, type ToolAnswer, type ToolArgs, textArg, UNTRUSTED } from "./tool-answer.ts";

/**
 * Applies only to the list, which gives each server one line; the description of a single server
 * names the sites without this cap.
 */
const MAX_SITES = 6;

/**
 * Drops false, undefined and the empty string, so a caller can write `condition && text` or pass
 * an empty site list without leaving a stray "; ".
 */
const inParts = (...parts: (string | false | undefined)[]) => parts.filter(Boolean).join("; ");

export function createHostsTool({ store, connections, context, isGuarded, usableHost }: ServerAccess) {
  // The order matters: a server with `askBeforeChanges` gets the first answer even if `isGuarded`
  // also holds for it, because asking before changes is the stricter rule to tell the agent.
  function approvalsOf(host: ServerRecord): string {
    if (host.askBeforeChanges)
      return `asks the user before changes; approved folders: ${host.workspaces.join(", ") || "(none yet)"}`;
    if (isGuarded(host)) return "websites are changed in a staging copy, and the user is asked before anything else changes";
    return "no approvals needed";
  }

  function line(host: ServerRecord): string {
    const { role, defaultDir, previewUrl, id } = host;
    // May be null. `sitesOf` then returns just the confirmed sites, and the last part of the line
    // is left out.
    const look = context.get(id);
    const sites = sitesOf(host, look).slice(0, MAX_SITES).join(", ");
    return inParts(
      `- ${serverLabel(host)} — ${role}`,
      defaultDir ? `project folder ${defaultDir}` : "no project folder set (starts in the account’s home)",
      approvalsOf(host),
      previewUrl && `site ${previewUrl}`,
      sites && `websites: ${sites} (show with preview)`,
      connections.isConnected(id) && "connected",
      look !== null && "looked at before",
    );
  }

  function about(host: ServerRecord): string {
    const { id, name, role, defaultDir, previewUrl } = host;
    const look = context.get(id);
    const sites = sitesOf(host, look).join(", ");
    const heading = inParts(
      `${serverLabel(host)} — ${role}`,
      defaultDir ? `project folder ${defaultDir}` : "no project folder set",
      previewUrl && `site ${previewUrl}`,
      connections.isConnected(id) ? "connected" : "not connected now",
    );
    // The remembered text came from the server, so `UNTRUSTED` goes before it. The age is given
    // because the text is stored, not fetched now.
    const known = look
      ? `What Velmo learned about it, ${ago(look.at)} (it may have changed since; connect again to look again). ${UNTRUSTED}\n${look.text}`
      : "Velmo has not looked at this server yet: use connect to take its first look.";
    // Built even when `sites` is empty; the `sites &&` below then keeps the sentence out of the
    // answer.
    const show = `Websites found on ${name}: ${sites}. To show one to the user, use preview (the Preview panel), never the browser tools.`;
    return [heading, sites && show, known].filter(Boolean).join("\n\n");
  }

  return async function hosts(args: ToolArgs): Promise<ToolAnswer> {
    // A missing or blank `host` asks for the list. Any other value must name one usable server,
    // and a wrong name gives an error, never the whole list.
    if (textArg(args.host).trim()) {
      const found = usableHost(args.host);
      return found.ok ? { text: about(found.host) } : fail(found.error);
    }
    // An empty store joins to "", which makes the `||` below choose the advice on how to add a
    // server.
    const text = store.list().map(line).join("\n");
    const none =
      "No servers are set up in Velmo yet. If the user gave you one (an ssh command or user@host), use the connect tool; otherwise ask them to add one (Servers).";
    return { text: text || none };
  };
}
