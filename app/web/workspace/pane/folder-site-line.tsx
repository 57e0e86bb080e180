import { Link } from "@tanstack/react-router";
import { getLocalBridge, type LocalBridge } from "../../engine/engine-client.ts";
import { readLocalTasks } from "../../engine/task-list.ts";
import { defineQuery, useQuery } from "../../foundation/query-cache.ts";
import { SiteLink } from "./site-link.tsx";

/** Returns the id of the latest task whose folder was published to this workspace. Null if there is none on this computer. */
const siteTaskQuery = defineQuery(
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
  /** Owner of the workspace. Null for the person's own workspace. */
  owner: string | null;
};

/** Says where to edit a website that was published from a folder: changes in the workspace don't reach its visitors. */
export function FolderSiteLine({ workspaceId, address, owner }: Props) {
  const task = useQuery(siteTaskQuery, getLocalBridge(), workspaceId).value;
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
