/** Creates the agent's tools for the person's servers. */
import { createStagedAccess } from "../staging/staged-access.ts";
import type { Staging } from "../staging/staging.ts";
import { createConnect, type ReadSshConfig } from "./connect.ts";
import { createDelete } from "./delete-tool.ts";
import { createExec } from "./exec.ts";
import { createLooks } from "./first-look.ts";
import { createGitTool } from "./git-tool.ts";
import { createHostsTool } from "./hosts-tool.ts";
import { createKnownSites } from "./known-sites.ts";
import { createReadTools } from "./read-tools.ts";
import { type Collaborators, createServerAccess } from "./server-access.ts";
import { createSitePreview } from "./site-preview.ts";
import { fail, type ToolAnswer, type ToolArgs } from "./tool-answer.ts";
import { createTunnelTool } from "./tunnel-tool.ts";
import { createUndo } from "./undo.ts";
import { createWriteTools } from "./write-tools.ts";

type More = {
  staging: Staging;
  sshConfig: ReadSshConfig;
  /** Opens a GitHub page in the person's browser. */
  openUrl: (url: string) => void;
};

export function createRemoteTools({ sshConfig, openUrl, staging, ...collaborators }: Collaborators & More) {
  const access = createStagedAccess(createServerAccess(collaborators), staging);
  const looks = createLooks(access);
  const { tunnel, ensureTunnel } = createTunnelTool(access);
  const { preview, showSite, ...sites } = createSitePreview({ ...access, ...looks, ensureTunnel });
  const tools = new Map<string, (args: ToolArgs) => Promise<ToolAnswer>>(
    Object.entries({
      hosts: createHostsTool(access),
      connect: createConnect({ ...access, ...looks, ...sites, sshConfig }),
      preview,
      tunnel,
      exec: createExec(access),
      ...createReadTools(access),
      ...createWriteTools(access),
      delete: createDelete(access),
      git: createGitTool({ ...access, openUrl }),
    }),
  );

  return {
    /** Undoes one of the agent's changes. */
    undo: createUndo(access),
    showSite,
    turnEnded: access.turnEnded,
    ...createKnownSites(access),
    async call(name: string, args: ToolArgs = {}): Promise<ToolAnswer> {
      const tool = tools.get(name);
      return tool ? access.inCall(name, args, () => access.guard(name, args, () => tool(args))) : fail(`Unknown tool ${name}.`);
    },
  };
}
