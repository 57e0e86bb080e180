import { Link } from "@tanstack/react-router";
import { getLocalBridge, type LocalBridge } from "../../engine/engine-client.ts";
import { readLocalTasks } from "../../engine/task-list.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { SiteLink } from "./site-link.tsx";

/** The newest task in the folder that was published to the workspace; null where this computer has none. */
const taskOf = defineQuery(
  async (bridge: LocalBridge, workspaceId: string) => {
    const tasks = readLocalTasks();
    for (const dir of new Set(tasks.map(({ directory }) => directory))) {
      const { site } = await bridge.workspace.action({ type: "site:get", dir });
      if (site?.workspaceId === workspaceId) return tasks.find(({ directory }) => directory === dir)!.id;
    }
    return null;
  },
  { what: "the folder of a website", freshFor: 0 },
);

type Props = {
  workspaceId: string;
  address: string | null;
  /** Whose workspace it is; null for the person's own. */
  owner: string | null;
};

/** Says of a website that was published from a folder where it is changed: what is done in its workspace reaches no visitor. */
export function FolderSiteLine({ workspaceId, address, owner }: Props) {
  const task = useQuery(taskOf, getLocalBridge(), workspaceId).value;
  return (
    <p role="status" className="flex-none border-b border-line px-4 py-2 text-small text-ink-faint">
      <span className="text-ink-soft">
        {address ? <SiteLink address={address}>{owner ? "This website" : "Your website"}</SiteLink> : "This website"} is published
        from a folder{owner && ` on ${owner}’s computer`}.
      </span>{" "}
      To change it,{" "}
      {task ? (
        <>
          <Link to="/local/$id" params={{ id: task }} className="text-link hover:underline">
            open its task
          </Link>{" "}
          and publish it again.
        </>
      ) : owner ? (
        `ask ${owner}.`
      ) : (
        "publish that folder again."
      )}
    </p>
  );
}
