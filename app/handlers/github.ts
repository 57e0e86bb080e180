import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./services.ts";

export function registerGithubIpc({ handleFromStudio }: Bridge, services: ShellServices) {
  // A page that may not ask, and a version without GitHub, hear the same: nobody is signed in.
  const refused = { ok: false };
  const notReady = { ready: false };
  handleFromStudio("github:status", (_message, { force }) => services.github?.get({ force: force === true }) ?? null, null);
  handleFromStudio("github:signin", () => services.github?.signIn() ?? refused, refused);
  handleFromStudio("github:ensure", () => services.github?.ensure() ?? notReady, notReady);
  handleFromStudio("github:cancel", () => services.github?.cancel() ?? refused, refused);
  handleFromStudio("github:signout", () => services.github?.signOut() ?? null, null);
}
