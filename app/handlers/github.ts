import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerGithubIpc({ handleFromStudio }: Bridge, { github }: Pick<ShellServices, "github">) {
  const refused = { ok: false };
  handleFromStudio("github:status", (_message, { force }) => github.get({ force: force === true }), null);
  handleFromStudio("github:signin", () => github.signIn(), refused);
  handleFromStudio("github:ensure", () => github.ensure(), { ready: false });
  handleFromStudio("github:cancel", () => github.cancel(), refused);
  handleFromStudio("github:signout", () => github.signOut(), null);
}
