/** The tools that the agent works on the person's servers with. */
import { type Answer, fail, type ToolArgs } from "./answers.ts";
import { createConnect, type ReadSshConfig } from "./connect.ts";
import { createExec } from "./exec.ts";
import { createHostsTool } from "./hosts-tool.ts";
import { createLookingTools } from "./looking.ts";
import { createPreviewTools } from "./preview-tools.ts";
import { type Collaborators, createServerAccess } from "./server-access.ts";

export function createRemoteTools({ sshConfig, ...collaborators }: Collaborators & { sshConfig: ReadSshConfig }) {
  const access = createServerAccess(collaborators);
  const tools = new Map<string, (args: ToolArgs) => Promise<Answer>>(
    Object.entries({
      hosts: createHostsTool(access),
      connect: createConnect({ ...access, sshConfig }),
      ...createPreviewTools(access),
      exec: createExec(access),
      ...createLookingTools(access),
    }),
  );

  return {
    names: [...tools.keys()],
    call: async (name: string, args: ToolArgs = {}): Promise<Answer> => tools.get(name)?.(args) ?? fail(`Unknown tool ${name}.`),
  };
}
