import type { Bridge } from "./bridge.ts";

/** This version signs nobody in to GitHub, and a page that may not ask hears the same. */
export function registerGithubIpc({ handleFromStudio }: Bridge) {
  const refused = { ok: false };
  const notReady = { ready: false };
  handleFromStudio("github:status", () => null, null);
  handleFromStudio("github:signin", () => refused, refused);
  handleFromStudio("github:ensure", () => notReady, notReady);
  handleFromStudio("github:cancel", () => refused, refused);
  handleFromStudio("github:signout", () => null, null);
}
