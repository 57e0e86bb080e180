import { useEffect, useState } from "react";
import { samePath } from "../../engine/paths.ts";
import { useAuthenticatedApi } from "../../foundation/session/session-context.tsx";
import { ArrowUpRight, Button, Tooltip, Upload } from "../../ui/index.ts";
import type { LocalWorkspace } from "../use-local-workspace.ts";
import { liveAddress } from "./live-address.ts";
import { publish, publishStageLabel, usePublishProgress } from "./progress.ts";

const hostOf = (address: string) => (URL.canParse(address) ? new URL(address).host : address);

/** Makes the task's folder a public website, and leads to it. */
export function PublishSiteButton({ folder, workspace: { state, act } }: { folder: string; workspace: LocalWorkspace }) {
  const { authenticatedApi } = useAuthenticatedApi();
  const progress = usePublishProgress(folder);
  const isWindows = samePath(state?.folder?.dir, folder);
  const isBusy = progress !== null;
  const [url, setUrl] = useState<string | null>(null);
  useEffect(() => {
    let current = true;
    setUrl(null);
    if (!isWindows || isBusy) return;
    act({ type: "site:get", dir: folder })
      .then((answer) => (answer?.site ? liveAddress(authenticatedApi, answer.site) : null))
      .then(
        (address) => current && setUrl(address),
        () => {},
      );
    return () => {
      current = false;
    };
  }, [act, authenticatedApi, folder, isWindows, isBusy]);

  const label = progress ? publishStageLabel(progress) : url ? "Publish again" : "Publish";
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
          busy={isBusy}
          disabled={!isWindows}
          onClick={() => void publish(authenticatedApi, folder)}
        >
          {!isBusy && <Upload />}
          <span className="hidden max-w-40 truncate tabular-nums @min-[640px]:inline">{label}</span>
        </Button>
      </Tooltip>
    </>
  );
}
