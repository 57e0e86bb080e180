/** Publishing a folder as a website, and its progress. It continues while the person looks at other pages. */
import { useSyncExternalStore } from "react";
import { createListeners } from "../../../common/listeners.ts";
import { notifyPublished } from "../../foundation/clipboard.ts";
import { errorMessageOr } from "../../foundation/errors.ts";
import { oncePerFrame } from "../../foundation/next-frame.ts";
import type { AccountStub } from "../../foundation/session/rpc-session.ts";
import { addToast } from "../../ui/index.ts";
import type { Sharing } from "./publish-folder.ts";

export type SiteChoice = "update" | "new";
export type PublishProgress =
  | { stage: "preparing" | "building" | "publishing" }
  /** The person chooses whether to update the site at `url`. `answer(null)` cancels publishing. */
  | { stage: "choosing-site"; folder: string; url: string; answer: (choice: SiteChoice | null) => void }
  /** The person chooses which files become public. `answer(null)` cancels publishing. */
  | { stage: "choosing"; folder: string; name: string; files: Sharing; answer: (files: Sharing | null) => void }
  | { stage: "uploading"; done: number; total: number };

const LABELS = {
  preparing: "Preparing…",
  "choosing-site": "Preparing…",
  building: "Building…",
  choosing: "Preparing…",
  publishing: "Publishing…",
};
export const publishStageLabel = (progress: PublishProgress) =>
  progress.stage === "uploading" ? `Uploading ${progress.done}/${progress.total}` : LABELS[progress.stage];

const progressByFolder = new Map<string, PublishProgress>();
const { subscribe, tell } = createListeners();
/** Throttled to one update per frame: hundreds of small files are uploaded per second. */
const telling = oncePerFrame(tell);
function show(folder: string, progress: PublishProgress | null) {
  if (progress) progressByFolder.set(folder, progress);
  else progressByFolder.delete(folder);
  telling.ask();
}

/** Progress of publishing the folder. Null if it isn't being published. */
export const usePublishProgress = (folder: string): PublishProgress | null =>
  useSyncExternalStore(subscribe, () => progressByFolder.get(folder) ?? null);

/** Whether the folder is being published. Unlike the progress, this doesn't render the component again for each uploaded file. */
export const useIsPublishing = (folder: string): boolean => useSyncExternalStore(subscribe, () => progressByFolder.has(folder));

const questionAt = <Stage extends "choosing" | "choosing-site">(stage: Stage) =>
  [...progressByFolder.values()].find((progress) => progress.stage === stage) as
    | Extract<PublishProgress, { stage: Stage }>
    | undefined;
/** The open question about public files, for any folder. */
export const useFilesQuestion = () => useSyncExternalStore(subscribe, () => questionAt("choosing"));
/** The open question about which site to update, for any folder. */
export const useSiteQuestion = () => useSyncExternalStore(subscribe, () => questionAt("choosing-site"));

const MAX_NAMED = 5;
function named(files: string[]): string {
  const more = files.length - MAX_NAMED;
  return files.slice(0, MAX_NAMED).join(", ") + (more > 0 ? ` and ${more} more` : "");
}
const leftOut = (links: string[]) =>
  `These are links to other files: ${named(links)}. Put the files themselves in their place, and publish again.`;
const unanswered = (pages: string[]) =>
  `Your site only shows files, so what they send from ${named(pages)} is lost. Ask Velmo to have it emailed to you instead.`;

/**
 * Publishes the folder and shows the result. Does nothing if the folder is already being published. With `anew`, the person chooses the
 * public files again.
 */
export async function publish(api: AccountStub, folder: string, anew = false): Promise<void> {
  if (progressByFolder.has(folder)) return;
  let hasEnded = false;
  // After a failed upload, the remaining files still report progress, which must not mark the folder as being published again.
  const onProgress = (progress: PublishProgress) => {
    if (!hasEnded) show(folder, progress);
  };
  onProgress({ stage: "preparing" });
  try {
    const { publishFolderAsSite } = await import("./publish-folder.ts");
    const choose = (files: Sharing, name: string) =>
      new Promise<Sharing | null>((answer) => show(folder, { stage: "choosing", folder, name, files, answer }))
        // Removes the question immediately: its Cancel button no longer works.
        .finally(() => show(folder, { stage: "preparing" }));
    const chooseSite = (url: string) =>
      new Promise<SiteChoice | null>((answer) => show(folder, { stage: "choosing-site", folder, url, answer }))
        // Removes the question, as above.
        .finally(() => show(folder, { stage: "preparing" }));
    const published = await publishFolderAsSite(api, folder, { onProgress, choose, chooseSite, anew });
    if (!published) return;
    const { url, halted, links, keptBack, sending } = published;
    if (halted) addToast({ title: "Your site isn’t being served", description: halted, variant: "warning" });
    else if (links.length)
      addToast({ title: "Your site is live, but some files are missing", description: leftOut(links), variant: "warning" });
    else if (keptBack.length)
      addToast({
        title: "Your site is live",
        description: `Not online: ${named(keptBack)}.`,
        variant: "success",
        ...(url && { url }),
        action: { label: "Choose files", onClick: () => void publish(api, folder, true) },
      });
    else notifyPublished("Your site is live", url);
    // This warning has no timeout, because form data of visitors is lost until it is fixed.
    if (sending.length)
      addToast({ title: "Nobody gets what visitors send", description: unanswered(sending), variant: "warning" }, { timeout: 0 });
  } catch (error) {
    console.error("Publishing failed:", error);
    addToast({ title: "Could not publish", description: errorMessageOr(error, "Try again in a moment."), variant: "error" });
  } finally {
    hasEnded = true;
    show(folder, null);
  }
}
