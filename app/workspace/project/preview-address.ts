/*
 * Turns a runner's state into a normalised http or https address, or into a message saying why
 * there is none; the first check that fails picks the message.
 */
import type { RunnerState } from "../../bridge/runner-records.ts";
import { showsPage } from "../../bridge/shows-page.ts";

/** The address that "Open in browser" may hand out: only that of an app which runs now. */
export function previewUrlToOpen(
  runner: Pick<RunnerState, "status" | "url" | "error"> | null,
): { ok: true; url: string } | { ok: false; message: string } {
  const refuse = (message: string) => ({ ok: false as const, message });
  // A status other than "running" still passes when showsPage accepts the runner.
  if (!runner || (runner.status !== "running" && !showsPage(runner)))
    return refuse("The app is not running, so there is no page to open. Press Run first.");
  const address = typeof runner.url === "string" ? runner.url.trim() : "";
  if (!address) return refuse("The app is running but has not said its address yet. Try again in a moment.");
  if (!URL.canParse(address)) return refuse(`The preview address is not a web address: ${address}`);
  // canParse took this same string, so the constructor cannot throw here.
  const url = new URL(address);
  if (url.protocol !== "http:" && url.protocol !== "https:") return refuse(`The preview address is not a web page: ${address}`);
  return { ok: true, url: url.href };
}
