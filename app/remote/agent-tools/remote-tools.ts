/** The tools that the agent works on the person's servers with. */
import { type Answer, fail, type ToolArgs } from "./answers.ts";
import { createChangingTools } from "./changing.ts";
import { createConnect, type ReadSshConfig } from "./connect.ts";
import { createDelete } from "./deleting.ts";
import { createExec } from "./exec.ts";
import { createHostsTool } from "./hosts-tool.ts";
import { createLookingTools } from "./looking.ts";
import { createPreviewTools } from "./preview-tools.ts";
import { type Collaborators, createServerAccess } from "./server-access.ts";
import { createUndo } from "./undo.ts";

export function createRemoteTools({ sshConfig, ...collaborators }: Collaborators & { sshConfig: ReadSshConfig }) {
  const access = createServerAccess(collaborators);
  const tools = new Map<string, (args: ToolArgs) => Promise<Answer>>(
    Object.entries({
      hosts: createHostsTool(access),
      connect: createConnect({ ...access, sshConfig }),
      ...createPreviewTools(access),
      exec: createExec(access),
      ...createLookingTools(access),
      ...createChangingTools(access),
      delete: createDelete(access),
    }),
  );

  return {
    /** Puts a file back as it was before one of the agent's changes. */
    undo: createUndo(access),
    names: [...tools.keys()],
    call: async (name: string, args: ToolArgs = {}): Promise<Answer> => tools.get(name)?.(args) ?? fail(`Unknown tool ${name}.`),
  };
}
