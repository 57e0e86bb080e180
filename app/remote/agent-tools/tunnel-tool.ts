/** The tool `tunnel`: makes a private port of a server available on this computer. */

import type { Result } from "../../bridge/records.ts";
import { refuse } from "../../common/refuse.ts";
import type { ServerRecord } from "../server-profile.ts";
import type { Opened } from "../ssh/tunnels.ts";
import type { ServerAccess } from "./server-access.ts";
import { fail, isGiven, type ToolAnswer, type ToolArgs } from "./tool-answer.ts";

const isPort = (port: number) => Number.isInteger(port) && port >= 1 && port <= 65_535;

export type EnsureTunnel = (host: ServerRecord, remotePort: unknown, localPort?: unknown) => Promise<Opened>;

/**
 * Returns the tool together with `ensureTunnel`, so that another caller can open a tunnel through
 * the same port check and approval. Approvals are stored per server in `tunnelPorts`: once port
 * 3000 is saved there, opening it again asks nothing.
 */
export function createTunnelTool({ store, ask, report, tunnels, usableHost }: ServerAccess) {
  /** Asks the person to approve a port of a server, once. */
  async function approve(given: ServerRecord, port: number): Promise<Result<{ host: ServerRecord }>> {
    // The caller's record may be older than the stored one and lack a port approved in the
    // meantime.
    const host = store.get(given.id) ?? given;
    if (host.tunnelPorts?.includes(port)) return { ok: true, host };
    // Any answer but "yes" is a refusal. Refusals are reported but not saved, so a later call asks
    // again.
    const yes = (await ask({ kind: "tunnel", host, port })) === "yes";
    report({ kind: "tunnel", host, port, decision: yes ? "allowed" : "refused", decidedBy: "user" });
    if (!yes) {
      return refuse(
        `The user did not allow a tunnel to port ${port} on ${host.name}. Do not retry; ask them what they would like instead.`,
      );
    }
    // The server may have been edited while the prompt was open.
    const now = store.get(host.id) ?? host;
    // Built from `now` and its ports, not from `host`: if 8080 was added during the prompt,
    // approving 3000 gives 8080 and 3000.
    const saved = store.upsert(now.id, { ...now, tunnelPorts: [...(now.tunnelPorts ?? []), port] });
    return saved.ok ? saved : refuse(`The approval could not be saved: ${saved.error}`);
  }

  const ensureTunnel: EnsureTunnel = async (host, remotePort, localPort) => {
    // A missing port becomes NaN, which `isPort` rejects, while the string "3000" is accepted as
    // 3000.
    const port = isGiven(remotePort) ? Number(remotePort) : Number.NaN;
    if (!isPort(port)) return refuse("remote_port must be a port number from 1 to 65535.");
    const approved = await approve(host, port);
    // Opens with the record that `approve` returned, which includes the new approval and any
    // edits.
    return approved.ok ? tunnels.open(approved.host, port, isGiven(localPort) ? Number(localPort) : undefined) : approved;
  };

  async function tunnel({ host: name, remote_port, local_port, action }: ToolArgs): Promise<ToolAnswer> {
    // Listing comes before the server lookup, so it covers the tunnels of all servers and ignores
    // the given name.
    if (action === "list") {
      const lines = tunnels.list().map(({ url, remotePort, hostName }) => `- ${url} -> port ${remotePort} on ${hostName}`);
      return { text: lines.join("\n") || "No tunnels are open." };
    }
    const found = usableHost(name);
    if (!found.ok) return fail(found.error);
    const { host } = found;
    if (action === "close") {
      const port = Number(remote_port);
      const closed = tunnels.close(host.id, port);
      return closed
        ? { text: `Closed the tunnel to port ${port} on ${host.name}.` }
        : fail(`There is no open tunnel to port ${port} on ${host.name}.`);
    }
    const opened = await ensureTunnel(host, remote_port, local_port);
    if (!opened.ok) return fail(opened.error);
    const { url, remotePort, reused } = opened;
    return {
      text: `${reused ? "Already open" : "Opened"}: ${url} reaches port ${remotePort} on ${host.name} (only this computer can use it, and only while ${host.name} stays connected). Show it with preview (url: ${url}). Close it with action "close" when you are done.`,
    };
  }

  return { tunnel, ensureTunnel };
}
