/*
 * Gathers what other people would lose if a workspace were deleted and turns it into sentences for
 * the deletion dialog. The component asks the query for one workspace; the query opens a stub,
 * makes its calls in two rounds and reduces the answers to plain strings. Stubs and the
 * subscription are released in `finally` blocks, so a failed call releases them too. A single
 * failure fails the whole query, and a general sentence then takes the place of the names.
 */
import { RpcStub } from "capnweb";
import type { Brimlo, SiteState, Workpiece } from "../../../server-api/index.ts";
import { formatList } from "../../common/format-list.ts";
import { ItemsListener } from "../foundation/items-listener.ts";
import { openWorkspace, type WorkspaceStub } from "../foundation/open-workspace.ts";
import { defineQuery, useQuery } from "../foundation/query-cache.ts";
import type { AccountStub } from "../foundation/session/rpc-session.ts";
import { useAuthenticatedApi } from "../foundation/session/session-context.tsx";
import { holdSubscription } from "../foundation/subscriptions.ts";

/**
 * Turns a subscription into a single read: the first list that reaches the listener settles the
 * promise, and later calls of `resolve` have no effect. `reject` is handed to the subscription, so
 * that its failure ends the wait.
 */
async function listItems(workspace: WorkspaceStub): Promise<Workpiece[]> {
  const { promise, resolve, reject } = Promise.withResolvers<Workpiece[]>();
  const listener = new RpcStub(new ItemsListener<Workpiece>(resolve));
  const end = holdSubscription({ listener, subscription: workspace.subscribeToWorkpieces(listener as never) }, reject);
  try {
    // The `await` matters: with a bare `return promise`, `finally` would end the subscription
    // before the list had arrived.
    return await promise;
  } finally {
    end();
  }
}
async function readSite(workspace: WorkspaceStub, id: number): Promise<SiteState> {
  // The stub is used without awaiting it, so `getSite` can be sent along with this call instead of
  // after a round trip.
  const app = workspace.getBrimlo(id) as unknown as RpcStub<Brimlo>;
  try {
    return await app.getSite();
  } finally {
    app[Symbol.dispose]();
  }
}

const reach = defineQuery(
  async (api: AccountStub, id: string) => {
    const workspace = openWorkspace(api, id);
    try {
      // These four reads don't depend on each other and run at once. If one rejects, no partial
      // result is returned, so the text can't silently leave out a group.
      const [items, templates, people, unsaved] = await Promise.all([
        listItems(workspace),
        workspace.listBlueprints(),
        workspace.listCollaborators(),
        workspace.listUnsaved(),
      ]);
      const apps = items.filter(({ type }) => type === "brimlo");
      // A second round, because the ids come from the list above.
      const sites = await Promise.all(apps.map((app) => readSite(workspace, app.id)));
      // An unpublished site adds neither an address nor a domain. One with the slug "shop" on
      // "example.com" becomes "shop.example.com".
      return {
        sites: sites.flatMap(({ published, domain }) => (published ? `${published.slug}.${domain}` : [])),
        domains: sites.flatMap(({ published }) => published?.domains?.map(({ hostname }) => hostname) ?? []),
        people: people.map(({ profile }) => profile.name),
        unsaved,
        templates: templates.map(({ title }) => `“${title}”`),
      };
    } finally {
      workspace[Symbol.dispose]();
    }
  },
  { what: "what people outside have of a workspace", freshFor: 0 },
);

/**
 * Describes the effects of deleting a workspace: collaborators who lose access, unsaved text, sites, domains and templates. Renders nothing
 * if there are none.
 */
export function DeletionImpact({ workspaceId }: { workspaceId: string }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const { value, failed } = useQuery(reach, authenticatedApi, workspaceId);
  // Checked before `value`, so a failed query shows this sentence and not the empty output of one
  // that is still loading.
  if (failed) return " Its sites go down and let go of their domains; its templates stay.";
  if (!value) return null;
  const { sites, domains, templates, people, unsaved } = value;
  // Each sentence starts with a space because it continues the text in front of it. The `> 0`
  // comparisons matter: React would print a bare length of 0.
  return (
    <>
      {people.length > 0 && ` ${formatList(people)} can’t open it any more, either.`}
      {unsaved.length > 0 && ` What ${formatList(unsaved)} wrote there and hasn’t saved goes with it.`}
      {sites.length > 0 && ` Nobody can open ${sites.join(", ")} any more.`}
      {domains.length > 0 && ` It also lets go of ${domains.join(", ")}.`}
      {templates.length > 0 &&
        ` Everybody with the link can still start from the template${templates.length > 1 ? "s" : ""} ${templates.join(", ")}.`}
    </>
  );
}
