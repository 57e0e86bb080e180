/** The tools that show what a server serves. Nothing here can show it yet, and the agent is told so. */
import { type Answer, fail, type ToolArgs } from "./answers.ts";
import type { ServerAccess } from "./server-access.ts";

export const NO_PREVIEW = "There is no Preview panel to show a page in here.";

export function createPreviewTools({ usableHost }: Pick<ServerAccess, "usableHost">) {
  const without = (sentence: string) => async (args: ToolArgs) => {
    const found = usableHost(args.host);
    return fail(found.ok ? sentence : found.error);
  };
  return {
    preview: (args: ToolArgs): Promise<Answer> => without(args.close ? "There is no Preview panel here." : NO_PREVIEW)(args),
    tunnel: without("Tunnels are not available here."),
  };
}
