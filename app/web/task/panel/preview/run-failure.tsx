/*
 * Presents a run failure in two sizes: a full view for when there is no page, and a compact notice
 * above a page that is still served. The full view picks its buttons from the fields of the error,
 * while the notice offers only the request for a fix.
 */
import type { RunFailure } from "../../../../bridge/records.ts";
import { Button, CircleAlert, Notice, ScrollArea } from "../../../ui/index.ts";

/** Returns whether the missing program is a system tool. The agent doesn't install those: the person does, or approves it. */
export const userInstallsMissingTool = ({ category, systemTool, installUrl, toolName }: RunFailure) =>
  category === "missing-tool" && systemTool === true && Boolean(installUrl && toolName);

/** Why the app doesn't run, with a button for the next step. */
export function RunFailureView({
  error,
  asking,
  onFix,
  onRun,
  onRunAnyway,
}: {
  error: RunFailure;
  /**
   * The request for a fix is being sent; its button shows this as busy.
   */
  asking: boolean;
  onFix: () => void;
  onRun: () => void;
  /**
   * Offered only if the error is marked `startable` and neither of the earlier cases applies.
   */
  onRunAnyway: () => void;
}) {
  // The cases are checked in order. `forPerson` wins and offers only "Run again", even for a
  // missing tool. A system tool gets an install link next to "Run again"; with `toolchain` set the
  // link is left out and "Run again" becomes the primary button. Other failures go to Velmo. The
  // excerpt is skipped when it would only repeat the summary.
  return (
    <div className="m-auto flex max-h-full w-full max-w-130 flex-col gap-3 p-6">
      <p className="flex gap-2 font-medium [overflow-wrap:anywhere]">
        <CircleAlert className="mt-0.5 flex-none text-bad" />
        {error.summary}
      </p>
      {error.excerpt && error.excerpt !== error.summary && (
        <ScrollArea label="What it printed" className="min-h-0 rounded-card bg-sunken">
          <pre className="p-3 font-mono text-small whitespace-pre-wrap [overflow-wrap:anywhere]">{error.excerpt}</pre>
        </ScrollArea>
      )}
      <div className="flex gap-2">
        {error.forPerson ? (
          <Button variant="primary" onClick={onRun}>
            Run again
          </Button>
        ) : userInstallsMissingTool(error) ? (
          <>
            {!error.toolchain && (
              <Button variant="primary" asChild>
                <a href={error.installUrl} target="_blank" rel="noreferrer">
                  Install {error.toolName}
                </a>
              </Button>
            )}
            <Button variant={error.toolchain ? "primary" : "secondary"} onClick={onRun}>
              Run again
            </Button>
          </>
        ) : (
          <>
            <Button variant="primary" busy={asking} onClick={onFix}>
              {asking ? "Asking Velmo…" : "Ask Velmo to fix it"}
            </Button>
            {error.startable && <Button onClick={onRunAnyway}>Run it anyway</Button>}
          </>
        )}
      </div>
    </div>
  );
}

/** Notice about errors on a page that is running and visible. */
export function PageProblem({ error, asking, onFix }: { error: RunFailure; asking: boolean; onFix: () => void }) {
  // The summary is cut after three lines and the excerpt is left out, which keeps the space for
  // the page.
  return (
    <Notice
      tone="warn"
      className="mx-3 mb-3 flex-none"
      action={
        <Button size="small" busy={asking} onClick={onFix}>
          {asking ? "Asking Velmo…" : "Ask Velmo to fix it"}
        </Button>
      }
    >
      <span className="line-clamp-3 [overflow-wrap:anywhere]">{error.summary}</span>
    </Notice>
  );
}
