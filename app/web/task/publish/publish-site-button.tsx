import { useEffect, useState } from "react";
import { samePath } from "../../engine/paths.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { ArrowUpRight, Button, Spinner, Tooltip, Upload } from "../../ui/index.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { publish, publishStageLabel, useIsPublishing, usePublishProgress } from "./progress.ts";
import { publishedUrl } from "./published-url.ts";

const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : address);

type Place = { folder: string; workspace: LocalWorkspace };
export type FolderSite = ReturnType<typeof useFolderSite>;

/**
 * URL of the folder's published site, and whether the folder has newer changes. `filesVersion` changes when files in the folder may have
 * changed.
 */
export function useFolderSite({ folder, workspace: { state, act } }: Place, filesVersion: string, working: boolean) {
  const { authenticatedApi } = useAuthenticatedApi();
  const isBusy = useIsPublishing(folder);
  const isWindows = samePath(state?.folder?.dir, folder);
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    let current = true;
    setUrl(null);
    if (!isWindows || isBusy) return;
    act({ type: "site:get", dir: folder })
      .then((answer) => (answer?.site ? publishedUrl(authenticatedApi, answer.site) : null))
      .then(
        (address) => current && setUrl(address),
        () => {},
      );
    return () => {
      current = false;
    };
  }, [act, authenticatedApi, folder, isWindows, isBusy]);

  const [changed, setChanged] = useState(false);
  useEffect(() => {
    if (!url) return setChanged(false);
    // Checks after the turn, because the agent may still be changing files.
    if (working) return;
    let current = true;
    const look = () =>
      act({ type: "site:changed", dir: folder }).then(
        (answer) => current && setChanged(answer?.changed === true),
        () => {},
      );
    void look();
    // The person may have edited files in another program.
    window.addEventListener("focus", look);
    return () => {
      current = false;
      window.removeEventListener("focus", look);
    };
  }, [act, folder, url, filesVersion, working]);
  return { folder, url, changed, isWindows, publish: () => void publish(authenticatedApi, folder) };
}

/** Button that publishes the task's folder as a website, and a link to the site. */
export function PublishSiteButton({ site: { folder, url, isWindows, publish } }: { site: FolderSite }) {
  const progress = usePublishProgress(folder);
  const label = progress ? publishStageLabel(progress) : url ? "Publish again" : "Publish";
  // On a narrow panel, there is room for either the icon or the word "Publish". New users look for the word.
  const [sign, word] =
    url || progress ? ["", "@min-[640px]:inline"] : ["@min-[380px]:@max-[640px]:hidden", "@min-[380px]:inline"];
  const does = url ? "Build the folder again and update the site" : "Build the folder and publish it as a website";
  return (
    <>
      {url && (
        <Tooltip label={`Open ${url}`}>
          <Button asChild variant="quiet" className="px-2">
            <a href={url} target="_blank" rel="noopener noreferrer" aria-label={`Open ${hostOf(url)}`}>
              <span className="hidden max-w-40 truncate @min-[800px]:inline">{hostOf(url)}</span>
              <ArrowUpRight />
            </a>
          </Button>
        </Tooltip>
      )}
      <Tooltip label={progress ? label : does}>
        <Button
          aria-label={label}
          className="px-2 @min-[640px]:px-3"
          busy={progress !== null}
          disabled={!isWindows}
          onClick={publish}
        >
          {!progress && <Upload className={sign} />}
          <span className={`hidden max-w-40 truncate tabular-nums ${word}`}>{label}</span>
        </Button>
      </Tooltip>
    </>
  );
}

/** Publishing status above the message box, which is visible even if the side panel is closed. */
export function SiteStatusLine({ site: { folder, changed, publish } }: { site: FolderSite }) {
  const progress = usePublishProgress(folder);
  if (!changed && !progress) return null;
  return (
    <div className="flex min-h-7 items-center gap-2 px-2 pb-2 text-small text-ink-soft">
      {progress ? (
        <Spinner className="size-3!" />
      ) : (
        <span className="size-1.5 flex-none rounded-full bg-warn" aria-hidden="true" />
      )}
      <p role="status" className="min-w-0 flex-1 tabular-nums">
        {progress ? publishStageLabel(progress) : "Visitors don’t see the latest changes yet."}
      </p>
      {!progress && (
        <Button size="small" onClick={publish}>
          Update site
        </Button>
      )}
    </div>
  );
}
