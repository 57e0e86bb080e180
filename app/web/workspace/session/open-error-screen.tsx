import { useNavigate } from "@tanstack/react-router";
import { useEffect, useRef } from "react";
import { useDocumentTitle } from "../../foundation/document-title.ts";
import { useHasPage } from "../../foundation/open-pages.ts";
import { Button, CircleAlert, type Icon, Lock, Search } from "../../ui/index.ts";
import type { OpenFailure, WorkspaceOpenError } from "./open-failures.ts";

const WORKSPACE_OPEN_ERRORS: Record<OpenFailure, { title: string; message: string; Sign: Icon; retryable: boolean }> = {
  "access-denied": {
    title: "You don't have access to this workspace",
    message: "Ask the workspace owner to grant you access, then try again.",
    Sign: Lock,
    retryable: true,
  },
  "not-found": {
    title: "Workspace not found",
    message: "The link may be incorrect, or the workspace may have been deleted.",
    Sign: Search,
    retryable: false,
  },
  unexpected: {
    title: "We couldn't load this workspace",
    message: "Try again. If the problem continues, return to your workspaces.",
    Sign: CircleAlert,
    retryable: true,
  },
};

/** Why the workspace isn't shown, and what the person can do about it. */
export function OpenErrorScreen({ error, onRetry }: { error: WorkspaceOpenError; onRetry: () => void }) {
  useDocumentTitle("");
  const navigate = useNavigate();
  const hasList = useHasPage()("/workspaces");
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => heading.current?.focus(), []);
  const known = error.kind === "open" ? WORKSPACE_OPEN_ERRORS[error.failure] : null;
  const retryable = known?.retryable ?? true;
  return (
    <section aria-live="polite" aria-atomic="true" className="grid h-full place-items-center p-6">
      <div className="grid max-w-96 justify-items-center gap-2 text-center">
        {known ? (
          <>
            <span className="ui-tile mb-2">
              <known.Sign />
            </span>
            <h1 ref={heading} tabIndex={-1} className="text-title font-semibold outline-none">
              {known.title}
            </h1>
            <p className="text-balance text-ink-soft">{known.message}</p>
          </>
        ) : (
          error.kind === "message" && <p className="whitespace-pre-line text-bad">{error.message}</p>
        )}
        <div className="mt-4 flex gap-2">
          <Button
            variant={retryable ? "secondary" : "primary"}
            onClick={() => void navigate({ to: hasList ? "/workspaces" : "/" })}
          >
            Go to workspaces
          </Button>
          {retryable && (
            <Button variant="primary" onClick={onRetry}>
              Try again
            </Button>
          )}
        </div>
      </div>
    </section>
  );
}
