/*
 * Reads and changes a single output through the app behind it. Renaming and removing wait for the
 * server before they change the local list of outputs, so a failed call rejects and leaves the
 * list as it was.
 */
import type { OutputEntry } from "../../../server-api/index.ts";
import { withApp } from "../foundation/open-workspace.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { changeOutputs, outputKey } from "../studio/outputs.ts";

const appOf = ({ workspaceId, workpieceId: brimloId }: OutputEntry) => ({ workspaceId, brimloId });

/** The host names of a published output; empty if it isn't published. */
export async function publicNames(api: AccountStub, entry: OutputEntry): Promise<string[]> {
  const { published } = await withApp(api, appOf(entry), async (app) => app.getSite());
  if (!published) return [];
  // Domains in a state other than "attached" are left out. The host of the published URL comes
  // first in the result.
  const own = (published.domains ?? []).filter(({ state }) => state === "attached").map(({ hostname }) => hostname);
  return [new URL(published.url).host, ...own];
}

export async function renameOutput(api: AccountStub, entry: OutputEntry, title: string) {
  await withApp(api, appOf(entry), async (app) => app.setTitle(title));
  const key = outputKey(entry);
  // Matches by key, because the list may hold another object for the same output than `entry`.
  changeOutputs((outputs) => outputs.map((output) => (outputKey(output) === key ? { ...output, title } : output)));
}

export async function removeOutput(api: AccountStub, entry: OutputEntry) {
  await withApp(api, appOf(entry), async (app) => app.remove());
  const key = outputKey(entry);
  changeOutputs((outputs) => outputs.filter((output) => outputKey(output) !== key));
}
