/** The tool that shows what a server serves. Nothing here can show it yet, and the agent is told so. */
import { type Answer, fail, type ToolArgs } from "./answers.ts";
import type { ServerAccess } from "./server-access.ts";

export const NO_PREVIEW = "There is no Preview panel to show a page in here.";

export function createPreviewTools({ usableHost }: Pick<ServerAccess, "usableHost">) {
  return {
    async preview(args: ToolArgs): Promise<Answer> {
      const found = usableHost(args.host);
      return fail(found.ok ? (args.close ? "There is no Preview panel here." : NO_PREVIEW) : found.error);
    },
  };
}
