import type { Bridge } from "../bridge.ts";
import { type AnswerOf, type RequestChannel, requestChannels } from "../channels.ts";

/** What is true of the things that this version lacks: there are none. */
const none: { [Channel in RequestChannel]?: AnswerOf<Channel> } = {
  "remote:list": [],
  "remote:site-offers": [],
  "remote:tunnels": [],
  "remote:activity": [],
  "remote:preview-state": null,
  "remote:settings": { connectWithoutAsking: false },
};

/** Answers every request that no service took, so that a page hears a sentence. Comes after all other registrations. */
export function answerForMissingServices({ remoteHandle, isHandled }: Bridge) {
  const missing = { ok: false, error: "This is not part of this version of Velmo yet." };
  for (const channel of requestChannels()) {
    if (!isHandled(channel)) remoteHandle(channel, () => (channel in none ? none[channel] : missing) as never);
  }
}
