import { channelsFromPage } from "../bridge/channels.ts";
import type { Bridge } from "./bridge.ts";

/**
 * Takes every channel that no service took, so that a page hears a sentence and a foreign page is still refused. Comes
 * after all other registrations.
 */
export function answerForMissingServices({ handleFromStudio, onFromStudio, isHandled }: Bridge) {
  const missing = { ok: false, error: "This is not part of this version of Velmo yet." };
  const { requests, sends } = channelsFromPage();
  for (const channel of requests) {
    if (!isHandled(channel)) handleFromStudio(channel, () => missing as never);
  }
  for (const channel of sends) if (!isHandled(channel)) onFromStudio(channel, () => {});
}
