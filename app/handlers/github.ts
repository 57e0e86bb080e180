import type { AnswerOf } from "../bridge/channels.ts";
import type { Bridge } from "./bridge.ts";
import type { ShellServices } from "./index.ts";

/** Signing in to GitHub on the person's behalf. */
export type GithubAuth = {
  get: (options: { force: boolean }) => Promise<AnswerOf<"github:status">>;
  signIn: () => Promise<AnswerOf<"github:signin">>;
  ensure: () => Promise<AnswerOf<"github:ensure">>;
  cancel: () => AnswerOf<"github:cancel"> | Promise<AnswerOf<"github:cancel">>;
  signOut: () => Promise<AnswerOf<"github:signout">>;
};

export function registerGithubIpc({ remoteHandle }: Bridge, services: ShellServices) {
  // A page that may not ask, and a version without GitHub, hear the same: nobody is signed in.
  const refused = { ok: false };
  const notReady = { ready: false };
  remoteHandle("github:status", (_message, { force }) => services.github?.get({ force: force === true }) ?? null, null);
  remoteHandle("github:signin", () => services.github?.signIn() ?? refused, refused);
  remoteHandle("github:ensure", () => services.github?.ensure() ?? notReady, notReady);
  remoteHandle("github:cancel", () => services.github?.cancel() ?? refused, refused);
  remoteHandle("github:signout", () => services.github?.signOut() ?? null, null);
}
